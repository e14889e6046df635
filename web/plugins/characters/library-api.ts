import { App } from "../../core/app";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Composition, Layer, MediaItem } from "../../core/records";
import type { MediaKind } from "../../model/media-item";
import type { SavedLayer } from "../../model/project/api";
import type { DropPlace } from "../../panels/api";
import type { CharHandle, PartName, SkeletonKind, SwapResult } from "./auto-rig-api";

export type CharCategory = "nguoi" | "dovat" | "khac";
export type ItemKind = "char" | "media";

/** A medium as it is stored in the library, without its file. */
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

/**
 * Settings of a stored composition. Compositions that were saved by older versions of the program have only the
 * required fields.
 */
export type SavedCharComp = Partial<Composition> &
  Pick<Composition, "name" | "width" | "height" | "fps" | "duration" | "bg">;

/** Content of a stored character or object: its layers, and the compositions and media that the layers use. */
export interface CharPayload {
  v: number;
  kind: "comp" | "layers";
  /** Key of the main composition in `comps`. */
  main: string;
  comps: Record<string, { comp: SavedCharComp; layers: SavedLayer[] }>;
  /**
   * Description of each medium, by the id that the layers use. The files themselves are stored in
   * `LibraryItem.blobs`.
   */
  media: Record<string, SavedMedia>;
  /** False if only the pose was saved, without animation. */
  anim?: boolean;
  /**
   * True if the item consists of one simple layer, such as an image. Inserting the item then adds only this layer to
   * the open composition; for other items, a new composition is created.
   */
  single?: boolean;
  /** Id of a rigged character's root layer in the main composition. */
  rootId?: string | null;
}

export interface MediaPayload {
  v: number;
  kind: "media";
  media: SavedMedia;
}

/** An entry of the library: a character, an object or a medium. */
export interface LibraryItem {
  id: string;
  kind: ItemKind;
  /** Whether the user marked the item as a favourite. */
  fav: boolean;
  name: string;
  category: CharCategory | MediaKind;
  skeleton: SkeletonKind | null;
  rigged: boolean;
  /** Whether the item contains a skeleton layer. */
  skel?: boolean;
  parts: PartName[];
  /** Thumbnail as a data URL; empty if there is none. */
  thumb: string;
  created: number;
  updated: number;
  payload: CharPayload | MediaPayload;
  /** The item's files by media id. An item that is itself a medium stores its file under the key "media". */
  blobs: Record<string, Blob>;
  appVersion: string;
}

/**
 * What is going to be saved in the user's library: either a composition (`compId`) or a list of layers (`layers`).
 */
export interface SaveSource {
  kind: "comp" | "layers";
  compId?: string;
  /** The layer in the project that shows the composition with the id `compId`. */
  cl?: Layer | null;
  layers?: Layer[];
  name: string;
  /** The character to which the layers belong. Missing if the layers aren't a rigged character. */
  ch?: CharHandle | null;
  /** True if the layers are a skeleton and everything attached to it. */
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
  /** Alternative to `file` for data without a file name. */
  blob?: Blob | null;
  name?: string;
  kind?: MediaKind;
  thumb?: string;
  fav?: boolean;
  id?: string;
}

/** An extra section on the cards of characters, such as the list of their motions. */
export interface CardPart extends Ordered {
  /** Returns null if the item has nothing to show in this section. */
  build(item: LibraryItem): HTMLElement | null;
}

/**
 * A section at the top of the library panel, such as the one with ready-made motions. The list of saved characters
 * and media follows below. `build` is called only once.
 */
export interface PanelBox extends Ordered {
  build(): HTMLElement;
}

/** Extra data that library files contain besides the items. The data is stored under the section's id. */
export interface FileSection extends Ordered {
  save(): unknown;
  /**
   * Imports the data that `save` has written into a library file. Returns a description for the user, such as "3 động
   * tác".
   *
   * `isDamaged`: the file is damaged, so nothing that the user already has may be replaced by its data.
   */
  load(value: unknown, isDamaged: boolean): Promise<string | null>;
  /**
   * Called when an item of a library file is about to replace the stored item `stored`. The user may have added data to
   * the stored item since the file was written, such as motions. Copies these data to the new item.
   */
  keepNewer?(item: LibraryItem, stored: LibraryItem): void;
}

/**
 * A kind of file that contains no library items but can also be dropped on the library panel, such as a file with
 * motions.
 */
export interface LibraryFileKind extends Ordered {
  test(file: File): boolean;
  take(file: File): Promise<unknown>;
}

/** The user's library of characters, objects and media. All projects share it. */
export interface CharLibApi {
  // Other features add their own entries to these lists: parts of an item's card, boxes in the library panel, sections
  // of library files, and further kinds of files.
  readonly cardParts: OrderedList<CardPart>;
  readonly boxes: OrderedList<PanelBox>;
  readonly fileSections: OrderedList<FileSection>;
  readonly fileKinds: OrderedList<LibraryFileKind>;
  /**
   * Redraws the library panel. Only needed if something else than the library items has changed, for example when the
   * sound preview of an item starts or stops.
   */
  repaint(): void;
  /** Shows the library panel and scrolls to the item with this id. */
  reveal(id: string): void;

  readonly CATS: Readonly<Record<CharCategory, string>>;
  readonly MEDIA_CATS: Readonly<Record<MediaKind, string>>;
  /**
   * Returns favourites first, then the newest items. The items are shared objects: change them only through this
   * interface.
   */
  list(): LibraryItem[];
  get(id: string | null | undefined): LibraryItem | null;
  /** Reads the list of items from storage again. Every change of the library does this. */
  refresh(): Promise<LibraryItem[]>;
  remove(id: string): Promise<void>;
  rename(id: string, name: string): Promise<void>;
  /** Marks or unmarks a favourite. Without `on` the mark is toggled. */
  setFav(id: string, on?: boolean): Promise<LibraryItem | null>;
  /** Converts a text to lower case without accents, for searching. */
  fold(text: string): string;
  nameMatch(name: string, query: string): boolean;
  isMedia(item: LibraryItem | null | undefined): boolean;
  /** The database with the items; null if the items are stored elsewhere. */
  _db(): Promise<IDBDatabase | null>;
  /** Stores an item without refreshing the list. */
  _put(item: LibraryItem): Promise<void>;
  /**
   * Changes an item after all earlier changes are stored. `fieldsOf` gets the current item and returns the new
   * fields, or null to change nothing.
   */
  _change(
    id: string,
    fieldsOf: (item: LibraryItem) => Partial<LibraryItem> | null,
  ): Promise<LibraryItem | null>;

  /**
   * Returns what would be saved as a library item with the current selection; null if nothing suitable is selected.
   */
  source(): SaveSource | null;
  capture(source: SaveSource, options?: { anim?: boolean }): Captured;
  save(options?: SaveOptions): Promise<LibraryItem | null>;
  saveDialog(): Promise<void>;
  /** Returns the given layers together with everything that is attached to skeletons among them. */
  skelExpand(layers: readonly Layer[], all?: readonly Layer[]): Layer[];

  saveMedia(options: SaveMediaOptions): Promise<LibraryItem | null>;
  saveFromProject(mediaId: string): Promise<LibraryItem | null>;
  saveFiles(files: readonly File[]): Promise<LibraryItem[]>;
  /** Adds a library medium to the project, and returns the project's medium. */
  importToProject(item: LibraryItem): Promise<MediaItem | null>;

  /** Converts a project file to a character of the library. The open project doesn't change. */
  importSvl(file: File): Promise<LibraryItem | null>;
  /** Imports files of every kind that the library accepts. */
  importLibFiles(files: readonly File[]): Promise<void>;

  /**
   * Inserts the item into the open composition as one undo step. If the user dragged the item, `point` or `place`
   * tells where it was dropped; otherwise it is inserted at the playhead.
   */
  insert(
    item: LibraryItem | string,
    point?: DropPlace["point"],
    place?: DropPlace["place"],
  ): Promise<Layer | null>;
  /**
   * Gives body parts of the selected character the pictures of another character, which is a library item. `groups`
   * are ids of groups of body parts, such as "tay" (arms).
   */
  swapFrom(itemId: string, groups: readonly string[]): Promise<SwapResult | null>;
  /**
   * Opens a dialog for giving the selected character other body parts. The user chooses a second character from the
   * library and the body parts to take from it.
   */
  swapDialog(): void;

  exportLib(ids?: readonly string[]): Promise<Blob | null>;
  /** Returns the number of imported items. */
  importFile(file: File): Promise<number>;
}

declare module "../../core/records" {
  interface Layer {
    /** Id of the library item from which the layer was inserted. */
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
