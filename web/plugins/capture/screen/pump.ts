import type { CropPumpHandle, FrameSource, RecordApi, Recorder } from "../screen-api";
import { drawInto } from "./crop";
import { StillPicture } from "./still-picture";

const FRAME_MS = 1000 / 30;
/** Milliseconds between two checks whether the captured picture stands still. */
const STILL_CHECK_MS = 50;

/**
 * Source code of a worker that sends messages regularly, starting at once. The page's own timers run only once a second
 * while the page is hidden.
 */
const clockCode = (ms: number) => `let timer, next = performance.now();
const tick = () => {
  postMessage(0);
  next = Math.max(next + ${ms}, performance.now());
  timer = setTimeout(tick, next - performance.now());
};
onmessage = () => { clearTimeout(timer); close(); };
tick();`;

type Draw = (source: FrameSource) => void;

/**
 * Passes every frame of the video track to `draw` until `stop` is called. While no new frame arrives, the last one is
 * passed again. Calls `ended` if the track ends before `stop` was called. `video` shows the same track.
 */
function followTrack(track: MediaStreamVideoTrack, video: HTMLVideoElement, draw: Draw, ended: () => void) {
  const reader = new MediaStreamTrackProcessor({ track }).readable.getReader();
  const last = new StillPicture(draw);
  // Browsers may deliver the first frame only when the picture changes, but the sound begins at once. So pass on the
  // present picture now. Otherwise the film's picture would begin later than its sound.
  if (video.readyState >= video.HAVE_CURRENT_DATA) last.begin(new VideoFrame(video, { timestamp: 0 }));
  const clock = startClock(() => last.repeatIfStill(), STILL_CHECK_MS);
  let stopped = false;
  const run = async () => {
    for (let isFirst = true; !stopped; isFirst = false) {
      const { value: frame, done } = await reader.read();
      if (done) break;
      if (stopped) frame.close();
      else if (isFirst) last.begin(frame);
      else last.show(frame);
    }
  };
  const end = () => {
    clock.stop();
    last.close();
  };
  run()
    .catch((error) => stopped || console.warn("[Quay màn hình] khung hình:", error))
    .then(() => {
      if (stopped) return;
      end();
      ended();
    });
  return {
    repeat: () => last.repeat(),
    stop() {
      stopped = true;
      end();
      reader.cancel().catch(() => {});
    },
  };
}

function followWorker(tick: () => void, ms: number): () => void {
  const address = URL.createObjectURL(new Blob([clockCode(ms)], { type: "text/javascript" }));
  const worker = new Worker(address);
  worker.onmessage = tick;
  return () => {
    worker.postMessage("stop");
    worker.terminate();
    URL.revokeObjectURL(address);
  };
}

function followTimer(tick: () => void, ms: number): () => void {
  const timer = setInterval(tick, ms);
  return () => clearInterval(timer);
}

/** Calls `tick` regularly, also while the page is hidden if the browser offers workers. */
function startClock(tick: () => void, ms: number): { kind: "worker" | "timeout"; stop(): void } {
  try {
    return { kind: "worker", stop: followWorker(tick, ms) };
  } catch {
    return { kind: "timeout", stop: followTimer(tick, ms) };
  }
}

/**
 * Draws the captured region repeatedly while it is recorded. Animation frames can't be used, because they stop while
 * the editor's window is hidden during the recording.
 */
export const pumping = {
  startCropPump(video, stream, region, canvas, { force, take } = {}) {
    let stopped = false;
    let source: { repeat?(): void; stop(): void } | undefined;
    const handle: CropPumpHandle = {
      kind: "track",
      frames: 0,
      repeat: () => source?.repeat?.(),
      stop() {
        stopped = true;
        source?.stop();
      },
    };
    const draw: Draw = (picture) => {
      if (stopped) return;
      try {
        if (take) take(picture);
        else if (canvas) drawInto(canvas, picture, region);
        handle.frames++;
      } catch {
        // Ignore an error in a single frame, because the next frame may succeed.
      }
    };
    const byClock = () => {
      const clock = startClock(() => draw(video), FRAME_MS);
      handle.kind = clock.kind;
      source = clock;
    };
    const [track] = stream.getVideoTracks() as MediaStreamVideoTrack[];
    if (force === "worker" || !track || !("MediaStreamTrackProcessor" in globalThis)) byClock();
    else {
      try {
        source = followTrack(track, video, draw, () => stopped || byClock());
      } catch {
        byClock();
      }
    }
    return handle;
  },
} satisfies Partial<RecordApi>;

export const isWhole = (region: Parameters<typeof Recorder.cropRect>[2]): boolean =>
  !region?.w || !region.h || (region.x === 0 && region.y === 0 && region.w >= 0.999 && region.h >= 0.999);
