import { App } from "../../core/app";
import type { Layer } from "../../core/records";

/**
 * Frames that were captured from one video for reverse playback, at one frame rate. Frame i is shown from i / fps to
 * (i + 1) / fps seconds after the start of the video file.
 */
export interface ReverseFrameCache {
  mediaId: string;
  fps: number;
  /** JPEG data of each frame, or WebP data if the film is transparent, by frame number. */
  blobs: Map<number, Blob>;
  /** Decoded frames, least recently used first. */
  bmp: Map<number, ImageBitmap>;
  /** Numbers of the frames that are being decoded. */
  pending: Set<number>;
  /**
   * Resolves when the program has finished capturing frames from the video file. Null while no frames are being
   * captured.
   */
  busy: Promise<boolean> | null;
  /** Total size of `blobs`. */
  bytes: number;
  /** Pixel size of the captured frames; 0 before the first one. */
  w: number;
  h: number;
}

export type OnProgress = (fraction: number) => void;

/**
 * Playback of reversed clips. Media elements seek backwards slowly and unevenly. So the frames that a reversed clip
 * uses are captured once and kept.
 */
export interface VideoReverseApi {
  caches: Map<string, ReverseFrameCache>;
  /** Maximum width of captured frames, in pixels. */
  maxW: number;
  /** Returns the medium's cache for the frame rate of the open composition. Creates the cache if there is none. */
  cacheFor(mediaId: string): ReverseFrameCache;
  /**
   * Captures the frames that the reversed clip shows, except those that are captured already. Resolves to false if
   * that fails.
   */
  build(layer: Layer, onProgress?: OnProgress): Promise<boolean>;
  /** Whether all frames that the reversed clip shows have been read from the video file and stored. */
  ready(layer: Layer): boolean;
  /**
   * Returns the frame that the film shows `fileTime` seconds after the start of the file. If this frame isn't decoded
   * yet, returns a neighbouring one, or null if there is none.
   */
  frame(layer: Layer, fileTime: number): ImageBitmap | null;
  /**
   * Decodes exactly the frame that the film shows `fileTime` seconds after the start of the file. Exports call this
   * before they draw the clip, because `frame` only returns frames that are already decoded.
   */
  frameExact(layer: Layer, fileTime: number): Promise<ImageBitmap | null>;
  /** Captures the frames of all reversed clips in the project. Resolves to the number of these clips. */
  prepareAll(onProgress?: OnProgress): Promise<number>;
  /** Deletes all frames that were captured for reverse playback. The media files stay unchanged. */
  clear(): void;
  /** Returns the estimated memory, in bytes, of all frames captured for reverse playback. */
  memory(): number;
}

declare module "../../core/app" {
  interface Namespaces {
    VideoReverse: VideoReverseApi;
  }
}

/** Reverse playback. The files of `engine/reverse/` add the functions. */
export const VideoReverse = {} as VideoReverseApi;
App.VideoReverse = VideoReverse;
