import { App } from "../../core/app";
import { FrameStep } from "../frame-step/api";
import { Renderer } from "../renderer/api";
import type { ReverseFrameCache, VideoReverseApi } from "./api";
import { cacheOf, frameAt, isCurrent } from "./caches";

/** Decoded pictures are large: no more than this many are held for each medium. */
const MOST = 40;
/** What is decoded ahead of need. While playing, the clip walks its file backwards. */
const PLAYING = Array.from({ length: 9 }, (_, i) => -i);
const SCRUBBING = [0, -1, 1, -2, 2];
const MOST_PENDING = 8;
/** Which pictures may stand in for one that is not decoded yet, the nearest first. */
const NEAR = [1, -1, 2, -2, 3, -3, 4, -4];

/** How long a picture took to decode lately, in seconds. */
let decodeTime = 0;

/** Makes the bitmap the most recently used one, and closes the oldest beyond the limit. */
function keep(cache: ReverseFrameCache, frame: number, bitmap: ImageBitmap): ImageBitmap {
  const before = cache.bmp.get(frame);
  if (before !== bitmap) before?.close();
  cache.bmp.delete(frame);
  cache.bmp.set(frame, bitmap);
  for (const [old, oldest] of cache.bmp) {
    if (cache.bmp.size <= MOST) break;
    oldest.close();
    cache.bmp.delete(old);
  }
  return bitmap;
}

/** Null when there is nothing to decode, or when the medium was exchanged meanwhile. */
async function decode(cache: ReverseFrameCache, frame: number): Promise<ImageBitmap | null> {
  const blob = cache.blobs.get(frame);
  if (!blob) return null;
  const bitmap = await createImageBitmap(blob).catch(() => null);
  if (!bitmap || isCurrent(cache)) return bitmap && keep(cache, frame, bitmap);
  bitmap.close();
  return null;
}

async function decodeSoon(cache: ReverseFrameCache, frame: number): Promise<void> {
  if (cache.bmp.has(frame) || cache.pending.has(frame)) return;
  cache.pending.add(frame);
  const start = performance.now();
  const bitmap = await decode(cache, frame);
  cache.pending.delete(frame);
  decodeTime += ((performance.now() - start) / 1000 - decodeTime) / 4;
  if (bitmap) Renderer.request();
}

export const pictures = {
  frame(layer, fileTime) {
    const cache = cacheOf(layer);
    if (!cache) return null;
    const wanted = frameAt(cache, fileTime);
    const exact = cache.bmp.get(wanted);
    // An export asked for its frame before. Where it could not have it, it brought the element to the place.
    if (Renderer.purpose === "film") return exact ?? null;
    const { playing } = App.state;
    // What cannot be there in time is left out: a slow computer shows fewer pictures instead of late ones.
    const next = playing ? wanted - Math.floor(decodeTime * cache.fps * App.clipSpeed(layer)) : wanted;
    for (const step of playing ? PLAYING : SCRUBBING) {
      if (cache.pending.size <= MOST_PENDING) decodeSoon(cache, next + step);
    }
    if (exact) return keep(cache, wanted, exact);
    const near = NEAR.find((step) => cache.bmp.has(wanted + step));
    return near === undefined ? null : cache.bmp.get(wanted + near)!;
  },

  async frameExact(layer, fileTime) {
    const cache = cacheOf(layer);
    if (!cache) return null;
    const wanted = frameAt(cache, fileTime);
    const known = cache.bmp.get(wanted);
    if (known) return keep(cache, wanted, known);
    const work = decode(cache, wanted);
    return FrameStep.guard(work, FrameStep.TIMEOUT.frameAt).catch(() => null);
  },
} satisfies Partial<VideoReverseApi>;
