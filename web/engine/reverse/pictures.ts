import { App } from "../../core/app";
import { canvasBytes, makeRoom } from "../../core/memory";
import { noteStep } from "../../core/movement";
import { FrameStep } from "../frame-step/api";
import { Renderer } from "../renderer/api";
import type { ReverseFrameCache, VideoReverseApi } from "./api";
import { cacheOf, decodedFrames, frameAt, isCurrent } from "./caches";

/** Number of decoded frames that are kept for each medium, since decoded frames are large. */
const MAX_DECODED_FRAMES = 40;
/** Offsets of the frames to decode ahead. During playback the frame numbers of a reversed clip decrease. */
const PLAYING_OFFSETS = Array.from({ length: 9 }, (_, i) => -i);
const SCRUBBING_OFFSETS = [0, -1, 1, -2, 2];
const MAX_PENDING_FRAMES = 8;
/** Offsets of the frames that may replace one that isn't decoded yet, the nearest first. */
const SUBSTITUTE_OFFSETS = [1, -1, 2, -2, 3, -3, 4, -4];

/** Average time in seconds that the last frames took to decode. */
let decodeTime = 0;

/** Marks a decoded frame as the most recently used one, and closes the oldest ones beyond the limit. */
function keepDecoded(cache: ReverseFrameCache, frame: number, bitmap: ImageBitmap): ImageBitmap {
  const before = cache.bmp.get(frame);
  if (before && before !== bitmap) decodedFrames.forget(before);
  cache.bmp.delete(frame);
  cache.bmp.set(frame, bitmap);
  if (!decodedFrames.markVisible(bitmap)) decodedFrames.keep(bitmap, { cache, frame }, "nothing");
  for (const oldest of [...cache.bmp.values()].slice(0, -MAX_DECODED_FRAMES)) decodedFrames.forget(oldest);
  return bitmap;
}

/**
 * Decodes a captured frame. Resolves to null if the frame wasn't captured, or if the medium got another file
 * meanwhile.
 */
async function decode(cache: ReverseFrameCache, frame: number): Promise<ImageBitmap | null> {
  const blob = cache.blobs.get(frame);
  if (!blob) return null;
  const bitmap = await createImageBitmap(blob).catch(() => null);
  noteStep();
  if (!bitmap || isCurrent(cache)) return bitmap && keepDecoded(cache, frame, bitmap);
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

/** Decodes the frames around the next one, as far as there is memory for them. */
function decodeAround(cache: ReverseFrameCache, next: number, steps: readonly number[]): void {
  const bytes = canvasBytes({ width: cache.w, height: cache.h });
  for (const step of steps) {
    const known = cache.bmp.get(next + step);
    // Frames that will be shown soon are marked as visible, so that the memory cache keeps them. Otherwise, several
    // reversed clips would push each other's frames out of the cache.
    if (known) decodedFrames.markVisible(known);
    else if (cache.pending.has(next + step) || cache.pending.size > MAX_PENDING_FRAMES) continue;
    else if (!step || makeRoom(bytes)) decodeSoon(cache, next + step);
  }
}

export const pictures = {
  frame(layer, fileTime) {
    const cache = cacheOf(layer);
    if (!cache) return null;
    const wantedFrame = frameAt(cache, fileTime);
    const wantedPicture = cache.bmp.get(wantedFrame);
    // An export decodes the frame beforehand, by calling `frameExact`. If that has failed, return null, so that the
    // layer shows the picture of its media element.
    if (Renderer.purpose === "film")
      return wantedPicture ? keepDecoded(cache, wantedFrame, wantedPicture) : null;
    const { playing } = App.state;
    // The clip plays backwards, so its next frames have lower numbers. If decoding a frame takes long, skip the
    // frames whose time will have passed by then. A slow computer then shows fewer frames, but none too late.
    const next = playing
      ? wantedFrame - Math.floor(decodeTime * cache.fps * App.clipSpeed(layer))
      : wantedFrame;
    decodeAround(cache, next, playing ? PLAYING_OFFSETS : SCRUBBING_OFFSETS);
    if (wantedPicture) return keepDecoded(cache, wantedFrame, wantedPicture);
    const neighbour = SUBSTITUTE_OFFSETS.map((step) => cache.bmp.get(wantedFrame + step)).find(Boolean);
    if (neighbour) decodedFrames.markVisible(neighbour);
    return neighbour ?? null;
  },

  async frameExact(layer, fileTime) {
    const cache = cacheOf(layer);
    if (!cache) return null;
    const wanted = frameAt(cache, fileTime);
    const known = cache.bmp.get(wanted);
    if (known) return keepDecoded(cache, wanted, known);
    const work = decode(cache, wanted);
    return FrameStep.guard(work, FrameStep.TIMEOUT.frameAt).catch(() => null);
  },
} satisfies Partial<VideoReverseApi>;
