/**
 * On a busy computer, a picture needs several seconds to get from the canvas into the recorded film. The functions of
 * this file wait for it.
 */
import { Engine } from "../../engine/playback/api";

const CHECK_MS = 40;
/** Longest wait in milliseconds. Afterwards the recording goes on anyway. */
const MAX_WAIT_MS = 10_000;

async function until(isDone: () => boolean, limit: number, signal?: AbortSignal | null): Promise<void> {
  for (let left = limit; left > 0 && !isDone() && !signal?.aborted; ) {
    const begun = performance.now();
    // A canvas sends a picture only after it was drawn again.
    Engine._dirty = true;
    await new Promise((resolve) => setTimeout(resolve, CHECK_MS));
    // A hidden page delivers no pictures, so the wait goes on until the user returns.
    if (!document.hidden) left -= performance.now() - begun;
  }
}

/** Waits until the stream delivers its first picture. A recording that starts earlier begins with black frames. */
export async function firstPicture(stream: MediaStream, signal?: AbortSignal | null): Promise<void> {
  const video = document.createElement("video");
  Object.assign(video, { muted: true, srcObject: new MediaStream(stream.getVideoTracks()) });
  let isThere = false;
  video.requestVideoFrameCallback(() => {
    isThere = true;
  });
  video.play().catch(() => {});
  await until(() => isThere, MAX_WAIT_MS, signal);
  video.srcObject = null;
}

/**
 * Call this before the recorder starts. Returns a function that waits at the end of the film until the recorder has
 * written the last pictures, because stopping the recorder drops all pending ones. The wait is as long as the
 * recorder needed to start.
 */
export function watchRecorder(recorder: MediaRecorder, signal?: AbortSignal | null): () => Promise<void> {
  const begun = performance.now();
  let delay: number | null = null;
  const write = () => {
    delay = performance.now() - begun;
  };
  recorder.addEventListener("start", write, { once: true });
  return async () => {
    // The film doesn't grow while the recorder catches up.
    if (recorder.state === "recording") recorder.pause();
    await until(() => delay !== null || recorder.state === "inactive", MAX_WAIT_MS, signal);
    await until(() => false, Math.min(delay ?? 0, MAX_WAIT_MS), signal);
  };
}
