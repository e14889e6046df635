import type { CaptureRegion } from "../../../../main/bridge-types";
import { reasonOf } from "../../../core/reasons";
import { UI } from "../../../ui/api";
import {
  type ActiveRecording,
  type AudioMix,
  type FrameSource,
  type RecordApi,
  Recorder,
} from "../screen-api";
import { destinationUnlessExporting } from "./asked";
import { hideBar, refreshBar, showBar, tellInBar } from "./bar";
import { cropTrack } from "./cropped-track";
import { PieceKeeper } from "./pieces";
import { isWhole } from "./pump";
import { watchDiskSpace } from "./room";
import { changesSize, WHOLE } from "./surface";

const FRAME_RATE = 30;
const PIECE_MS = 1000;
/**
 * Milliseconds between the video's key frames. MP4 recorders deliver data only at key frames, and a crash loses
 * everything that wasn't delivered.
 */
const KEY_FRAME_INTERVAL_MS = 2000;
/** Bits for each pixel of a recorded frame. This is enough for sharp small letters that move. */
const BITS_PER_PIXEL = 0.11;
/** Minimum video bit rate in bits per second. Small regions often show fine details, for example running digits. */
const MIN_VIDEO_BIT_RATE = 3_000_000;
const AUDIO_BIT_RATE = 160_000;

/**
 * Options for an audio context that doesn't use the loudspeakers. The browser needs more than a second to open the
 * loudspeakers. An audio context that uses them starts only afterwards, and the recorded sound would be too early.
 */
const SILENT: AudioContextOptions & { sinkId: { type: "none" } } = {
  sinkId: { type: "none" },
  sampleRate: 48_000,
};

const NO_ROOM = "Ổ đĩa sắp đầy: đã dừng quay, phần đã quay được giữ lại";
const NO_MICROPHONE = "Micro đã ngắt: phim từ đây không có tiếng nói";

let current: ActiveRecording | null = null;

/** Returns the running recording and clears `current`, so that only one caller can finish the recording. */
export function takeRecording(): ActiveRecording | null {
  const taken = current;
  if (taken) hideBar();
  taken?.unwatch();
  current = null;
  return taken;
}

/**
 * Mixes system sound and microphone into one track, because recorders accept only one. The track delivers
 * nothing until `beginSound` is called.
 */
function mixAudio(display: MediaStream, mic: MediaStream | null): AudioMix {
  if (typeof globalThis.AudioContext !== "function") return { ctx: null, stream: null };
  const ctx = new AudioContext(SILENT);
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
  ctx.suspend().catch(() => {});
  return { ctx, stream: sources ? mixed.stream : null };
}

const beginSound = ({ ctx, stream }: AudioMix) => {
  if (ctx && stream) ctx.resume().catch(() => {});
};

function recorderFor(out: MediaStream, mimeType: string, region: { w: number; h: number }): MediaRecorder {
  const wanted = Math.round(region.w * region.h * FRAME_RATE * BITS_PER_PIXEL);
  const videoBitsPerSecond = wanted ? Math.max(MIN_VIDEO_BIT_RATE, wanted) : undefined;
  const bits = {
    videoBitsPerSecond,
    audioBitsPerSecond: AUDIO_BIT_RATE,
    videoKeyFrameIntervalDuration: KEY_FRAME_INTERVAL_MS,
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

/**
 * Returns the video track to record. This is the captured stream's own track, unless the picture must be cropped or
 * resized. Then it is a new track, and `pump` is the loop that draws its frames.
 *
 * Recorders write the first picture and the first sound to the same time, even if one of them arrives later. The first
 * picture of a new track can take a second on a busy computer. `begin` is called when this picture has arrived, so
 * that the sound can start at the same moment.
 */
function takePictures(
  display: MediaStream,
  video: HTMLVideoElement,
  region: CaptureRegion | null,
  begin: () => void,
) {
  const crop = region ?? (changesSize(display) ? WHOLE : null);
  const cropped = crop && cropTrack(video, crop);
  if (!cropped) {
    begin();
    return { tracks: display.getVideoTracks(), canvas: null, pump: null };
  }
  const { track, canvas } = cropped;
  let hasBegun = false;
  const take = (frame: FrameSource) => {
    cropped.take(frame);
    if (!hasBegun) begin();
    hasBegun = true;
  };
  const pump = Recorder.startCropPump(video, display, crop, canvas, { take });
  return { tracks: [track], canvas, pump };
}

function followRecorder(active: ActiveRecording, keeper: PieceKeeper): void {
  const { rec, display } = active;
  rec.ondataavailable = ({ data }) => {
    if (data.size) keeper.add(data);
  };
  rec.onerror = (event) => {
    const { error } = event as ErrorEvent;
    const text = `Lỗi ghi: ${error ? reasonOf(error) : event.type}`;
    UI.toast(text, "error");
    tellInBar(text);
  };
  for (const track of active.mic?.getAudioTracks() ?? []) {
    track.addEventListener("ended", () => current === active && tellInBar(NO_MICROPHONE));
  }
  rec.onstop = () => void Recorder._finish();
  // The tracks end when the user clicks the browser's own button for stopping, or closes the captured window.
  for (const track of display.getVideoTracks()) track.addEventListener("ended", () => stopIfCurrent(active));
}

/** Starts, pauses and stops recordings. */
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
    const audio = mixAudio(display, mic);
    const { tracks, canvas, pump } = takePictures(display, video, crop, () => beginSound(audio));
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
    let recorder: MediaRecorder;
    try {
      recorder = recorderFor(out, mime, size);
    } catch (error) {
      return giveUp(error);
    }
    const start = Date.now();
    const chunks: Blob[] = [];
    const full = () => {
      if (current !== made) return;
      tellInBar(NO_ROOM);
      stopIfCurrent(made);
    };
    const keeper = new PieceKeeper(start, chunks, full);
    const made: ActiveRecording = {
      ...{
        rec: recorder,
        display,
        mic,
        video,
        out,
        pump,
        canvas,
        audio,
        opts,
        start,
        chunks,
        destination: destinationUnlessExporting(),
      },
      drop: () => keeper.drop(),
      unwatch: watchDiskSpace(() => chunks.reduce((sum, { size }) => sum + size, 0), full),
      mime: recorder.mimeType || mime,
      region: crop,
      begun: performance.now(),
      paused: false,
      pauseAt: 0,
      accum: 0,
    };
    current = made;
    followRecorder(made, keeper);
    try {
      recorder.start(PIECE_MS);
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
    current.pauseAt = performance.now();
    refreshBar();
  },

  resume() {
    if (current?.rec.state !== "paused") return;
    current.accum += performance.now() - current.pauseAt;
    try {
      current.rec.resume();
    } catch (error) {
      console.warn("[Quay màn hình]", error);
    }
    // Changes during the pause weren't recorded. Without this call, the film would continue with the picture from
    // before the pause.
    current.pump?.repeat();
    current.paused = false;
    refreshBar();
  },

  stop() {
    if (current) stopIfCurrent(current);
  },

  elapsed() {
    if (!current) return 0;
    const now = current.paused ? current.pauseAt : performance.now();
    return Math.max(0, now - current.begun - current.accum);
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
      const recorder = new MediaRecorder(stream, type ? { mimeType: type } : undefined);
      const pieces: Blob[] = [];
      recorder.ondataavailable = ({ data }) => void pieces.push(data);
      recorder.onerror = (event) => reject((event as ErrorEvent).error ?? new Error("MediaRecorder"));
      recorder.onstop = () => resolve(new Blob(pieces, { type: (recorder.mimeType || type).split(";")[0] }));
      recorder.start(100);
      if (milliseconds) setTimeout(() => recorder.state !== "inactive" && recorder.stop(), milliseconds);
    });
  },
} satisfies Partial<RecordApi>;

function stopIfCurrent(one: ActiveRecording): void {
  if (current !== one || one.rec.state === "inactive") return;
  try {
    one.rec.stop();
  } catch {
    void Recorder._finish();
  }
}
