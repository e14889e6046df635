import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import type { CompItem } from "../../model/media-item";
import type { Destination } from "../../model/moment";

/** A file on disk, written by the desktop host. */
export interface NativeFileTarget {
  native: true;
  path: string;
  name: string;
  ext: string;
}

/** A file chosen in the browser's own save dialog. */
export interface HandleFileTarget {
  native?: undefined;
  handle: FileSystemFileHandle;
  name: string;
  ext: string;
}

export type SaveTargetChoice = NativeFileTarget | HandleFileTarget;

type OnProgress = (fraction: number) => void;
type Finish = (last: () => Promise<void>) => Promise<void>;

/** Lets the user choose where a file is saved, and writes it. */
export interface SaveTargetApi {
  /** Storage key of the setting `ask`. */
  KEY: string;
  MIME: Record<string, string>;
  /** Whether the user wants to choose where files are saved. Otherwise files are downloaded. */
  ask(): boolean;
  setAsk(on: boolean): void;
  /** Whether the desktop program shows the dialog for saving a file and writes the file, instead of the browser. */
  native(): boolean;
  /** Whether the user can be asked where to save a file. */
  available(): boolean;
  /** Whether the user will be asked: this is possible (`available`), and the user wants it (`ask`). */
  enabled(): boolean;
  /**
   * Asks where to save a file. Call this directly in the click or key handler, before any long work.
   *
   * Resolves with "cancel" if the user cancels, and with null if no dialog is available; the file should then be
   * downloaded.
   */
  pick(fileName: string, ext?: string): Promise<SaveTargetChoice | "cancel" | null>;
  /**
   * Writes a file piece by piece through the desktop host. The old file stays intact until the new one is complete,
   * also if writing fails. `finish` gets the function that finally replaces the old file, and must call it.
   */
  nativeWrite(path: string, blob: Blob, onProgress?: OnProgress, finish?: Finish): Promise<void>;
  write(target: SaveTargetChoice, blob: Blob, onProgress?: OnProgress, finish?: Finish): Promise<void>;
  /** Deletes the empty file that the browser's dialog creates, if nothing was written. Never rejects. */
  discard(target: SaveTargetChoice): Promise<void>;
}

/** A folder on disk into which the desktop program writes files. */
export interface NativeFolder {
  native: true;
  path: string;
  name: string;
}

/** A folder chosen in the browser's own dialog. The handle can be stored for later sessions. */
export interface HandleFolder {
  native?: undefined;
  handle: FileSystemDirectoryHandle;
  name: string;
}

export type FolderChoice = NativeFolder | HandleFolder;

/** Lets the user choose a folder, and writes files into it. */
export interface FolderTargetApi {
  available(): boolean;
  /**
   * Asks for a folder. Call this directly in the click or key handler.
   *
   * `kind` names the purpose of the folder, for example "export-png". The dialog opens in the folder that was last
   * chosen for this purpose, or else in the one last chosen for `fallbackKind`.
   */
  pick(kind: string, fallbackKind?: string): Promise<FolderChoice | "cancel">;
  /** Returns a `FolderChoice` for a path on disk. Only for the desktop program, since browsers can't open paths. */
  native(path: string): NativeFolder;
  /** Writes a file. `path` is relative to the folder and uses "/". Missing subfolders are created. */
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

/** Options of the browser's own dialogs for files and folders. */
export interface PickerOptions {
  id?: string;
  /** Name of a well-known folder, or a file or folder chosen before. */
  startIn?: string | FileSystemHandle;
  types?: PickerType[];
  multiple?: boolean;
  suggestedName?: string;
  mode?: "read" | "readwrite";
}

/** Remembers the last file or folder for each kind of file. The next dialog opens there. */
export interface LastDirApi {
  /** Loads the folders remembered in earlier sessions. Further calls do nothing. */
  load(): Promise<void>;
  get(kind: string): FileSystemHandle | null;
  set(kind: string, handle: FileSystemHandle | null | undefined): void;
  /**
   * Adds an id and a start folder to the options of a file dialog, and returns the options. The dialog opens in the
   * folder that was last used for this `kind` of file, or else for `fallbackKind`.
   */
  opts<T extends PickerOptions>(kind: string, options: T, fallbackKind?: string): T;
  /** Opens a dialog. If this fails because of the start folder, opens it again without one. */
  call<R>(picker: (options: PickerOptions) => Promise<R>, options: PickerOptions): Promise<R>;
  /** Whether the browser's own dialog for opening files can be used. */
  usable(): boolean;
}

export interface PickRequest {
  /**
   * Id of the dialog, for example "file-import". If the program remembers no folder for this `kind` of file, the
   * browser opens the folder that was last used in dialogs with a similar id.
   */
  id?: string;
  /**
   * Purpose of the dialog: "import" (default), "export" or "project". The dialog opens in the folder that was last
   * used for this purpose.
   */
  kind?: string;
  /** Extensions such as ".png" and media types such as "image/*", separated by commas. */
  accept?: string;
  multiple?: boolean;
  /** Text that describes the accepted files in the file dialog. */
  description?: string;
  /** File types for the browser's dialog. By default derived from `accept`. */
  types?: PickerType[];
  /** File types for the desktop host's dialog. By default derived from `accept`. */
  filters?: { name: string; extensions: string[] }[];
}

/** Lets the user choose files to open. */
export interface FilePickerApi {
  /**
   * Ids under which the browser remembers the last folder: one for importing, one for exporting and one for opening
   * projects.
   */
  IDS: { import: string; export: string; project: string };
  /** Lets the user choose files. Returns an empty list if the user cancels. */
  open(request: PickRequest): Promise<File[]>;
  /**
   * The browser remembers one folder for all dialogs that import files, one for those that export files, and one for
   * projects. Returns the id under which the folder for this dialog is remembered.
   */
  mapId(id?: string, kind?: string): string;
  dirOf(path: string): string;
  /** Returns the extension of a path, in lower case and without the dot. */
  extOfPath(path: string): string;
  isProjectName(name?: string | null): boolean;
  isLibName(name?: string | null): boolean;
  isMotionName(name?: string | null): boolean;
  isFxName(name?: string | null): boolean;
}

export interface PlaceImported {
  /** Whether to add the imported items to the timeline too, beginning at the playhead. */
  add?: boolean;
  /** The composition and the time at which the items are added. Default: the open composition, at the playhead. */
  destination?: Destination;
  [option: string]: unknown;
}

declare module "../../core/app" {
  interface Namespaces {
    SaveTarget: SaveTargetApi;
    FolderTarget: FolderTargetApi;
    LastDir: LastDirApi;
    FilePicker: FilePickerApi;
    /** Lets the user choose files. Resolves with an empty list if the user cancels. */
    pickFiles(pickerId: string, accept?: string, multiple?: boolean): Promise<File[]>;
    /** Lets the user choose files with a plain file input, which works in every browser. */
    _pickInput(pickerId: string, accept?: string, multiple?: boolean): Promise<File[]>;
    importFiles(files: Iterable<File>, options?: PlaceImported): Promise<(MediaItem | CompItem)[]>;
    /** Saves to the file that was used last. */
    saveProject(): Promise<boolean>;
  }
}

declare global {
  interface FileSystemFileHandle {
    /** Deletes the file. Some browsers don't have this function. */
    remove?(): Promise<void>;
  }
  interface DataTransferItem {
    /** Returns the handle of a dropped file. Call it at once in the event handler. */
    getAsFileSystemHandle?(): Promise<FileSystemHandle | null>;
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
