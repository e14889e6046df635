import "../core/records";

export type MediaKind = "video" | "image" | "audio";

/** Describes where a picture was placed in the PSD file that it comes from. */
export interface PsdLayerMeta {
  /** Whether this is the picture of the whole document. */
  flat?: boolean;
  /** Names of the layer's folders and of the layer itself, separated by "/". */
  layerName: string;
  left: number;
  top: number;
  /** Opacity from 0 to 1. If the picture was inside folders of the PSD file, their opacity is included. */
  opacity: number;
  hidden: boolean;
  /** Z-order; 0 is the lowest layer. */
  order: number;
  /** Size of the PSD document in pixels. */
  psdW: number;
  psdH: number;
}

/** Information about a medium that is stored both in the media library and in files. */
interface MediaFacts {
  kind: MediaKind;
  size: number;
  width: number;
  height: number;
  duration: number;
  /** Time in seconds at which a video shows its first frame, if that isn't 0. */
  begin?: number;
  /** Thumbnail as the data URL of a small JPEG picture. */
  thumb?: string;
  /** Whether the file of the medium is missing. */
  missing?: boolean;
  /** Name of the medium's file if it differs from `name`. */
  fileName?: string;
  /** Name of the group in the media library, such as the name of the file from which the medium was imported. */
  group?: string;
  /** Where the medium comes from: "psd" for a PSD file, "lib" for the character library; otherwise missing. */
  srcKind?: string;
  psd?: PsdLayerMeta;
  /** Set for media that came with an imported project file: id of the composition that was created from this file. */
  svlComp?: string;
  /**
   * Seed and settings with which a picture was generated. The program never sets these fields, but keeps them if an
   * opened project contains them.
   */
  aiSeed?: number;
  ai?: unknown;
}

/** A media item as project files store it. */
export interface MediaMeta extends MediaFacts {
  id: string;
  name: string;
  /** Name of the medium's file in the project package, and its MIME type. */
  asset?: string;
  mime?: string;
}

declare module "../core/records" {
  interface MediaItem extends MediaFacts {
    file?: File | Blob;
    /** Object URL of `file`; missing while the file is missing. */
    url?: string;
    /** Id of the media item that contains this video's sound, extracted as a WAV file. */
    audioFix?: string;
    /** Whether the video has sound; undefined until that is known. */
    audioTrack?: boolean;
  }
}

/** Fields that are determined again whenever a medium is opened. All other fields are saved with the project. */
export const notSaved = new Set<string>(["file", "url", "missing", "fileName", "audioFix", "audioTrack"]);

/** Returns the visible length of a medium in seconds, without the time before its first frame. */
export const shownLength = ({ duration, begin = 0 }: Pick<MediaFacts, "duration" | "begin">): number =>
  Math.max(0, (duration || 0) - begin);

/** A composition in the role of a media item, so that it can be dragged and placed in the same way. */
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
