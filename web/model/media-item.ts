import "../core/records";

export type MediaKind = "video" | "image" | "audio";

/** Where a picture lay in the layered document that it comes from. */
export interface PsdLayerMeta {
  /** The picture of the whole document. */
  flat?: boolean;
  /** The names of the folders around the layer and its own, parted by "/". */
  layerName: string;
  left: number;
  top: number;
  /** 0 to 1, that of the folders included. */
  opacity: number;
  hidden: boolean;
  /** 0 is the lowest. */
  order: number;
  /** The document's size. */
  psdW: number;
  psdH: number;
}

/** What is known of a medium, in the library as in files. */
interface MediaFacts {
  kind: MediaKind;
  size: number;
  width: number;
  height: number;
  duration: number;
  /** When the first picture of a film is shown, where that is not at once. */
  begin?: number;
  /** A small JPEG picture as a data address. */
  thumb?: string;
  /** Its file is not there. */
  missing?: boolean;
  /** The name of its file, where that is another one. */
  fileName?: string;
  group?: string;
  srcKind?: string;
  psd?: PsdLayerMeta;
  /** The composition made from the project file whose media form this item's group. */
  svlComp?: string;
  aiSeed?: number;
  ai?: unknown;
}

/** The saved form of a media item. */
export interface MediaMeta extends MediaFacts {
  id: string;
  name: string;
  /** Where a package holds the medium: entry name and MIME type. */
  asset?: string;
  mime?: string;
}

declare module "../core/records" {
  interface MediaItem extends MediaFacts {
    file?: File | Blob;
    /** Object address of `file`; absent while the file is missing. */
    url?: string;
    /** The WAV item split from this film's sound. */
    audioFix?: string;
    /** Whether the film has a sound track; absent while unknown. */
    audioTrack?: boolean;
  }
}

/** What is found out anew whenever a medium is opened. All other fields of an item are saved with the project. */
export const notSaved = new Set<string>(["file", "url", "missing", "fileName", "audioFix", "audioTrack"]);

/** The seconds of a medium in which there is something to see. */
export const shownLength = ({ duration, begin = 0 }: Pick<MediaFacts, "duration" | "begin">): number =>
  Math.max(0, (duration || 0) - begin);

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
