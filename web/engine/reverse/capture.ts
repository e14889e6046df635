import { App } from "../../core/app";
import { Media } from "../media-api";
import { type OnProgress, type ReverseFrameCache, VideoReverse, type VideoReverseApi } from "../reverse-api";
import { framesToCapture, isCurrent } from "./caches";
import { type Film, openFilm, type Picture } from "./film";

const TOUCH_MAX_W = 1280;
const QUALITY = 0.9;

/** The first picture fixes the size of all others. */
function fixSize(cache: ReverseFrameCache, { w, h }: Picture): void {
  const most = App.Touch?.on ? TOUCH_MAX_W : VideoReverse.maxW;
  const scale = Math.min(1, most / (w || most));
  cache.w = Math.max(2, Math.round((w || 640) * scale));
  cache.h = Math.max(2, Math.round((h || 360) * scale));
}

async function store(cache: ReverseFrameCache, frame: number, picture: Picture): Promise<void> {
  if (!cache.w) fixSize(cache, picture);
  const canvas = new OffscreenCanvas(cache.w, cache.h);
  canvas.getContext("2d")!.drawImage(picture.source, 0, 0, cache.w, cache.h);
  const blob = await canvas.convertToBlob({ type: "image/jpeg", quality: QUALITY }).catch(() => null);
  if (!blob) return;
  cache.blobs.set(frame, blob);
  cache.bytes += blob.size;
}

/** Captures frame by frame; what was captured before a failure stays. */
async function capture(
  cache: ReverseFrameCache,
  frames: readonly number[],
  film: Film,
  onProgress?: OnProgress,
): Promise<boolean> {
  for (const [done, frame] of frames.entries()) {
    const picture = await film.at((frame + 0.5) / cache.fps);
    if (!picture || !isCurrent(cache)) return false;
    await store(cache, frame, picture);
    onProgress?.((done + 1) / frames.length);
  }
  return true;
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
  App.Renderer.request();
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
