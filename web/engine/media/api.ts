import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { type CompItem, type MediaKind, type MediaMeta, notSaved } from "../../model/media-item";
import type { Destination } from "../../model/moment";
import type { Mp4AudioInfo } from "../mp4/api";
import type { ZipReader } from "../zip/api";

/** MIME type under which drag data contain the id of an item. `Media.dragItem` returns the item for the id. */
export const DRAGGED_ITEM = "text/svl-media";

/** A button in the header of every media group in the project panel. */
export interface MediaGroupAction {
  id?: string;
  order?: number;
  label: string;
  title?: string;
  run(group: string): void;
  show?(group: string): boolean;
}

/** Reads the files of an import. */
export interface MediumReader {
  /** Returns null if the file can't be read. */
  read(file: File, kind: MediaKind): Promise<MediaItem | null>;
}

export interface ImportOptions {
  /** Stops the import. Files that are already imported stay. */
  signal?: AbortSignal;
  /** Reports the progress of a slow file: what is being read, and the finished part between 0 and 1. */
  step?(text: string, part: number): void;
  /** If several files are imported together, this reader reads all of them. */
  reader?: MediumReader;
  /** The composition and the time at which new layers for the files are added. */
  destination?: Destination;
  [option: string]: unknown;
}

/** A medium from outside the project: from a file, a library or another program. */
export interface IncomingMedium {
  /** Description of the medium as stored in the file, library or other program from which it comes. */
  meta: MediaMeta;
  /** Missing if the original file no longer exists. */
  file?: Blob | null;
  /**
   * Reads the file's content, so that the project gets a copy instead of a reference to the file. Called only for
   * media that are new to the project.
   */
  copy?(): Promise<BlobPart | null>;
}

export interface MediaArrivals {
  /** Maps the ids that the media had in their original project or library to their new ids in this project. */
  ids: Map<string, string>;
  added: MediaItem[];
  /** Number of media that the project already had. */
  reused: number;
}

export interface MediaApi {
  items: Map<string, MediaItem>;
  /** Highest number that was used in the id of an item. */
  _n: number;
  groupActions: MediaGroupAction[];
  get(id: string | null | undefined): MediaItem | undefined;
  list(): MediaItem[];
  /** Returns the kind that a file's name and type suggest. Some files that look like films contain only sound. */
  kindOf(file: { name: string; type?: string }): MediaKind | undefined;
  mimeOf(name: string, kind?: MediaKind): string;
  importFiles(files?: Iterable<File> | null, options?: ImportOptions): Promise<(MediaItem | CompItem)[]>;
  /** Finds the project's item that contains the same bytes as the file. */
  findSame(file: Blob, kind: MediaKind): Promise<MediaItem | undefined>;
  /**
   * Adds the media that imported content needs, for example the clips of another project.
   *
   * If the project already has a medium with the same bytes, this medium is used, and nothing is added. If `named` is
   * set, the medium must also have the same name. New media without a group are put into `group`. The caller must
   * mark the project as modified.
   */
  bringIn(
    list: readonly IncomingMedium[],
    options?: { group?: string; named?: boolean },
  ): Promise<MediaArrivals>;
  _importOne(file: File, options?: ImportOptions): Promise<MediaItem | CompItem | undefined>;
  /** Reads size, duration and thumbnail from the item's URL. Shows an error message unless `quiet` is set. */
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
  /**
   * From now on, reads the medium from another file with the same content. Example: after a project was saved, its
   * media are read from the saved project file.
   */
  rebind(id: string, blob: Blob, type?: string | null): void;
  relinkWith(id: string, file: File): Promise<boolean>;
  /**
   * Returns the medium or composition that the user is dragging. `id` comes from the browser's drag data: the id of a
   * medium, or "comp:" followed by the id of a composition.
   */
  dragItem(id: string): MediaItem | CompItem | undefined;
  /** Returns the id of the composition that was imported together with this group of media, if there is one. */
  groupComp(group: string): string | undefined;
  reset(): void;
  /** Whether anything in the project refers to the media item. */
  inUse(id: string): boolean;
}

/** Amplitudes of a medium's sound, for drawing waveforms. */
export interface MediaPeaks {
  /** Duration of the sound in seconds. */
  dur: number;
  /** Largest absolute sample in each of 1024 equal parts of the sound. */
  peaks: Float32Array;
  /**
   * Data for a detailed waveform. The sound is divided into `n` short sections, `rate` of them per second. `min` and
   * `max` contain the smallest and the largest sample of each section.
   */
  rate: number;
  n: number;
  min: Float32Array;
  max: Float32Array;
  /** Times in the file without any sound data, for example after lost packets or a pause of the recorder. */
  gaps: readonly SoundGap[];
}

/** A gap in a sound, in seconds from the start of the file. */
export interface SoundGap {
  from: number;
  to: number;
  /**
   * Players skip the gap and then play all later sound too early. After a seek to this time or a later one, they play
   * at the right time again.
   */
  back: number;
}

declare module "../../core/app" {
  interface Namespaces {
    Media: MediaApi;
  }
}

declare module "../../core/records" {
  interface MediaItem {
    peaks?: MediaPeaks;
    /**
     * Whether the sound has gaps; undefined until all of it has been read once. This is saved, so that the gaps are
     * known at once when the project is opened again.
     */
    hasSoundGaps?: boolean;
  }
}

notSaved.add("peaks");

declare module "../../core/events" {
  interface Events {
    "media:changed": undefined;
    /**
     * A medium has got another file. Everything that was made from the old file, such as waveforms, is outdated.
     * `id`: the medium; if it is missing, the event concerns all media.
     */
    "media:replaced": { id?: string };
    /** The file of this medium can't be read any more. */
    "media:gone": { id: string };
  }
}

/** The project's media library. The files of `engine/media/` add the functions. */
export const Media = {} as MediaApi;
App.Media = Media;
