import { App } from "../../core/app";
import { canvasBytes, MemoryCache, memoryHolders } from "../../core/memory";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { Project } from "../../model/project/api";
import { LAST_MOMENT } from "../exact-picture";
import { Media } from "../media/api";
import { type ReverseFrameCache, VideoReverse, type VideoReverseApi } from "./api";

const MAX_FPS = 30;
/** Captured at both ends beyond what a clip shows, so that small trims need nothing new. */
const MARGIN = 0.1;

/** The cache frame rate follows the open composition, which decides how many pictures can be seen. */
const cacheFps = (): number => Math.min(MAX_FPS, App.project.comp.fps || MAX_FPS);

const keyOf = (mediaId: string): string => `${mediaId}@${cacheFps()}`;

/** The last moment of the medium, or `otherwise` when its length is unknown. */
const lastMoment = (mediaId: string, otherwise: number): number =>
  (Media.get(mediaId)?.duration || otherwise) - LAST_MOMENT;

/** The frames that the clip shows, and `margin` seconds more at both ends, as far as the cache lacks them. */
function* lacking(cache: ReverseFrameCache, layer: Layer, margin: number): Generator<number> {
  const a = App.mediaTimeAt(layer, layer.start);
  const b = App.mediaTimeAt(layer, layer.start + layer.dur);
  const to = Math.max(a, b) + margin;
  const last = Math.ceil(Math.min(to, lastMoment(cache.mediaId, to)) * cache.fps);
  const first = Math.floor(Math.max(0, Math.min(a, b) - margin) * cache.fps);
  for (let i = first; i <= last; i++) if (!cache.blobs.has(i)) yield i;
}

/** What a capture has to add for this clip. */
export const framesToCapture = (cache: ReverseFrameCache, layer: Layer): number[] => [
  ...lacking(cache, layer, MARGIN),
];

/** The frame in which a file time lies. */
export function frameAt({ mediaId, fps }: ReverseFrameCache, fileTime: number): number {
  const last = Math.floor(lastMoment(mediaId, Number.MAX_SAFE_INTEGER / fps) * fps);
  return util.clamp(Math.floor(fileTime * fps + 0.000001), 0, Math.max(0, last));
}

/** The existing cache for the layer. */
export function cacheOf(layer: Layer): ReverseFrameCache | null {
  const { mediaId } = layer.data;
  return (mediaId && Media.get(mediaId) && VideoReverse.caches.get(keyOf(mediaId))) || null;
}

/** Still in use: its medium was not exchanged. Runs that began before go on for nothing and must stop. */
export const isCurrent = (cache: ReverseFrameCache): boolean =>
  [...VideoReverse.caches.values()].includes(cache);

function drop(key: string, cache: ReverseFrameCache): void {
  VideoReverse.caches.delete(key);
  for (const bitmap of cache.bmp.values()) decoded.forget(bitmap);
}

/** Where a decoded frame lies. */
interface Place {
  cache: ReverseFrameCache;
  frame: number;
}

/** The decoded frames of all media. */
export const decoded = new MemoryCache<ImageBitmap, Place>({
  id: "reversed-frames",
  kind: "media",
  bytes: (_, bitmap) => canvasBytes(bitmap),
  free({ cache, frame }, bitmap) {
    cache.bmp.delete(frame);
    bitmap.close();
  },
  until: (clear) => App.on("media:replaced", ({ id }) => id || clear()),
});

/** Capturing takes long: the frames of a clip that is still reversed are not given back. */
function forgetUnused(): void {
  const used = new Set(Project.allLayers().map(({ reverse, data }) => reverse && data.mediaId));
  for (const [key, cache] of VideoReverse.caches) if (!used.has(cache.mediaId)) drop(key, cache);
}

memoryHolders.add({
  id: "reversed-films",
  kind: "media",
  bytes: () => VideoReverse.memory() - decoded.bytes,
  free: (hard) => hard && forgetUnused(),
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
    return cache !== null && Boolean(lacking(cache, layer, 0).next().done);
  },

  clear() {
    for (const [key, cache] of VideoReverse.caches) drop(key, cache);
  },

  memory() {
    return [...VideoReverse.caches.values()].reduce((sum, { bytes }) => sum + bytes, decoded.bytes);
  },
} satisfies Partial<VideoReverseApi>;

// Another film stands behind the id now: of the same item after relinking, of all items in another project.
App.on("media:replaced", ({ id }) => {
  for (const [key, cache] of VideoReverse.caches) if (!id || cache.mediaId === id) drop(key, cache);
});

App.on("media:changed", () => {
  for (const [key, cache] of VideoReverse.caches) if (!Media.get(cache.mediaId)) drop(key, cache);
});
