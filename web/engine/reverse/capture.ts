/*
 * Reads the frames that a reversed clip still lacks from the video file and stores them, encoded,
 * in the medium's cache. `build` lists the missing frames and starts `run`, which opens the file
 * and lets `capture` hand the pictures to the encoders in turn. While `cache.busy` is set, further
 * calls of `build` wait for it and then determine anew what is missing.
 */
import { App } from "../../core/app";
import { isTransparentFilm } from "../decode/input";
import { PictureEncoder } from "../encode";
import type { EncodeOrder, Picture } from "../encode-worker";
import { type Film, openFilm, pictureSize } from "../film";
import { Media } from "../media/api";
import { Renderer } from "../renderer/api";
import { type OnProgress, type ReverseFrameCache, VideoReverse, type VideoReverseApi } from "./api";
import { framesToCapture, isCurrent } from "./caches";

const TOUCH_MAX_W = 1280;
/** Number of encoders that work at the same time, so that decoding rarely waits for one. */
const ENCODER_COUNT = 2;

/** Sets the size of all captured frames, based on the first picture. */
function fixSize(cache: ReverseFrameCache, picture: Picture): void {
  const [w, h] = pictureSize(picture);
  const maxWidth = App.Touch?.on ? TOUCH_MAX_W : VideoReverse.maxW;
  // Pictures are only ever shrunk: with a limit of 1920, a width of 3840 gives 0.5, a width of
  // 1280 gives 1.
  const scale = Math.min(1, maxWidth / w);
  cache.w = Math.max(2, Math.round(w * scale));
  cache.h = Math.max(2, Math.round(h * scale));
}

function store(cache: ReverseFrameCache, frame: number, data: Blob | null): void {
  // A frame without data stays missing, so a later `build` requests it again.
  if (!data) return;
  cache.blobs.set(frame, data);
  cache.bytes += data.size;
}

/** Captures the frames one after another. If one fails, the earlier ones are kept. */
async function capture(
  cache: ReverseFrameCache,
  frames: readonly number[],
  film: Film,
  type: EncodeOrder["type"],
  onProgress?: OnProgress,
): Promise<boolean> {
  const encoders = Array.from({ length: ENCODER_COUNT }, () => new PictureEncoder());
  let done = 0;
  try {
    for (const [i, frame] of frames.entries()) {
      // Asks for the middle of the frame, so that rounding can't select a neighbour: at 30 fps,
      // frame 3 is read at 3.5 / 30 ≈ 0.117 s.
      const picture = await film.at((frame + 0.5) / cache.fps);
      if (!picture) return false;
      // The cache may have been removed during the wait. No encoder has the picture yet, so it is
      // closed here.
      if (!isCurrent(cache)) {
        picture.close();
        return false;
      }
      if (!cache.w) fixSize(cache, picture);
      const encoder = encoders[i % ENCODER_COUNT]!;
      await encoder.lastDone;
      encoder.encode({ picture, w: cache.w, h: cache.h, type }, (data) => {
        store(cache, frame, data);
        onProgress?.(++done / frames.length);
      });
    }
    return true;
  } finally {
    // Waits on early exits too, so that pictures already handed over are stored before the
    // encoders close.
    await Promise.all(encoders.map((encoder) => encoder.lastDone));
    for (const encoder of encoders) encoder.close();
  }
}

async function run(
  cache: ReverseFrameCache,
  frames: readonly number[],
  file: Blob,
  onProgress?: OnProgress,
): Promise<boolean> {
  // The capture needs a URL of its own, because saving the project revokes the medium's URL.
  const url = URL.createObjectURL(file);
  let ok = false;
  try {
    const type = (await isTransparentFilm(file)) ? "image/webp" : undefined;
    const film = await openFilm(url);
    ok = await capture(cache, frames, film, type, onProgress).finally(() => film.close());
  } catch (error) {
    console.warn("[Phát ngược]", error);
  }
  URL.revokeObjectURL(url);
  // Must happen before this promise resolves: a waiting `build` calls itself again and would
  // otherwise find the cache still busy.
  cache.busy = null;
  Renderer.request();
  App.emit("video:reverse", { mediaId: cache.mediaId, ready: ok });
  return ok;
}

export const captures = {
  async build(layer, onProgress) {
    const item = Media.get(layer.data.mediaId);
    if (!item?.file) return false;
    const cache = VideoReverse.cacheFor(item.id);
    const frames = framesToCapture(cache, layer);
    if (!frames.length) return true;
    if (cache.busy) {
      await cache.busy;
      return VideoReverse.build(layer, onProgress);
    }
    cache.busy = run(cache, frames, item.file, onProgress);
    return cache.busy;
  },
} satisfies Partial<VideoReverseApi>;
