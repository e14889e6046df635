import { App } from "../../core/app";

/** How upright pictures are made from those in the file: a clockwise turn in degrees, then mirrored or not. */
export interface Turn {
  rotation: 0 | 90 | 180 | 270;
  flip: boolean;
}

/** Decodes the pictures of one file from front to back, for one caller at a time. */
export interface FrameSource {
  readonly info: { codec: string; hw: boolean; turn: Turn };
  /** The last time that was asked for, in microseconds; absent before the first one. */
  readonly _lastUs?: number;
  /** How often decoding began anew at a key frame. */
  readonly _resets: number;
  /** A part of the film cannot be decoded. Before its next readable picture, the last one stays. */
  readonly damaged: boolean;
  /**
   * The frame shown at a file time, past the end the last one. It belongs to the source and lasts until a later
   * call moves past it. After a failure the source is of no more use.
   */
  frameAt(fileTime: number): Promise<VideoFrame | null>;
  close(): void;
}

export type Drawable = VideoFrame | HTMLCanvasElement;

/** A film's upright picture, which lasts until its film is asked for the next one. */
export interface FilmPicture {
  readonly whole: Drawable;
  /** As small as it may be to be drawn there around the origin: browsers shrink a large one anew each time. */
  drawnOn(ctx: CanvasRenderingContext2D, width: number, height: number): Drawable;
}

/** Exactly one of: the sound, "the file has none", or why its track cannot be decoded. */
export interface DecodedSound {
  buffer?: AudioBuffer;
  noTrack?: true;
  hasTrack?: true;
  error?: string;
}

export interface VideoDecodeSourceApi {
  /** No source is opened while this is on. */
  disabled: boolean;
  supported(): boolean;
  /** Null for what only a media element can play. Never fails. */
  open(url: string | null | undefined): Promise<FrameSource | null>;
  /** The first sound track of a file; null when the file or the browser cannot be handled. Never fails. */
  decodeAudio(
    url: string | null | undefined,
    context: BaseAudioContext,
    options?: { maxSec?: number },
  ): Promise<DecodedSound | null>;
}

declare module "../../core/app" {
  interface Namespaces {
    VideoDecodeSource: VideoDecodeSourceApi;
  }
}

/** Decoding without media elements; implemented by the files of `engine/decode/`. */
export const VideoDecodeSource = {} as VideoDecodeSourceApi;
App.VideoDecodeSource = VideoDecodeSource;
