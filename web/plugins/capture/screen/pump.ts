import type { CropPumpHandle, FrameSource, RecordApi, Recorder } from "../screen-api";
import { drawInto } from "./crop";

const TICK_MS = 33;

/**
 * Source code of a worker that sends a message 30 times a second. The page's own timers run only once a second while
 * the page is hidden.
 */
const CLOCK = `let timer, next = performance.now();
const tick = () => {
  postMessage(0);
  next = Math.max(next + 1000 / 30, performance.now());
  timer = setTimeout(tick, next - performance.now());
};
onmessage = () => { clearTimeout(timer); close(); };
tick();`;

type Draw = (source: FrameSource) => void;

/**
 * Passes every frame of the video track to `draw`, until the returned function is called. If the track ends before
 * this call, calls `ended`.
 */
function followTrack(track: MediaStreamVideoTrack, draw: Draw, ended: () => void): () => void {
  const reader = new MediaStreamTrackProcessor({ track }).readable.getReader();
  let stopped = false;
  const run = async () => {
    while (!stopped) {
      const { value: frame, done } = await reader.read();
      if (done) break;
      try {
        if (!stopped) draw(frame);
      } finally {
        frame.close();
      }
    }
  };
  run()
    .catch((error) => stopped || console.warn("[Quay màn hình] khung hình:", error))
    .then(() => stopped || ended());
  return () => {
    stopped = true;
    reader.cancel().catch(() => {});
  };
}

function followWorker(tick: () => void): () => void {
  const address = URL.createObjectURL(new Blob([CLOCK], { type: "text/javascript" }));
  const worker = new Worker(address);
  worker.onmessage = tick;
  return () => {
    worker.postMessage("stop");
    worker.terminate();
    URL.revokeObjectURL(address);
  };
}

function followTimer(tick: () => void): () => void {
  const timer = setInterval(tick, TICK_MS);
  return () => clearInterval(timer);
}

/**
 * Draws the captured region repeatedly while it is recorded. Animation frames can't be used, because they stop while
 * the editor's window is hidden during the recording.
 */
export const pumping = {
  startCropPump(video, stream, region, canvas, { force, take } = {}) {
    let stopped = false;
    let end = () => {};
    const handle: CropPumpHandle = {
      kind: "track",
      frames: 0,
      stop() {
        stopped = true;
        end();
      },
    };
    const draw: Draw = (source) => {
      if (stopped) return;
      try {
        if (take) take(source);
        else if (canvas) drawInto(canvas, source, region);
        handle.frames++;
      } catch {
        // Ignore an error in a single frame, because the next frame may succeed.
      }
    };
    const byClock = () => {
      const tick = () => draw(video);
      try {
        handle.kind = "worker";
        end = followWorker(tick);
      } catch {
        handle.kind = "timeout";
        end = followTimer(tick);
      }
    };
    const [track] = stream.getVideoTracks() as MediaStreamVideoTrack[];
    if (force === "worker" || !track || !("MediaStreamTrackProcessor" in globalThis)) byClock();
    else {
      try {
        end = followTrack(track, draw, () => stopped || byClock());
      } catch {
        byClock();
      }
    }
    return handle;
  },
} satisfies Partial<RecordApi>;

export const isWhole = (region: Parameters<typeof Recorder.cropRect>[2]): boolean =>
  !region?.w || !region.h || (region.x === 0 && region.y === 0 && region.w >= 0.999 && region.h >= 0.999);
