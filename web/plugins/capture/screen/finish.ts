import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import type { MediaItem } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { indexed } from "../../../exporters/recorder/indexed";
import { currentDestination, type Destination } from "../../../model/moment";
import { additionLabel } from "../../../model/project/add-media";
import { Project } from "../../../model/project/api";
import { exportsEnded, isExporting } from "../../../shell/export/running";
import { FolderTarget } from "../../../shell/files/api";
import { leaveSteps } from "../../../shell/leave";
import { UI } from "../../../ui/api";
import { startJob } from "../../../ui/job";
import {
  type ActiveRecording,
  type ImportClipOptions,
  type RecordApi,
  Recorder,
  type RecordFolder,
  type SaveResult,
  type TranscodeResult,
} from "../screen-api";
import { addedLaterNote, destinationUnlessExporting } from "./asked";
import { takeRecording } from "./recording";
import { askForOtherFolder, COPIES_FOR_SAVING, hasRoomFor, isFull } from "./room";
import { endCapture } from "./turn";

function release({ pump, display, mic, out, video, audio }: ActiveRecording): void {
  pump?.stop();
  for (const stream of [display, mic, out]) Recorder.stopTracks(stream);
  void Recorder.restoreMain();
  video.srcObject = null;
  if (audio.ctx && audio.ctx.state !== "closed") audio.ctx.close().catch(() => {});
}

/**
 * Adds the duration and the index to a recorded video file, since media recorders leave them out. If that fails, or if
 * the disk would then have no room for the file, the recording is kept as it is.
 */
async function withIndex(recorded: Blob, mp4: boolean): Promise<Blob> {
  if (!recorded.size || !(await hasRoomFor(COPIES_FOR_SAVING * recorded.size))) return recorded;
  const job = startJob("Đang lưu bản quay");
  try {
    return await indexed(recorded, mp4, (fraction) => job.step("hoàn tất tệp", fraction));
  } catch (error) {
    console.warn("[Quay màn hình] giữ tệp như đã ghi:", error);
    return recorded;
  } finally {
    job.close();
  }
}

async function writeInto(folder: RecordFolder, blob: Blob, name: string): Promise<SaveResult> {
  const native = typeof folder === "string";
  const target = native ? FolderTarget.native(folder) : { handle: folder, name: folder.name };
  const job = startJob("Đang lưu bản quay");
  try {
    await FolderTarget.write(target, name, blob, (fraction) => job.step("ghi tệp", fraction));
  } finally {
    job.close();
  }
  if (!native) return { via: "fsa", name };
  const separator = folder.includes("\\") ? "\\" : "/";
  return { via: "native", path: folder.replace(/[\\/]+$/, "") + separator + name, name };
}

function placeOf({ via, path }: SaveResult): string {
  if (via === "download") return " — đã tải xuống";
  return path ? ` — ${path}` : "";
}

/** Makes the composition long enough for a recording that ends at `end`. This is an undo step of its own. */
function lengthenComposition({ compId, edit }: Destination, end: number): void {
  if (!Number.isFinite(end) || end <= Project.getCompData(compId)!.comp.duration) return;
  edit("Kéo dài bố cục sau bản quay", () => Project.setComp({ duration: Math.ceil(end) }));
}

/**
 * Adds a layer where the user has requested it. A running export must not show the layer. So the layer is added after
 * the export, at the playhead.
 */
async function addToTimeline(
  item: MediaItem,
  destination: Destination | undefined,
  time?: number,
): Promise<void> {
  const hasToWait = isExporting();
  await exportsEnded();
  // During the export, the user may have removed the recording from the project or opened another project.
  if (Media.get(item.id) !== item) return;
  // After an export, the requested place may be outdated, so the layer is added at the playhead.
  const place = (!hasToWait && destination) || currentDestination();
  const layer = place.edit(additionLabel([item]), () => Project.addMedia(item, time ?? place.time));
  if (layer && item.kind !== "image")
    lengthenComposition(place, layer.start + (layer.dur || item.duration || 0));
}

/** Returns a message about the saved recording's format and place. */
function resultText(mime: string, converted: boolean, saved: SaveResult): string {
  if (converted) return ` (đã đổi sang MP4)${placeOf(saved)}`;
  const webm = Recorder.isMp4Mime(mime) ? "" : " (WebM — máy này không ghi MP4 trực tiếp)";
  return webm + placeOf(saved);
}

/** Whether a recording is added to the timeline, and where. */
type RecordingPlace = Pick<ImportClipOptions, "destination"> & { timeline: boolean };

interface Recorded {
  film: Blob;
  mime: string;
  /** Date for the recording's file name. By default now. */
  date?: Date;
  /**
   * Deletes the copy of the recording in the browser's database. Called when the file is saved, or when the user
   * discards the recording.
   */
  drop(): Promise<void>;
}

/**
 * Whether the copy of the recording in the browser's database can be deleted. If the chosen folder couldn't be
 * written, the browser has downloaded the recording instead. A browser doesn't report whether a download succeeds, so
 * the copy is then kept.
 */
const isSafe = (saved: SaveResult | null, folder: RecordFolder | null): boolean =>
  saved?.via !== "download" || !folder || App.env.kind === "desktop";

/**
 * Saves the recording as a file. Resolves with null if the user postpones saving. The recording then stays in the
 * browser's database.
 */
async function saveFile(
  { blob, name }: TranscodeResult,
  folder: RecordFolder | null,
  drop: () => Promise<void>,
): Promise<SaveResult | null> {
  for (let place = folder; ; ) {
    try {
      const saved = await Recorder.saveToDisk(blob, name, Promise.resolve(place));
      if (isSafe(saved, place)) await drop();
      return saved;
    } catch (error) {
      if (!isFull(error)) throw error;
      place = await askForOtherFolder(place);
      if (!place) return null;
    }
  }
}

/**
 * Saves a recording as a file. Also imports it into the project, unless `place` is null. `place.timeline` says
 * whether the recording is added to the timeline as well.
 */
async function saveAndImport(
  { film, mime, date, drop }: Recorded,
  place: RecordingPlace | null,
): Promise<void> {
  const name = Recorder.fileName("QuayManHinh", Recorder.extOf(mime), date);
  // Ask for the folder first, because browsers show the folder dialog only shortly after a click.
  const folder = Recorder.ensureFolder().catch(() => null);
  const indexedFilm = await withIndex(film, Recorder.isMp4Mime(mime));
  const transcoded = await Recorder.transcodeIfNeeded(indexedFilm, mime, name);
  const type = transcoded.mime || transcoded.blob.type;
  // The import copies the film into the project library. If the disk has no room for this copy and the saved file, save
  // the file first.
  const fitsTwice = await hasRoomFor(2 * transcoded.blob.size);
  const saving = saveFile(transcoded, await folder, drop);
  const importFilm = async () => {
    if (!fitsTwice) await saving;
    return place && Recorder.importClip(transcoded.blob, transcoded.name, { ...place, type });
  };
  const [saved, item] = await Promise.all([saving, importFilm()]);
  if (!saved) return;
  const text = `Đã lưu ${item?.name || transcoded.name}${resultText(mime, transcoded.converted, saved)}`;
  const added = place?.timeline ? `timeline${addedLaterNote()}` : "thư viện";
  UI.toast(place ? `${text} và thêm vào ${added}` : text);
}

/** Number of recordings that are being saved. */
let savingCount = 0;

leaveSteps.add({
  id: "recording",
  // When the user closes the program, all steps run in ascending `order`. This step must run before the project is
  // saved, because the step that saves the project can skip all later steps.
  order: -10,
  run(event) {
    if (Recorder.busy || savingCount) event.preventDefault();
  },
  reason() {
    if (!Recorder.busy && !savingCount) return undefined;
    const message = Recorder.busy ? "Đang quay màn hình. Vẫn thoát?" : "Bản quay đang được lưu. Vẫn thoát?";
    return { message, detail: "Phần đã quay vẫn còn: ở lần mở tới, Kivrel hỏi bạn có khôi phục không." };
  },
});

/** Saves a recording. If that fails, tells the user. */
export async function save(recorded: Recorded, place: RecordingPlace | null): Promise<void> {
  savingCount++;
  try {
    await saveAndImport(recorded, place);
  } catch (error) {
    console.error("[Quay màn hình]", error);
    UI.toast(`Lỗi khi lưu bản quay: ${reasonOf(error)}`, "error");
  } finally {
    savingCount--;
  }
}

/** Finishes a recording: saves the file and imports it. */
export const finishing = {
  async _finish() {
    const done = takeRecording();
    if (!done) return;
    release(done);
    endCapture();
    const mime = done.rec.mimeType || done.mime || "video/webm";
    const film = new Blob(done.chunks, { type: mime.split(";")[0] });
    await save(
      { film, mime, drop: done.drop },
      { timeline: done.opts.timeline, destination: done.destination },
    );
  },

  async saveToDisk(blob, name, folderChoice = Recorder.ensureFolder().catch(() => null)) {
    const folder = await folderChoice;
    if (folder) {
      try {
        return await writeInto(folder, blob, name);
      } catch (error) {
        // If the disk is full, a download would fail too, and without a message. So report the error.
        if (isFull(error)) throw error;
        console.warn("[Quay màn hình] không ghi được vào thư mục:", error);
      }
    }
    return App.util.download(blob, name);
  },

  async importClip(blob, name, { timeline = false, time, type, destination } = {}) {
    // The user may have opened another project during the recording.
    const place = destination?.exists() ? destination : destinationUnlessExporting();
    const file = new File([blob], name, { type: blob.type || type || "" });
    const [item] = (await Media.importFiles([file])) as MediaItem[];
    if (!item) throw new Error(`Không nhập được ${name}`);
    if (!timeline) return item;
    const added = addToTimeline(item, place, time);
    if (!isExporting()) await added;
    return item;
  },
} satisfies Partial<RecordApi>;
