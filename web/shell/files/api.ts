import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import type { CompItem } from "../../model/media-item";

/** A file on disk that the desktop host writes. */
export interface NativeFileTarget {
  native: true;
  path: string;
  name: string;
  ext: string;
}

/** A file chosen in the browser's own save picker. */
export interface HandleFileTarget {
  native?: undefined;
  handle: FileSystemFileHandle;
  name: string;
  ext: string;
}

export type SaveTargetChoice = NativeFileTarget | HandleFileTarget;

type OnProgress = (fraction: number) => void;
type Finish = (last: () => Promise<void>) => Promise<void>;

/** Choosing where a file goes, and writing it there. */
export interface SaveTargetApi {
  /** Where the wish to be asked is stored. */
  KEY: string;
  MIME: Record<string, string>;
  /** The user wants to choose the place; otherwise files are downloaded. */
  ask(): boolean;
  setAsk(on: boolean): void;
  /** The host shows the dialog and writes the file. */
  native(): boolean;
  available(): boolean;
  enabled(): boolean;
  /**
   * Call it inside the user's click or key press, before any long work. "cancel": write nothing;
   * null: there is no dialog, go on and download.
   */
  pick(fileName: string, ext?: string): Promise<SaveTargetChoice | "cancel" | null>;
  /**
   * Writes chunk by chunk; until the last one is on the disk, and after any failure, the old file is whole. `finish` runs
   * the last step, in which the new file takes its place.
   */
  nativeWrite(path: string, blob: Blob, onProgress?: OnProgress, finish?: Finish): Promise<void>;
  write(target: SaveTargetChoice, blob: Blob, onProgress?: OnProgress, finish?: Finish): Promise<void>;
  /** Takes away the empty file that the browser's picker leaves where nothing was written. Never fails. */
  discard(target: SaveTargetChoice): Promise<void>;
}

/** A folder on disk in which the desktop host writes. */
export interface NativeFolder {
  native: true;
  path: string;
  name: string;
}

/** A folder chosen in the browser's own picker. The handle can be stored for another day. */
export interface HandleFolder {
  native?: undefined;
  handle: FileSystemDirectoryHandle;
  name: string;
}

export type FolderChoice = NativeFolder | HandleFolder;

/** Choosing a folder, and writing several files into it. */
export interface FolderTargetApi {
  available(): boolean;
  /**
   * Call it inside the user's click or key press. The dialog starts where the last one of this kind was chosen, else in
   * that of the fallback.
   */
  pick(kind: string, fallbackKind?: string): Promise<FolderChoice | "cancel">;
  /** The folder as the desktop host knows it by its path. */
  native(path: string): NativeFolder;
  /** `path` names the file below the folder, its parts parted by "/"; folders that are missing are made. */
  write(
    folder: FolderChoice,
    path: string,
    blob: Blob,
    onProgress?: (fraction: number) => void,
  ): Promise<void>;
}

export interface PickerType {
  description?: string;
  accept: Record<string, string[]>;
}

/** What the browser's own pickers for files and folders take. */
export interface PickerOptions {
  id?: string;
  /** A well-known folder by name, or one chosen before. */
  startIn?: string | FileSystemHandle;
  types?: PickerType[];
  multiple?: boolean;
  suggestedName?: string;
  mode?: "read" | "readwrite";
}

/** The file or folder last chosen for each kind of file: there the next picker starts. */
export interface LastDirApi {
  /** Reads what earlier runs remembered, once. */
  load(): Promise<void>;
  get(kind: string): FileSystemHandle | null;
  set(kind: string, handle: FileSystemHandle | null | undefined): void;
  /** Adds id and start folder to the options and returns them. */
  opts<T extends PickerOptions>(kind: string, options: T, fallbackKind?: string): T;
  /** Runs a picker, once more without the start folder when that is what failed. */
  call<R>(picker: (options: PickerOptions) => Promise<R>, options: PickerOptions): Promise<R>;
  /** The browser's own picker for opening files may be shown. */
  usable(): boolean;
}

export interface PickRequest {
  /** Names the place in the program that asks. */
  id?: string;
  /** "import" when absent. */
  kind?: string;
  /** Extensions such as ".png" and media types such as "image/*", separated by commas. */
  accept?: string;
  multiple?: boolean;
  /** What the dialog calls the accepted files. */
  description?: string;
  /** In place of what follows from `accept`, for the browser's picker. */
  types?: PickerType[];
  /** In place of what follows from `accept`, for the host's dialog. */
  filters?: { name: string; extensions: string[] }[];
}

/** Choosing files to open. */
export interface FilePickerApi {
  /** The three choosers that remember a folder each. */
  IDS: { import: string; export: string; project: string };
  /** Empty when the user cancels. */
  open(request: PickRequest): Promise<File[]>;
  mapId(id?: string, kind?: string): string;
  dirOf(path: string): string;
  /** In lower case, without the dot. */
  extOfPath(path: string): string;
  isProjectName(name?: string | null): boolean;
  isLibName(name?: string | null): boolean;
  isMotionName(name?: string | null): boolean;
  isFxName(name?: string | null): boolean;
}

export interface PlaceImported {
  /** Place the items on the timeline too, from the playhead on. */
  add?: boolean;
  [option: string]: unknown;
}

declare module "../../core/app" {
  interface Namespaces {
    SaveTarget: SaveTargetApi;
    FolderTarget: FolderTargetApi;
    LastDir: LastDirApi;
    FilePicker: FilePickerApi;
    /** Files that the user chooses; empty when cancelled. */
    pickFiles(pickerId: string, accept?: string, multiple?: boolean): Promise<File[]>;
    /** The same through a plain file input, which works everywhere. */
    _pickInput(pickerId: string, accept?: string, multiple?: boolean): Promise<File[]>;
    importFiles(files: Iterable<File>, options?: PlaceImported): Promise<(MediaItem | CompItem)[]>;
    /** Saves to the file used last. */
    saveProject(): Promise<boolean>;
  }
}

declare global {
  interface FileSystemFileHandle {
    /** Not in every browser. */
    remove?(): Promise<void>;
  }
  interface Window {
    showOpenFilePicker?(options?: PickerOptions): Promise<FileSystemFileHandle[]>;
    showSaveFilePicker?(options?: PickerOptions): Promise<FileSystemFileHandle>;
    showDirectoryPicker?(options?: PickerOptions): Promise<FileSystemDirectoryHandle>;
  }
}

export const SaveTarget = {} as SaveTargetApi;
export const FolderTarget = {} as FolderTargetApi;
export const LastDir = {} as LastDirApi;
export const FilePicker = {} as FilePickerApi;
Object.assign(App, { SaveTarget, FolderTarget, LastDir, FilePicker });
