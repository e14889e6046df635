import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { type CompItem, type MediaKind, type MediaMeta, notSaved } from "../../model/media-item";
import type { Mp4AudioInfo } from "../mp4/api";
import type { ZipReader } from "../zip/api";

/** The type under which a drag carries the id that `Media.dragItem` knows. */
export const DRAGGED_ITEM = "text/svl-media";

/** A button on the header of every media group in the project panel. */
export interface MediaGroupAction {
  id?: string;
  order?: number;
  label: string;
  title?: string;
  run(group: string): void;
  show?(group: string): boolean;
}

export interface ImportOptions {
  /** Ends the reading; what has been read stays. */
  signal?: AbortSignal;
  /** Tells where the reading of a file that takes long is, and the part that is done. */
  step?(text: string, part: number): void;
  [option: string]: unknown;
}

/** A medium from outside the project: of a file, a library or another program. */
export interface IncomingMedium {
  /** As its source describes it, with the source's own id. */
  meta: MediaMeta;
  /** Absent when the source has lost it. */
  file?: Blob | null;
  /** Its content, where the file must not go on being read; asked only of what is new here. */
  copy?(): Promise<BlobPart | null>;
}

export interface MediaArrivals {
  /** From the source's media ids to those of the project. */
  ids: Map<string, string>;
  added: MediaItem[];
  /** How many the project had already. */
  reused: number;
}

export interface MediaApi {
  items: Map<string, MediaItem>;
  /** The highest number given out in an item's id. */
  _n: number;
  groupActions: MediaGroupAction[];
  get(id: string | null | undefined): MediaItem | undefined;
  list(): MediaItem[];
  kindOf(file: { name: string; type?: string }): MediaKind | undefined;
  mimeOf(name: string, kind?: MediaKind): string;
  importFiles(files?: Iterable<File> | null, options?: ImportOptions): Promise<(MediaItem | CompItem)[]>;
  /** The project's item with the same bytes. */
  findSame(file: Blob, kind: MediaKind): Promise<MediaItem | undefined>;
  /**
   * The one door for media that come along with something else. The same bytes are the same medium; with `named`,
   * only under the same name. New ones without a group join `group`. The caller's edit makes the project modified.
   */
  bringIn(
    list: readonly IncomingMedium[],
    options?: { group?: string; named?: boolean },
  ): Promise<MediaArrivals>;
  _importOne(file: File, options?: ImportOptions): Promise<MediaItem | CompItem | undefined>;
  /** Reads size, length and thumbnail from the item's address. A failure is told unless `quiet`. */
  _probe(item: MediaItem, quiet?: boolean): Promise<boolean>;
  _thumb(source: CanvasImageSource, w: number, h: number): string | undefined;
  _checkAudio(item: MediaItem): Promise<Mp4AudioInfo | undefined>;
  _wav(decoded: AudioBuffer): ArrayBuffer;
  _isIOS(): boolean;
  remove(id: string): void;
  toJSON(withThumb?: boolean): MediaMeta[];
  fromJSON(list: readonly MediaMeta[], previous: Map<string, MediaItem>): void;
  fromPackage(
    list: readonly MediaMeta[],
    zip: ZipReader,
    memory?: Map<string, Uint8Array<ArrayBuffer>> | null,
  ): void;
  /** The same medium now lies in other bytes, such as the package just written. */
  rebind(id: string, blob: Blob, type?: string | null): void;
  relinkWith(id: string, file: File): Promise<boolean>;
  dragItem(id: string): MediaItem | CompItem | undefined;
  groupComp(group: string): string | undefined;
  reset(): void;
  /** Who uses a media item: every place that holds media ids answers. */
  inUse(id: string): boolean;
}

/** How far a medium's sound swings, for drawings. */
export interface MediaPeaks {
  /** Seconds of sound. */
  dur: number;
  /** The largest absolute sample of each of 1024 equal slices of it. */
  peaks: Float32Array;
  /** The smallest and the largest sample of each of `n` bins, `rate` of them a second. */
  rate: number;
  n: number;
  min: Float32Array;
  max: Float32Array;
}

declare module "../../core/app" {
  interface Namespaces {
    Media: MediaApi;
  }
}

declare module "../../core/records" {
  interface MediaItem {
    peaks?: MediaPeaks;
  }
}

notSaved.add("peaks");

declare module "../../core/events" {
  interface Events {
    "media:changed": undefined;
    /** Another file stands behind this item (without an id: behind all): forget what was made from the old one. */
    "media:replaced": { id?: string };
    /** The file of this medium can't be read any more. */
    "media:gone": { id: string };
  }
}

/** The project's media library; implemented by the files of `engine/media/`. */
export const Media = {} as MediaApi;
App.Media = Media;
