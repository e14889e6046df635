import { App } from "../../core/app";

/** One sample of a track, in decoding order. */
export interface TrackSample {
  /** Position and length in the file. */
  off: number;
  size: number;
  /** Decoding can begin here. */
  key: boolean;
  /** Decoding time, length and presentation time in units of the track. */
  dts: number;
  dur: number;
  cts: number;
  /** Presentation time in the file and length in microseconds. */
  pts: number;
  us: number;
}

export interface TrackTable {
  codec: string;
  /** The decoder's own configuration record. */
  description: Uint8Array<ArrayBuffer>;
  samples: TrackSample[];
  timescale: number;
  /** Rows of a picture; 0 for sound. */
  height: number;
  /** Sound only. */
  channels: number;
  rate: number;
}

/** Why a track cannot be decoded here; `none` when the file has no such track. */
export interface TrackError {
  err: string;
  none?: true;
}

/** Decodes the pictures of one file from front to back, for one caller at a time. */
export interface FrameSource {
  readonly info: { codec: string; hw: boolean; samples: number };
  /** The last time that was asked for, in microseconds; absent before the first one. */
  readonly _lastUs?: number;
  /** How often decoding began anew at a key frame. */
  readonly _resets: number;
  /**
   * The frame shown at a file time, past the end the last one. It belongs to the source and lasts until a later
   * call moves past it. After a failure the source is of no more use.
   */
  frameAt(fileTime: number): Promise<VideoFrame | null>;
  close(): void;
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
  /** The first track of a kind, from the body of a movie box. */
  parse(movie: Uint8Array<ArrayBuffer>, kind?: "vide" | "soun"): TrackTable | TrackError;
  /** Null for what only a media element can play. Never fails. */
  open(url: string | null | undefined): Promise<FrameSource | null>;
  /** The sound track of an MP4 or MOV; null when the file or the browser cannot be handled. Never fails. */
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
