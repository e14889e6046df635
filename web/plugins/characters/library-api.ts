import { App } from "../../core/app";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Composition, Layer, MediaItem } from "../../core/records";
import type { MediaKind } from "../../model/media-item";
import type { SavedLayer } from "../../model/project/api";
import type { DropPlace } from "../../panels/api";
import type { CharHandle, PartName, SkeletonKind, SwapResult } from "./auto-rig-api";

export type CharCategory = "nguoi" | "dovat" | "khac";
export type ItemKind = "char" | "media";

/** A medium as the library keeps it. */
export interface SavedMedia {
  name: string;
  kind: MediaKind;
  width: number;
  height: number;
  duration: number;
  mime: string;
  fileName: string;
  size?: number;
}

/** Older items have only the first fields. */
export type SavedCharComp = Partial<Composition> &
  Pick<Composition, "name" | "width" | "height" | "fps" | "duration" | "bg">;

/** Layers, and what they need to be shown anywhere. */
export interface CharPayload {
  v: number;
  kind: "comp" | "layers";
  /** The key of the main composition. */
  main: string;
  comps: Record<string, { comp: SavedCharComp; layers: SavedLayer[] }>;
  /** By the ids that the layers name; their files stand in the item's `blobs`. */
  media: Record<string, SavedMedia>;
  /** False when only the pose was saved. */
  anim?: boolean;
  /** One layer, which goes right into the open composition. */
  single?: boolean;
  /** The root of a rigged character, a layer of the main composition. */
  rootId?: string | null;
}

export interface MediaPayload {
  v: number;
  kind: "media";
  media: SavedMedia;
}

/** One thing of the library: a character, an object or a medium. */
export interface LibraryItem {
  id: string;
  kind: ItemKind;
  /** A favourite. */
  fav: boolean;
  name: string;
  category: CharCategory | MediaKind;
  skeleton: SkeletonKind | null;
  rigged: boolean;
  /** A skeleton layer is part of it. */
  skel?: boolean;
  parts: PartName[];
  /** A picture as a data address, or nothing. */
  thumb: string;
  created: number;
  updated: number;
  payload: CharPayload | MediaPayload;
  /** The files, by media id; a medium's own is "media". */
  blobs: Record<string, Blob>;
  appVersion: string;
}

/** What a save takes. */
export interface SaveSource {
  kind: "comp" | "layers";
  compId?: string;
  /** The layer that shows the composition. */
  cl?: Layer | null;
  layers?: Layer[];
  name: string;
  ch?: CharHandle | null;
  /** Taken from a skeleton and what hangs on it. */
  skel?: boolean;
}

export interface Captured {
  payload: CharPayload;
  blobs: Record<string, Blob>;
  warn: string[];
  root?: SavedLayer;
}

export interface SaveOptions {
  src?: SaveSource | null;
  name?: string;
  category?: CharCategory;
  skeleton?: SkeletonKind | null;
  autoRig?: boolean;
  anim?: boolean;
  fav?: boolean;
  id?: string;
}

export interface SaveMediaOptions {
  file?: Blob | null;
  /** The same, for those who have no name for it. */
  blob?: Blob | null;
  name?: string;
  kind?: MediaKind;
  thumb?: string;
  fav?: boolean;
  id?: string;
}

/** Something on the cards of characters, such as their motions. */
export interface CardPart extends Ordered {
  /** Null for items that have nothing of it. */
  build(item: LibraryItem): HTMLElement | null;
}

/** A box of the panel, above the cards. It is built once. */
export interface PanelBox extends Ordered {
  build(): HTMLElement;
}

/** What a library file holds besides the items, under its id. */
export interface FileSection extends Ordered {
  save(): unknown;
  /** Answers what to say of it, such as "3 động tác". */
  load(value: unknown): Promise<string | null>;
}

/** Files that are no items, such as packs of motions, and may be dropped on the panel as well. */
export interface LibraryFileKind extends Ordered {
  test(file: File): boolean;
  take(file: File): Promise<unknown>;
}

/** The user's library of characters, objects and media, which all projects share. */
export interface CharLibApi {
  // what other features add
  readonly cardParts: OrderedList<CardPart>;
  readonly boxes: OrderedList<PanelBox>;
  readonly fileSections: OrderedList<FileSection>;
  readonly fileKinds: OrderedList<LibraryFileKind>;
  /** Draws the cards anew, for what changes without a change of the items. */
  repaint(): void;
  /** Brings the panel forward, and the item's card into view. */
  reveal(id: string): void;

  readonly CATS: Readonly<Record<CharCategory, string>>;
  readonly MEDIA_CATS: Readonly<Record<MediaKind, string>>;
  /** Favourites first, then the newest. The items are shared: change them through this interface only. */
  list(): LibraryItem[];
  get(id: string | null | undefined): LibraryItem | null;
  /** Reads the list again; every change does. */
  refresh(): Promise<LibraryItem[]>;
  remove(id: string): Promise<void>;
  rename(id: string, name: string): Promise<void>;
  /** Without `on` the other way round. */
  setFav(id: string, on?: boolean): Promise<LibraryItem | null>;
  /** Small letters without accents. */
  fold(text: string): string;
  nameMatch(name: string, query: string): boolean;
  isMedia(item: LibraryItem | null | undefined): boolean;
  /** The database of the items; null where they lie elsewhere. */
  _db(): Promise<IDBDatabase | null>;
  /** Stores an item without reading the list again. */
  _put(item: LibraryItem): Promise<void>;
  /** Stores what the function makes of an item as it is when the changes before have ended; null changes nothing. */
  _change(
    id: string,
    fieldsOf: (item: LibraryItem) => Partial<LibraryItem> | null,
  ): Promise<LibraryItem | null>;

  /** What the selection stands for. */
  source(): SaveSource | null;
  capture(source: SaveSource, options?: { anim?: boolean }): Captured;
  save(options?: SaveOptions): Promise<LibraryItem | null>;
  saveDialog(): Promise<void>;
  /** Skeletons with all that hangs on them. */
  skelExpand(layers: readonly Layer[], all?: readonly Layer[]): Layer[];

  saveMedia(options: SaveMediaOptions): Promise<LibraryItem | null>;
  saveFromProject(mediaId: string): Promise<LibraryItem | null>;
  saveFiles(files: readonly File[]): Promise<LibraryItem[]>;
  /** The project's medium for one of the library. */
  importToProject(item: LibraryItem): Promise<MediaItem | null>;

  /** Project files become characters; the open project stays as it is. */
  importSvl(file: File): Promise<LibraryItem | null>;
  /** Files of all kinds that the library takes. */
  importLibFiles(files: readonly File[]): Promise<void>;

  /** Into the open composition: at the playhead, or where something was let go. One undo step. */
  insert(
    item: LibraryItem | string,
    point?: DropPlace["point"],
    place?: DropPlace["place"],
  ): Promise<Layer | null>;
  swapFrom(itemId: string, groups: readonly string[]): Promise<SwapResult | null>;
  swapDialog(): void;

  exportLib(ids?: readonly string[]): Promise<Blob | null>;
  /** How many items came in. */
  importFile(file: File): Promise<number>;
}

declare module "../../core/records" {
  interface Layer {
    /** The library item that the layer was inserted from. */
    libId?: string;
  }

  interface Composition {
    libId?: string;
  }
}

declare module "../../core/app" {
  interface Namespaces {
    CharLib?: CharLibApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "charlib:changed": { count: number };
  }
}

const start = {
  cardParts: new OrderedList<CardPart>("Thư viện"),
  boxes: new OrderedList<PanelBox>("Thư viện"),
  fileSections: new OrderedList<FileSection>("Thư viện"),
  fileKinds: new OrderedList<LibraryFileKind>("Thư viện"),
} satisfies Partial<CharLibApi>;

export type CharLibStart = keyof typeof start;

export const CharLib = { ...start } as Partial<CharLibApi> as CharLibApi;
App.CharLib = CharLib;
