import { App } from "../../core/app";
import type { ExportContext, ExportResult } from "../../core/defs";
import { util } from "../../core/util";
import { FrameStep } from "../../engine/frame-step/api";
import { soundsReady } from "../../engine/indexed-sound";
import { Mp4Info } from "../../engine/mp4/api";
import { Engine } from "../../engine/playback/api";
import { UI } from "../../ui/api";
import { VideoExporter, type VideoExporterDef, VideoExportMime } from "../video/api";
import { indexed } from "./indexed";
import { recordedStream, recorderFor } from "./stream";
import { firstPicture, watchRecorder } from "./waiting";

const DATA_INTERVAL_MS = 500;
const LAST_FRAMES = 4;
const FRAME_PAUSE_MS = 40;

const pause = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));

const isMp4 = (type: string): boolean => type.includes("mp4");

/**
 * Pauses playback and recording while the page is hidden, because hidden pages draw nothing. Returns a function that
 * stops watching the page.
 */
function playWhileSeen(recorder: MediaRecorder, end: () => void): () => void {
  const follow = () => {
    if (document.hidden) {
      Engine.pause();
      recorder.pause();
      return;
    }
    if (recorder.state === "paused") {
      UI.toast("Đã tạm dừng ghi khi cửa sổ bị ẩn; đang ghi tiếp.");
      recorder.resume();
      if (App.state.time >= Engine.maxTime()) return end();
    }
    Engine.play();
  };
  document.addEventListener("visibilitychange", follow);
  follow();
  return () => document.removeEventListener("visibilitychange", follow);
}

/** Plays the composition once from its start to its end. Resolves early if the export is cancelled. */
function playOnce({ onProgress, signal }: ExportContext, recorder: MediaRecorder): Promise<void> {
  const { duration } = App.project.comp;
  const { fmtShort } = util;
  const report = ({ t }: { t: number }) => {
    const fraction = Math.min(0.99, t / duration);
    onProgress(fraction, `Đang ghi... ${fmtShort(t)} / ${fmtShort(duration)}`);
  };
  let end = () => {};
  const played = new Promise<void>((resolve, reject) => {
    end = resolve;
    recorder.onerror = (event) => reject((event as ErrorEvent).error ?? new Error("MediaRecorder"));
  });
  App.on("play:end", end);
  App.on("time:changed", report);
  signal?.addEventListener("abort", end);
  const leavePage = playWhileSeen(recorder, end);
  return played.finally(() => {
    App.off("play:end", end);
    App.off("time:changed", report);
    signal?.removeEventListener("abort", end);
    leavePage();
  });
}

/**
 * Records the composition. Resolves with the parts of the recorded file, or with null if the export was cancelled.
 */
async function record(context: ExportContext, recorder: MediaRecorder): Promise<Blob[] | null> {
  const pieces: Blob[] = [];
  recorder.ondataavailable = ({ data }) => {
    if (data.size) pieces.push(data);
  };
  const stopped = new Promise((resolve) => recorder.addEventListener("stop", resolve, { once: true }));
  const written = watchRecorder(recorder, context.signal);
  recorder.start(DATA_INTERVAL_MS);
  try {
    await playOnce(context, recorder);
    for (let i = 0; i < LAST_FRAMES && !context.signal?.aborted; i++) {
      Engine._dirty = true;
      await pause(FRAME_PAUSE_MS);
    }
    await written();
  } finally {
    Engine.pause();
    if (recorder.state !== "inactive") recorder.stop();
  }
  await stopped;
  return context.signal?.aborted ? null : pieces;
}

/** Prepares all layers for drawing. Resolves with false if the export was cancelled before they were ready. */
async function prepare({ onProgress, signal }: ExportContext): Promise<boolean> {
  const waitingFor = "Chuẩn bị...";
  onProgress(0, waitingFor);
  const tell = (done: number, total: number) => onProgress(0, `${waitingFor} ${done}/${total}`);
  const ready = FrameStep.prepareAll(signal, tell)
    .then(soundsReady)
    .then(() => FrameStep.settle(signal));
  await FrameStep.guard(ready, 0, "", signal).catch((error) => {
    if (!signal?.aborted) throw error;
  });
  return !signal?.aborted;
}

interface RecordedFilm extends ExportResult {
  mime: string;
  audioCodec?: string;
  iosAudioOk?: boolean;
}

/**
 * Returns what is known about the sound of a recorded MP4. Warns the user if there is none or some devices can't play
 * it.
 */
async function soundOf(blob: Blob): Promise<{ audioCodec?: string; iosAudioOk: boolean }> {
  const { ok, audio, codec, iosOk } = await Mp4Info.audioInfo(blob);
  if (ok && !audio) UI.toast("Video sẽ KHÔNG có tiếng: trình duyệt không hỗ trợ", "warn");
  if (audio && !iosOk) {
    const advice = "Hãy xuất lại bằng Safari / Chrome mới, hoặc chọn định dạng khác.";
    const effect = "iPad / iPhone sẽ KHÔNG phát được tiếng (máy tính vẫn được).";
    UI.toast(`Cảnh báo: tiếng trong video đã xuất là "${codec}" — ${effect} ${advice}`, "warn");
  }
  return { audioCodec: codec, iosAudioOk: iosOk };
}

async function resultOf(pieces: Blob[], mime: string, hasAudio: boolean): Promise<RecordedFilm> {
  const mp4 = isMp4(mime);
  const recorded = new Blob(pieces, { type: mime.split(";")[0] });
  if (!recorded.size) throw new Error("Trình ghi không trả dữ liệu nào.");
  const blob = await indexed(recorded, mp4).catch((error) => {
    console.warn("[Xuất] giữ tệp như đã ghi:", error);
    return recorded;
  });
  const sound = mp4 && hasAudio ? await soundOf(blob) : null;
  const codec = sound?.audioCodec ? `, tiếng ${sound.audioCodec}` : "";
  return {
    blob,
    filename: `${util.safeName(App.project.comp.name)}${mp4 ? ".mp4" : ".webm"}`,
    mime,
    info: `(${mp4 ? "MP4" : "WEBM"}${codec}, ${util.fmtBytes(blob.size)})`,
    ...sound,
  };
}

const members: Pick<VideoExporterDef, "_runMR"> = {
  async _runMR(context) {
    const { format, noAudio } = context.options;
    const type = VideoExportMime.pick(format === "mp4aac" ? "mp4" : String(format || "auto"));
    const hasAudio = !noAudio && Engine.hasAudioLayers();
    if (type === null) throw new Error("Trình duyệt không hỗ trợ ghi video (MediaRecorder).");
    if (!Engine.canvas.captureStream) {
      throw new Error("Trình duyệt không hỗ trợ canvas.captureStream (cần Safari 15+ / Chrome / Edge).");
    }
    const { time } = App.state;
    let release = () => {};
    let stream: MediaStream | null = null;
    try {
      Engine.pause();
      Engine.seek(0);
      if (!(await prepare(context))) return { cancelled: true };
      release = Engine.holdExport();
      Engine.isAlwaysBrief = true;
      stream = await recordedStream(hasAudio);
      await firstPicture(stream, context.signal);
      if (context.signal?.aborted) return { cancelled: true };
      const bits = App.VideoExportBitrate(context.options, App.project.comp);
      const recorder = recorderFor(stream, type, bits, hasAudio);
      const pieces = await record(context, recorder);
      if (!pieces) return { cancelled: true };
      return await resultOf(pieces, recorder.mimeType || type || "video/mp4", hasAudio);
    } finally {
      release();
      Engine.isAlwaysBrief = false;
      if (hasAudio) Engine.setMonitor(true);
      for (const track of stream?.getTracks() ?? []) track.stop();
      Engine.seek(time);
    }
  },
};

Object.assign(VideoExporter, members);
