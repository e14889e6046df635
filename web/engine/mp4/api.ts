import { App } from "../../core/app";

export interface Mp4TrackInfo {
  /** "audio", "video" or the file's own handler type. */
  kind: string;
  codec?: string;
  channels?: number;
  /** Samples per second. */
  rate?: number;
  /** Exact coding of an mp4a track, such as "mp4a.40.2". */
  aac?: string;
}

export interface Mp4ReadResult {
  /** A movie box was found and read. */
  ok: boolean;
  tracks: Mp4TrackInfo[];
}

export interface Mp4AudioInfo {
  ok: boolean;
  audio: boolean;
  /** iPad and iPhone play this sound. */
  iosOk: boolean;
  codec?: string;
  channels?: number;
  rate?: number;
  /** The WAV item that was split off because the device cannot play the sound. */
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

/** Which tracks an MP4 or MOV file holds; implemented by `mp4-probe.ts`. */
export const Mp4Info = {} as Mp4InfoApi;
App.Mp4Info = Mp4Info;
