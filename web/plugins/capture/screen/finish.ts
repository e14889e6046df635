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
import { type ActiveRecording, type RecordApi, Recorder, type SaveResult } from "../screen-api";
import { takeRecording } from "./recording";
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

function placeOf({ via, path }: SaveResult): string {
  if (via === "download") return " — đã tải xuống";
  return path ? ` — ${path}` : "";
}

/** The composition grows with a film that reaches past its end, in a step of its own. */
function makeRoom(end: number): void {
  if (!Number.isFinite(end) || end <= App.project.comp.duration) return;
  App.edit("Kéo dài bố cục sau bản quay", () => Project.setComp({ duration: Math.ceil(end) }));
}

async function keep(recorded: Blob, mime: string, { timeline }: ActiveRecording["opts"]): Promise<void> {
  const name = Recorder.fileName("QuayManHinh", Recorder.extOf(mime));
  // Asked at once: the browser shows its dialog only soon after the user's press.
  const folder = Recorder.ensureFolder().catch(() => null);
  const film = await finished(recorded, Recorder.isMp4Mime(mime));
  const made = await Recorder.transcodeIfNeeded(film, mime, name);
  const [saved, item] = await Promise.all([
    Recorder.saveToDisk(made.blob, made.name, folder),
    Recorder.importClip(made.blob, made.name, { timeline, type: made.mime || made.blob.type }),
  ]);
  if (!saved) return;
  let text = `Đã lưu ${item.name || made.name}`;
  if (made.converted) text += " (đã đổi sang MP4)";
  else if (!Recorder.isMp4Mime(mime)) text += " (WebM — máy này không ghi MP4 trực tiếp)";
  text += placeOf(saved) + (timeline ? " và thêm vào timeline" : " và thêm vào thư viện");
  UI.toast(text);
}

/** Recordings on their way into a file. */
let saving = 0;

leaveSteps.add({
  id: "recording",
  order: 10,
  run(event) {
    if (Recorder.busy || saving) event.preventDefault();
  },
});

/** What becomes of a recording. */
export const finishing = {
  async _finish() {
    const done = takeRecording();
    if (!done) return;
    release(done);
    endTurn();
    const mime = done.rec.mimeType || done.mime || "video/webm";
    saving++;
    try {
      await keep(new Blob(done.chunks, { type: mime.split(";")[0] }), mime, done.opts);
    } catch (error) {
      console.error("[Quay màn hình]", error);
      UI.toast(`Lỗi khi lưu bản quay: ${reasonOf(error)}`, "error");
    } finally {
      saving--;
    }
  },

  async saveToDisk(blob, name, asked = Recorder.ensureFolder().catch(() => null)) {
    const folder = await asked;
    if (folder) {
      try {
        await FolderTarget.write(folder, name, blob);
        if (!folder.native) return { via: "fsa", name };
        const { path } = folder;
        const separator = path.includes("\\") ? "\\" : "/";
        return { via: "native", path: path.replace(/[\\/]+$/, "") + separator + name, name };
      } catch (error) {
        console.warn("[Quay màn hình] không ghi được vào thư mục:", error);
      }
    }
    const given = await App.util.download(blob, name);
    return given;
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
