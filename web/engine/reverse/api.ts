import { App } from "../../core/app";
import type { Layer } from "../../core/records";

/** The frames of one medium at one frame rate. Frame i covers the file times from i / fps to (i + 1) / fps. */
export interface ReverseFrameCache {
  mediaId: string;
  fps: number;
  /** Each frame as JPEG data. */
  blobs: Map<number, Blob>;
  /** Decoded frames, least recently used first. */
  bmp: Map<number, ImageBitmap>;
  /** Frames being decoded. */
  pending: Set<number>;
  /** The capture run in progress. */
  busy: Promise<boolean> | null;
  /** Total size of the JPEG data. */
  bytes: number;
  /** Pixel size of the captured frames; 0 before the first one. */
  w: number;
  h: number;
}

export type OnProgress = (fraction: number) => void;

/**
 * Clips that play backwards. Media elements seek backwards slowly and unevenly, so the frames that a clip uses
 * are captured once and kept.
 */
export interface VideoReverseApi {
  caches: Map<string, ReverseFrameCache>;
  /** The largest width of a captured frame. */
  maxW: number;
  /** The medium's cache for the open composition, made when there is none. */
  cacheFor(mediaId: string): ReverseFrameCache;
  /** Captures what the clip needs and the cache lacks; false when that failed. */
  build(layer: Layer, onProgress?: OnProgress): Promise<boolean>;
  /** Every frame of the clip is there. */
  ready(layer: Layer): boolean;
  /** The frame at a file time or a near one, at once; null while there is none. */
  frame(layer: Layer, fileTime: number): ImageBitmap | null;
  /** Exactly the frame at a file time, for exports. `frame` then answers it as well. */
  frameExact(layer: Layer, fileTime: number): Promise<ImageBitmap | null>;
  /** Captures for every reversed clip of the project; completes with their number. */
  prepareAll(onProgress?: OnProgress): Promise<number>;
  /** Forgets all frames. */
  clear(): void;
  /** An estimate of the bytes held. */
  memory(): number;
}

declare module "../../core/app" {
  interface Namespaces {
    VideoReverse: VideoReverseApi;
  }
}

/** Reverse playback; implemented by the files of `engine/reverse/`. */
export const VideoReverse = {} as VideoReverseApi;
App.VideoReverse = VideoReverse;
