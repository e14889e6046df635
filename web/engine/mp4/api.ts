import { App } from "../../core/app";

export interface Mp4TrackInfo {
  /**
   * "audio" or "video". For other tracks, the four letters with which the file describes the kind of track, such as
   * "text".
   */
  kind: string;
  codec?: string;
  channels?: number;
  /** Samples per second. */
  rate?: number;
  /** Exact codec of an mp4a track, such as "mp4a.40.2". */
  aac?: string;
}

export interface Mp4ReadResult {
  /** Whether the file's movie box ("moov") was found and read. */
  ok: boolean;
  tracks: Mp4TrackInfo[];
}

export interface Mp4AudioInfo {
  ok: boolean;
  audio: boolean;
  /** Whether iPads and iPhones can play the sound. */
  iosOk: boolean;
  codec?: string;
  channels?: number;
  rate?: number;
  /** Name of the WAV file that was made from the sound, because the device can't play the original. */
  fixed?: string;
}

export interface Mp4InfoApi {
  read(blob: Blob): Promise<Mp4ReadResult>;
  audioInfo(blob: Blob): Promise<Mp4AudioInfo>;
}

declare module "../../core/app" {
  interface Namespaces {
    Mp4Info: Mp4InfoApi;
  }
}

/** Reads the tracks of MP4 and MOV files. `engine/mp4/probe.ts` adds the functions. */
export const Mp4Info = {} as Mp4InfoApi;
App.Mp4Info = Mp4Info;
