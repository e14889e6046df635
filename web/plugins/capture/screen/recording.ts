import type { CaptureRegion } from "../../../../main/bridge-types";
import { reasonOf } from "../../../core/reasons";
import { UI } from "../../../ui/api";
import { type ActiveRecording, type AudioMix, type RecordApi, Recorder } from "../screen-api";
import { hideBar, refreshBar, showBar, tellInBar } from "./bar";
import { cropTrack } from "./cropped-track";
import { PieceKeeper } from "./pieces";
import { isWhole } from "./pump";
import { watchRoom } from "./room";
import { changesSize, WHOLE } from "./surface";

const RATE = 30;
const SLICE = 1000;
/** Milliseconds between key frames. Recorders of MP4 hand out nothing between two, and a crash costs what they hold. */
const KEY_FRAMES = 2000;
/** Enough for small letters that move; what stands still takes hardly any of it. */
const BITS_PER_PIXEL = 0.11;
/** Small regions are watched closely: running digits stay sharp. */
const LEAST_BITS = 3_000_000;
const SOUND_BITS = 160_000;

const NO_ROOM = "Ổ đĩa sắp đầy: đã dừng quay, phần đã quay được giữ lại";
const NO_MICROPHONE = "Micro đã ngắt: phim từ đây không có tiếng nói";

let current: ActiveRecording | null = null;

/** Hands the recording over to whoever ends it. Only the first one gets it. */
export function takeRecording(): ActiveRecording | null {
  const taken = current;
  if (taken) hideBar();
  taken?.unwatch();
  current = null;
  return taken;
}

/** System sound and microphone as one track: recorders take no more than one. */
function mixAudio(display: MediaStream, mic: MediaStream | null): AudioMix {
  if (typeof globalThis.AudioContext !== "function") return { ctx: null, stream: null };
  const ctx = new AudioContext();
  const mixed = ctx.createMediaStreamDestination();
  let sources = 0;
  for (const stream of [display, mic]) {
    if (!stream?.getAudioTracks().length) continue;
    try {
      ctx.createMediaStreamSource(stream).connect(mixed);
      sources++;
    } catch (error) {
      console.warn("[Quay màn hình] âm thanh:", error);
    }
  }
  // Without a click of late a context may begin asleep, and the recording would be silent.
  if (sources) ctx.resume().catch(() => {});
  return { ctx, stream: sources ? mixed.stream : null };
}

function recorderFor(out: MediaStream, mimeType: string, region: { w: number; h: number }): MediaRecorder {
  const wanted = Math.round(region.w * region.h * RATE * BITS_PER_PIXEL);
  const videoBitsPerSecond = wanted ? Math.max(LEAST_BITS, wanted) : undefined;
  const bits = {
    videoBitsPerSecond,
    audioBitsPerSecond: SOUND_BITS,
    videoKeyFrameIntervalDuration: KEY_FRAMES,
  };
  try {
    return new MediaRecorder(out, mimeType ? { ...bits, mimeType } : bits);
  } catch (error) {
    console.warn("[Quay màn hình] trình ghi:", error);
    return new MediaRecorder(out);
  }
}

const playSilently = (video: HTMLVideoElement) => {
  Object.assign(video, { muted: true, playsInline: true });
  video.play().catch(() => {});
};

/** The screen's own pictures, or those of a region or a window, which a pump draws one by one. */
function takePictures(display: MediaStream, video: HTMLVideoElement, region: CaptureRegion | null) {
  const crop = region ?? (changesSize(display) ? WHOLE : null);
  const cropped = crop && cropTrack(video, crop);
  if (!cropped) return { tracks: display.getVideoTracks(), canvas: null, pump: null };
  const { track, canvas } = cropped;
  const pump = Recorder.startCropPump(video, display, crop, canvas, { take: (frame) => cropped.take(frame) });
  return { tracks: [track], canvas, pump };
}

function followRecorder(made: ActiveRecording, keeper: PieceKeeper): void {
  const { rec, display } = made;
  rec.ondataavailable = ({ data }) => {
    if (data.size) keeper.add(data);
  };
  rec.onerror = (event) => {
    const { error } = event as ErrorEvent;
    const text = `Lỗi ghi: ${error ? reasonOf(error) : event.type}`;
    UI.toast(text, "error");
    tellInBar(text);
  };
  for (const track of made.mic?.getAudioTracks() ?? []) {
    track.addEventListener("ended", () => current === made && tellInBar(NO_MICROPHONE));
  }
  rec.onstop = () => void Recorder._finish();
  // Shared no more: by the browser's own button, or because the window was closed.
  for (const track of display.getVideoTracks()) track.addEventListener("ended", () => stopOnly(made));
}

/** The recording that is under way, from its start to its stop. */
export const recording = {
  get busy() {
    return current !== null;
  },
  get current() {
    return current;
  },

  startRecording(display, mic, video, region, opts) {
    playSilently(video);
    const crop = isWhole(region) ? null : region;
    const { tracks, canvas, pump } = takePictures(display, video, crop);
    const audio = mixAudio(display, mic);
    const out = new MediaStream([...tracks, ...(audio.stream?.getAudioTracks() ?? [])]);
    const mime = Recorder.pickMime();
    Recorder.warnIfWebm(mime);
    const shown = Recorder.sourceSize(video);
    const size = Recorder.cropRect(shown.w, shown.h, crop);
    const giveUp = (error: unknown): never => {
      current = null;
      pump?.stop();
      void audio.ctx?.close();
      throw error;
    };
    let rec: MediaRecorder;
    try {
      rec = recorderFor(out, mime, size);
    } catch (error) {
      return giveUp(error);
    }
    const start = Date.now();
    const chunks: Blob[] = [];
    const full = () => {
      if (current !== made) return;
      tellInBar(NO_ROOM);
      stopOnly(made);
    };
    const keeper = new PieceKeeper(start, chunks, full);
    const made: ActiveRecording = {
      ...{ rec, display, mic, video, out, pump, canvas, audio, opts, start, chunks },
      drop: () => keeper.drop(),
      unwatch: watchRoom(() => chunks.reduce((sum, { size }) => sum + size, 0), full),
      mime: rec.mimeType || mime,
      region: crop,
      paused: false,
      pauseAt: 0,
      accum: 0,
    };
    current = made;
    followRecorder(made, keeper);
    try {
      rec.start(SLICE);
    } catch (error) {
      made.unwatch();
      void keeper.drop();
      return giveUp(error);
    }
    showBar();
    return made;
  },

  pause() {
    if (current?.rec.state !== "recording") return;
    try {
      current.rec.pause();
    } catch {
      return;
    }
    current.paused = true;
    current.pauseAt = Date.now();
    refreshBar();
  },

  resume() {
    if (current?.rec.state !== "paused") return;
    current.accum += Date.now() - current.pauseAt;
    try {
      current.rec.resume();
    } catch (error) {
      console.warn("[Quay màn hình]", error);
    }
    current.paused = false;
    refreshBar();
  },

  stop() {
    if (current) stopOnly(current);
  },

  elapsed() {
    if (!current) return 0;
    const now = current.paused ? current.pauseAt : Date.now();
    return Math.max(0, now - current.start - current.accum);
  },

  formatTime(milliseconds) {
    const seconds = Math.floor(milliseconds / 1000);
    const two = (value: number) => String(value).padStart(2, "0");
    const hours = Math.floor(seconds / 3600);
    const rest = `${two(Math.floor(seconds / 60) % 60)}:${two(seconds % 60)}`;
    return hours ? `${hours}:${rest}` : rest;
  },

  recordStream(stream, milliseconds) {
    return new Promise((resolve, reject) => {
      const type = Recorder.pickMime();
      const rec = new MediaRecorder(stream, type ? { mimeType: type } : undefined);
      const pieces: Blob[] = [];
      rec.ondataavailable = ({ data }) => void pieces.push(data);
      rec.onerror = (event) => reject((event as ErrorEvent).error ?? new Error("MediaRecorder"));
      rec.onstop = () => resolve(new Blob(pieces, { type: (rec.mimeType || type).split(";")[0] }));
      rec.start(100);
      if (milliseconds) setTimeout(() => rec.state !== "inactive" && rec.stop(), milliseconds);
    });
  },
} satisfies Partial<RecordApi>;

function stopOnly(one: ActiveRecording): void {
  if (current !== one || one.rec.state === "inactive") return;
  try {
    one.rec.stop();
  } catch {
    void Recorder._finish();
  }
}
