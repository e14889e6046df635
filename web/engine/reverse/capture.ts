import { App } from "../../core/app";
import { EncodeLane } from "../encode";
import type { Picture } from "../encode-worker";
import { type Film, openFilm, sizeOf } from "../film";
import { Media } from "../media/api";
import { Renderer } from "../renderer/api";
import { type OnProgress, type ReverseFrameCache, VideoReverse, type VideoReverseApi } from "./api";
import { framesToCapture, isCurrent } from "./caches";

const TOUCH_MAX_W = 1280;
/** One picture is encoded while the next one is decoded and the one before is still on its way. */
const LANES = 2;

/** The first picture fixes the size of all others. */
function fixSize(cache: ReverseFrameCache, picture: Picture): void {
  const [w, h] = sizeOf(picture);
  const most = App.Touch?.on ? TOUCH_MAX_W : VideoReverse.maxW;
  const scale = Math.min(1, most / w);
  cache.w = Math.max(2, Math.round(w * scale));
  cache.h = Math.max(2, Math.round(h * scale));
}

function store(cache: ReverseFrameCache, frame: number, data: Blob | null): void {
  if (!data) return;
  cache.blobs.set(frame, data);
  cache.bytes += data.size;
}

/** Captures frame by frame; what was captured before a failure stays. */
async function capture(
  cache: ReverseFrameCache,
  frames: readonly number[],
  film: Film,
  onProgress?: OnProgress,
): Promise<boolean> {
  const lanes = Array.from({ length: LANES }, () => new EncodeLane());
  let done = 0;
  try {
    for (const [i, frame] of frames.entries()) {
      const picture = await film.at((frame + 0.5) / cache.fps);
      if (!picture) return false;
      if (!isCurrent(cache)) {
        picture.close();
        return false;
      }
      if (!cache.w) fixSize(cache, picture);
      const lane = lanes[i % LANES]!;
      await lane.free;
      lane.encode({ picture, w: cache.w, h: cache.h }, (data) => {
        store(cache, frame, data);
        onProgress?.(++done / frames.length);
      });
    }
    return true;
  } finally {
    await Promise.all(lanes.map((lane) => lane.free));
    for (const lane of lanes) lane.close();
  }
}

async function run(
  cache: ReverseFrameCache,
  frames: readonly number[],
  file: Blob,
  onProgress?: OnProgress,
): Promise<boolean> {
  // An address of its own: saving the project releases that of the medium.
  const url = URL.createObjectURL(file);
  let ok = false;
  try {
    const film = await openFilm(url);
    ok = await capture(cache, frames, film, onProgress).finally(() => film.close());
  } catch (error) {
    console.warn("[Phát ngược]", error);
  }
  URL.revokeObjectURL(url);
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
