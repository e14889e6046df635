/**
 * On a busy computer, a picture needs several seconds to get from the canvas into the recorded film. The functions of
 * this file wait for it.
 */
import { Engine } from "../../engine/playback/api";

const CHECK_MS = 40;
/**
 * Longest time in milliseconds to wait for a picture to reach the recorded film. After this time the recording
 * continues anyway. Only the planned pauses between the checks are counted. On a busy computer, the real pauses are
 * longer, so the picture gets more time.
 */
const MAX_WAIT_MS = 10_000;

async function waitUntil(isDone: () => boolean, limit: number, signal?: AbortSignal | null): Promise<void> {
  for (let left = limit; left > 0 && !isDone() && !signal?.aborted; ) {
    // The stream of a canvas delivers a new picture only after the canvas was drawn again.
    Engine._dirty = true;
    await new Promise((resolve) => setTimeout(resolve, CHECK_MS));
    // Time during which the page is hidden doesn't count, because hidden pages deliver no pictures.
    if (!document.hidden) left -= CHECK_MS;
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
  await waitUntil(() => isThere, MAX_WAIT_MS, signal);
  video.srcObject = null;
}

/**
 * Call this before the recorder starts. Returns a function that waits at the end of the film until the recorder has
 * written the last pictures, because stopping the recorder drops all pending ones. The wait is as long as the
 * recorder needed to start.
 */
export function watchRecorder(recorder: MediaRecorder, signal?: AbortSignal | null): () => Promise<void> {
  const begun = performance.now();
  let startupMs: number | null = null;
  const noteStartup = () => {
    startupMs = performance.now() - begun;
  };
  recorder.addEventListener("start", noteStartup, { once: true });
  return async () => {
    // The recorder needs about as long to write the last pictures as it needed to start (`startupMs`). Pause the
    // recorder while waiting for them, so that the film doesn't become longer.
    if (recorder.state === "recording") recorder.pause();
    await waitUntil(() => startupMs !== null || recorder.state === "inactive", MAX_WAIT_MS, signal);
    await waitUntil(() => false, Math.min(startupMs ?? 0, MAX_WAIT_MS), signal);
  };
}
