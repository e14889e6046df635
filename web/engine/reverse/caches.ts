import { App } from "../../core/app";
import { canvasBytes, MemoryCache, memoryHolders } from "../../core/memory";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { Project } from "../../model/project/api";
import { LAST_PICTURE_MARGIN_SECONDS } from "../exact-picture";
import { Media } from "../media/api";
import { type ReverseFrameCache, VideoReverse, type VideoReverseApi } from "./api";

const MAX_FPS = 30;
/** Seconds that are captured before and after the used part of a clip, so that small trims need no new frames. */
const MARGIN_SECONDS = 0.1;

/**
 * Returns the frame rate at which frames are captured for reverse playback. This is the frame rate of the open
 * composition, up to a limit beyond which no difference would be visible.
 */
const cacheFps = (): number => Math.min(MAX_FPS, App.project.comp.fps || MAX_FPS);

const keyOf = (mediaId: string): string => `${mediaId}@${cacheFps()}`;

/**
 * Returns the latest time at which a video still shows a picture, in seconds from the start of its file. `otherwise`
 * is used if the video's duration is unknown.
 */
const lastMoment = (mediaId: string, otherwise: number): number =>
  (Media.get(mediaId)?.duration || otherwise) - LAST_PICTURE_MARGIN_SECONDS;

/**
 * Yields the numbers of the frames that still have to be captured for a reversed clip. Includes the frames up to
 * `margin` seconds before and after the part of the file that the clip shows.
 */
function* missingFrames(cache: ReverseFrameCache, layer: Layer, margin: number): Generator<number> {
  const fileStart = App.mediaTimeAt(layer, layer.start);
  const fileEnd = App.mediaTimeAt(layer, layer.start + layer.dur);
  const to = Math.max(fileStart, fileEnd) + margin;
  const last = Math.ceil(Math.min(to, lastMoment(cache.mediaId, to)) * cache.fps);
  const first = Math.floor(Math.max(0, Math.min(fileStart, fileEnd) - margin) * cache.fps);
  for (let i = first; i <= last; i++) if (!cache.blobs.has(i)) yield i;
}

/**
 * Returns the numbers of the frames that still have to be read from the video file and stored, so that this clip can
 * play in reverse.
 */
export const framesToCapture = (cache: ReverseFrameCache, layer: Layer): number[] => [
  ...missingFrames(cache, layer, MARGIN_SECONDS),
];

/** Returns the number of the captured frame that is shown `fileTime` seconds after the start of the media file. */
export function frameAt({ mediaId, fps }: ReverseFrameCache, fileTime: number): number {
  const last = Math.floor(lastMoment(mediaId, Number.MAX_SAFE_INTEGER / fps) * fps);
  return util.clamp(Math.floor(fileTime * fps + 0.000001), 0, Math.max(0, last));
}

/** Returns the frames that were captured to play the layer's video in reverse; null if there are none yet. */
export function cacheOf(layer: Layer): ReverseFrameCache | null {
  const { mediaId } = layer.data;
  return (mediaId && Media.get(mediaId) && VideoReverse.caches.get(keyOf(mediaId))) || null;
}

/**
 * Whether the frames in `cache` still belong to the medium's file. When the medium gets another file, its cache is
 * removed. Code that is still adding frames to the removed cache must stop.
 */
export const isCurrent = (cache: ReverseFrameCache): boolean =>
  [...VideoReverse.caches.values()].includes(cache);

function removeCache(key: string, cache: ReverseFrameCache): void {
  VideoReverse.caches.delete(key);
  for (const bitmap of cache.bmp.values()) decodedFrames.forget(bitmap);
}

/** Tells which cache contains a decoded frame, and under which frame number. */
interface FramePosition {
  cache: ReverseFrameCache;
  frame: number;
}

/** Limits the memory of the decoded frames of all media. */
export const decodedFrames = new MemoryCache<ImageBitmap, FramePosition>({
  id: "reversed-frames",
  kind: "media",
  bytes: (_, bitmap) => canvasBytes(bitmap),
  free({ cache, frame }, bitmap) {
    cache.bmp.delete(frame);
    bitmap.close();
  },
  until: (clear) => App.on("media:replaced", ({ id }) => id || clear()),
});

/**
 * Deletes the frames of media that no reversed clip uses. All others are kept, because capturing them again would
 * take long.
 */
function deleteUnused(): void {
  const used = new Set(Project.allLayers().map(({ reverse, data }) => reverse && data.mediaId));
  for (const [key, cache] of VideoReverse.caches) if (!used.has(cache.mediaId)) removeCache(key, cache);
}

memoryHolders.add({
  id: "reversed-films",
  kind: "media",
  bytes: () => VideoReverse.memory() - decodedFrames.bytes,
  free: (hard) => hard && deleteUnused(),
});

export const caches = {
  cacheFor(mediaId) {
    const known = VideoReverse.caches.get(keyOf(mediaId));
    if (known) return known;
    const cache: ReverseFrameCache = {
      mediaId,
      fps: cacheFps(),
      blobs: new Map(),
      bmp: new Map(),
      pending: new Set(),
      busy: null,
      bytes: 0,
      w: 0,
      h: 0,
    };
    VideoReverse.caches.set(keyOf(mediaId), cache);
    return cache;
  },

  ready(layer) {
    const cache = cacheOf(layer);
    return cache !== null && Boolean(missingFrames(cache, layer, 0).next().done);
  },

  clear() {
    for (const [key, cache] of VideoReverse.caches) removeCache(key, cache);
  },

  memory() {
    return [...VideoReverse.caches.values()].reduce((sum, { bytes }) => sum + bytes, decodedFrames.bytes);
  },
} satisfies Partial<VideoReverseApi>;

// The medium has another file now, so its captured frames are outdated. Without an id in the event, this applies to
// all media.
App.on("media:replaced", ({ id }) => {
  for (const [key, cache] of VideoReverse.caches) if (!id || cache.mediaId === id) removeCache(key, cache);
});

// The frames that were being captured are blank now.
App.on("graphics:lost", () => {
  for (const [key, cache] of VideoReverse.caches) if (cache.busy) removeCache(key, cache);
});

App.on("media:changed", () => {
  for (const [key, cache] of VideoReverse.caches) if (!Media.get(cache.mediaId)) removeCache(key, cache);
});
