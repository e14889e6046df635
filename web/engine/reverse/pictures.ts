import { App } from "../../core/app";
import { canvasBytes, makeRoom } from "../../core/memory";
import { FrameStep } from "../frame-step/api";
import { Renderer } from "../renderer/api";
import type { ReverseFrameCache, VideoReverseApi } from "./api";
import { cacheOf, decoded, frameAt, isCurrent } from "./caches";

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
  if (before && before !== bitmap) decoded.forget(before);
  cache.bmp.delete(frame);
  cache.bmp.set(frame, bitmap);
  if (!decoded.nowShown(bitmap)) decoded.keep(bitmap, { cache, frame }, "nothing");
  for (const oldest of [...cache.bmp.values()].slice(0, -MOST)) decoded.forget(oldest);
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
  cache.pending.add(frame);
  const start = performance.now();
  const bitmap = await decode(cache, frame);
  cache.pending.delete(frame);
  decodeTime += ((performance.now() - start) / 1000 - decodeTime) / 4;
  if (bitmap) Renderer.request();
}

/** Sees to it that the frames around the one to be shown are there, as far as there is memory for them. */
function decodeAround(cache: ReverseFrameCache, next: number, steps: readonly number[]): void {
  const bytes = canvasBytes({ width: cache.w, height: cache.h });
  for (const step of steps) {
    const known = cache.bmp.get(next + step);
    // Frames that are waiting for their turn must not make room for those of other clips, which would do the same.
    if (known) decoded.nowShown(known);
    else if (cache.pending.has(next + step) || cache.pending.size > MOST_PENDING) continue;
    else if (!step || makeRoom(bytes)) decodeSoon(cache, next + step);
  }
}

export const pictures = {
  frame(layer, fileTime) {
    const cache = cacheOf(layer);
    if (!cache) return null;
    const wanted = frameAt(cache, fileTime);
    const exact = cache.bmp.get(wanted);
    // An export asked for its frame before. Where it could not have it, it brought the element to the place.
    if (Renderer.purpose === "film") return exact ? keep(cache, wanted, exact) : null;
    const { playing } = App.state;
    // What cannot be there in time is left out: a slow computer shows fewer pictures instead of late ones.
    const next = playing ? wanted - Math.floor(decodeTime * cache.fps * App.clipSpeed(layer)) : wanted;
    decodeAround(cache, next, playing ? PLAYING : SCRUBBING);
    if (exact) return keep(cache, wanted, exact);
    const near = NEAR.map((step) => cache.bmp.get(wanted + step)).find(Boolean);
    if (near) decoded.nowShown(near);
    return near ?? null;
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
