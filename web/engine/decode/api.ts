import { App } from "../../core/app";

/**
 * How the pictures in a file are turned upright: a clockwise rotation in degrees, then mirroring if `flip` is set.
 */
export interface Turn {
  rotation: 0 | 90 | 180 | 270;
  flip: boolean;
}

/** Decodes the pictures of one file from front to back. Only one caller may use a source at a time. */
export interface FrameSource {
  readonly info: { codec: string; hw: boolean; turn: Turn };
  /** The time requested last, in microseconds; undefined before the first request. */
  readonly _lastUs?: number;
  /** How often decoding has restarted at a keyframe. */
  readonly _resets: number;
  /** Whether a part of the film can't be decoded. During this part, the last picture before the damage stays. */
  readonly damaged: boolean;
  /**
   * Returns the frame that the film shows `fileTime` seconds after the start of the file. After the film's end, this
   * is the last frame. Callers must not close the frame: a later call closes it. After an error, this object can't be
   * used any more.
   */
  frameAt(fileTime: number): Promise<VideoFrame | null>;
  close(): void;
}

export type Drawable = VideoFrame | HTMLCanvasElement;

/**
 * A picture of a video, turned the right way up, because phones often store videos sideways. The picture can be used
 * until the next picture of the video is requested.
 */
export interface FilmPicture {
  readonly whole: Drawable;
  /**
   * Returns the smallest version of the picture that looks right when drawn on `ctx` around the origin, at `width` ×
   * `height`. Browsers scale a large picture down anew with each drawing.
   */
  drawnOn(ctx: CanvasRenderingContext2D, width: number, height: number): Drawable;
}

/**
 * Contains one of three results: the sound in `buffer`, `noTrack` if the file has none, or `hasTrack` with the
 * `error` that prevents decoding.
 */
export interface DecodedSound {
  buffer?: AudioBuffer;
  noTrack?: true;
  hasTrack?: true;
  error?: string;
}

export interface VideoDecodeSourceApi {
  /** While this is true, no source is opened, and media elements are used instead. */
  disabled: boolean;
  supported(): boolean;
  /** Opens a file for decoding. Resolves to null if only a media element can play it. Never rejects. */
  open(url: string | null | undefined): Promise<FrameSource | null>;
  /**
   * Decodes the sound track that media elements play. Resolves to null if the file or the browser isn't supported.
   * Never rejects.
   */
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

/**
 * Decodes the pictures and sounds of media files without `<video>` and `<audio>` elements. The files of
 * `engine/decode/` add the functions to this object.
 */
export const VideoDecodeSource = {} as VideoDecodeSourceApi;
App.VideoDecodeSource = VideoDecodeSource;
