import "../core/records";

export type MediaKind = "video" | "image" | "audio";

/** The saved form of a media item. */
export interface MediaMeta {
  id: string;
  name: string;
  kind: MediaKind;
  duration: number;
  width: number;
  height: number;
  size: number;
  group?: string;
  srcKind?: string;
  psd?: unknown;
  svlComp?: string;
  aiSeed?: number;
  ai?: unknown;
  thumb?: string;
  /** Written by the package: entry name, MIME type and file name of the medium. */
  asset?: string;
  mime?: string;
  fileName?: string;
  /** The package lacks the medium. */
  missing?: boolean;
}

declare module "../core/records" {
  interface MediaItem {
    kind: MediaKind;
    file?: File | Blob;
    size: number;
    /** Object address of `file`; absent while the file is missing. */
    url?: string;
    missing?: boolean;
    width: number;
    height: number;
    duration: number;
    /** A small JPEG picture as a data address. */
    thumb?: string;
    group?: string;
    srcKind?: string;
    psd?: unknown;
    /** The composition made from the project file whose media form this item's group. */
    svlComp?: string;
    aiSeed?: number;
    ai?: unknown;
    /** The WAV item split from this video's sound. */
    audioFix?: string;
    /** Whether the video has a sound track; absent while unknown. */
    audioTrack?: boolean;
    fileName?: string;
  }
}

/** Stands for a composition, so that it can be dropped and placed like a medium. */
export interface CompItem {
  kind: "comp";
  id: string;
  compId: string;
  name: string;
  duration: number;
  width: number;
  height: number;
  fps: number;
}
