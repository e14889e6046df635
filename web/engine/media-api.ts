/*
 * Describes the media library as a type and creates the one object that carries it. That object
 * starts empty and is registered as `App.Media`, so its functions must be assigned before anyone
 * calls them; the cast hides a missing one from the compiler.
 */
import { App } from "../core/app";
import type { MediaItem } from "../core/records";
import type { CompItem, MediaKind, MediaMeta } from "../model/media-item";
import type { ZipReader } from "./zip-api";

export interface MediaGroupAction {
  id?: string;
  order?: number;
  label: string;
  title?: string;
  run(group: string): void;
  show?(group: string): boolean;
}

/**
 * Accepts every option name, so a reader must check a value's type before using it.
 */
export interface ImportOptions {
  [option: string]: unknown;
}

export interface MediaApi {
  items: Map<string, MediaItem>;
  _n: number;
  groupActions: MediaGroupAction[];
  /**
   * Takes null and undefined too, so callers can pass an optional id without checking it first.
   */
  get(id: string | null | undefined): MediaItem | undefined;
  list(): MediaItem[];
  kindOf(file: { name: string; type?: string }): MediaKind | undefined;
  mimeOf(name: string, kind: MediaKind): string;
  importFiles(files: Iterable<File>, options?: ImportOptions): Promise<(MediaItem | CompItem)[]>;
  _importOne(file: File, options?: ImportOptions): Promise<MediaItem | CompItem | undefined>;
  _probe(item: MediaItem): Promise<boolean>;
  _thumb(source: CanvasImageSource, w: number, h: number): string | undefined;
  _isIOS(): boolean;
  remove(id: string): boolean;
  toJSON(withThumb?: boolean): MediaMeta[];
  fromJSON(list: MediaMeta[], previous: Map<string, MediaItem>): void;
  fromPackage(list: MediaMeta[], zip: ZipReader, memory?: Map<string, Uint8Array>): void;
  rebind(id: string, blob: Blob, type?: string): void;
  relinkWith(id: string, file: File): Promise<boolean>;
  dragItem(id: string): MediaItem | CompItem | undefined;
  groupComp(group: string): string | undefined;
  reset(): void;
  /** Who uses a media item: every place that holds media ids answers. */
  inUse(id: string): boolean;
}

/**
 * Merges into the interface of `core/app` at compile time, which gives `App.Media` its type.
 */
declare module "../core/app" {
  interface Namespaces {
    Media: MediaApi;
  }
}

/** The project's media library; implemented by the files of `engine/media/`. */
export const Media = {} as MediaApi;
// Both names refer to the same object, so functions added to `Media` later also appear here.
App.Media = Media;
