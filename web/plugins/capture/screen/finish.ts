import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import type { MediaItem } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { indexed } from "../../../exporters/recorder/indexed";
import { Project } from "../../../model/project/api";
import { FolderTarget } from "../../../shell/files/api";
import { leaveSteps } from "../../../shell/leave";
import { UI } from "../../../ui/api";
import { startJob } from "../../../ui/job";
import {
  type ActiveRecording,
  type RecordApi,
  Recorder,
  type RecordFolder,
  type SaveResult,
  type TranscodeResult,
} from "../screen-api";
import { takeRecording } from "./recording";
import { askForRoom, isFull } from "./room";
import { endTurn } from "./turn";

function release({ pump, display, mic, out, video, audio }: ActiveRecording): void {
  pump?.stop();
  for (const stream of [display, mic, out]) Recorder.stopTracks(stream);
  void Recorder.restoreMain();
  video.srcObject = null;
  if (audio.ctx && audio.ctx.state !== "closed") audio.ctx.close().catch(() => {});
}

/** Recorders leave out the length and the index; a file that can't be given them is kept as it is. */
async function finished(recorded: Blob, mp4: boolean): Promise<Blob> {
  if (!recorded.size) return recorded;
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

/** The composition grows with a film that reaches past its end, in a step of its own. */
function makeRoom(end: number): void {
  if (!Number.isFinite(end) || end <= App.project.comp.duration) return;
  App.edit("Kéo dài bố cục sau bản quay", () => Project.setComp({ duration: Math.ceil(end) }));
}

/** What became of the file, for the user. */
function resultText(mime: string, converted: boolean, saved: SaveResult): string {
  if (converted) return ` (đã đổi sang MP4)${placeOf(saved)}`;
  const webm = Recorder.isMp4Mime(mime) ? "" : " (WebM — máy này không ghi MP4 trực tiếp)";
  return webm + placeOf(saved);
}

interface Recorded {
  film: Blob;
  mime: string;
  /** By which the file is named; now when absent. */
  date?: Date;
  /** Called once the file is safe, or not wanted. */
  drop(): Promise<void>;
}

/**
 * Browsers don't tell whether a download came through. One that stands in for a folder which can't be written, on a
 * full disk perhaps, may fail as well.
 */
const isSafe = (saved: SaveResult | null, folder: RecordFolder | null): boolean =>
  saved?.via !== "download" || !folder || App.env.kind === "desktop";

/** Null when the user has left it for later: then it stays where its pieces are. */
async function written(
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
      place = await askForRoom(place);
      if (!place) return null;
    }
  }
}

/** Makes a file of a recording and, unless `place` is null, brings it into the project. */
async function keep(
  { film, mime, date, drop }: Recorded,
  place: { timeline: boolean } | null,
): Promise<void> {
  const name = Recorder.fileName("QuayManHinh", Recorder.extOf(mime), date);
  // Asked at once: the browser shows its dialog only soon after the user's press.
  const folder = Recorder.ensureFolder().catch(() => null);
  const whole = await finished(film, Recorder.isMp4Mime(mime));
  const made = await Recorder.transcodeIfNeeded(whole, mime, name);
  const type = made.mime || made.blob.type;
  const [saved, item] = await Promise.all([
    written(made, await folder, drop),
    place && Recorder.importClip(made.blob, made.name, { ...place, type }),
  ]);
  if (!saved) return;
  const text = `Đã lưu ${item?.name || made.name}${resultText(mime, made.converted, saved)}`;
  UI.toast(place ? `${text} và thêm vào ${place.timeline ? "timeline" : "thư viện"}` : text);
}

/** Recordings on their way into a file. */
let saving = 0;

leaveSteps.add({
  id: "recording",
  // Before those that end the matter because the project is stored.
  order: -10,
  run(event) {
    if (Recorder.busy || saving) event.preventDefault();
  },
  reason() {
    if (!Recorder.busy && !saving) return undefined;
    const message = Recorder.busy ? "Đang quay màn hình. Vẫn thoát?" : "Bản quay đang được lưu. Vẫn thoát?";
    return { message, detail: "Phần đã quay vẫn còn: ở lần mở tới, Kivrel hỏi bạn có khôi phục không." };
  },
});

/** `keep`, with a failure told to the user. */
export async function save(recorded: Recorded, place: { timeline: boolean } | null): Promise<void> {
  saving++;
  try {
    await keep(recorded, place);
  } catch (error) {
    console.error("[Quay màn hình]", error);
    UI.toast(`Lỗi khi lưu bản quay: ${reasonOf(error)}`, "error");
  } finally {
    saving--;
  }
}

/** What becomes of a recording. */
export const finishing = {
  async _finish() {
    const done = takeRecording();
    if (!done) return;
    release(done);
    endTurn();
    const mime = done.rec.mimeType || done.mime || "video/webm";
    const film = new Blob(done.chunks, { type: mime.split(";")[0] });
    await save({ film, mime, drop: done.drop }, { timeline: done.opts.timeline });
  },

  async saveToDisk(blob, name, asked = Recorder.ensureFolder().catch(() => null)) {
    const folder = await asked;
    if (folder) {
      try {
        return await writeInto(folder, blob, name);
      } catch (error) {
        // A download would go to a full disk as well, and say nothing.
        if (isFull(error)) throw error;
        console.warn("[Quay màn hình] không ghi được vào thư mục:", error);
      }
    }
    return App.util.download(blob, name);
  },

  async importClip(blob, name, { timeline = false, time, type } = {}) {
    const file = new File([blob], name, { type: blob.type || type || "" });
    const [item] = (await Media.importFiles([file])) as MediaItem[];
    if (!item) throw new Error(`Không nhập được ${name}`);
    if (!timeline) return item;
    const layer = Project.addMedia(item, time ?? App.state.time ?? 0);
    if (layer && item.kind !== "image") makeRoom(layer.start + (layer.dur || item.duration || 0));
    return item;
  },
} satisfies Partial<RecordApi>;
