/**
 * Types of the interface between the page and the desktop host. The file holds types only: the page calls the host
 * through the global `svlNative` and imports no code from the host.
 */

import type { CaptureBridge, RegionBridge } from "./capture-types";

export type * from "./capture-types";

export interface DialogFilter {
  name: string;
  /** File extensions without the dot; "*" matches every file. */
  extensions: string[];
}

export interface SaveDialogOptions {
  /** Suggested file name, or an absolute path at which the dialog opens. */
  defaultPath?: string;
  filters?: DialogFilter[];
}

export interface SaveDialogReply {
  canceled: boolean;
  filePath: string | null;
  /** Why the chosen place can't be used. The user must be told; otherwise it counts as canceled. */
  refused?: string;
}

export interface OpenDialogOptions {
  /** Defaults to ["openFile"]. */
  properties?: ("openFile" | "multiSelections" | "openDirectory")[];
  filters?: DialogFilter[];
  /**
   * Folder in which the dialog opens. By default, this is the folder from which files were imported last. If
   * the user is to choose a folder, it is the one that was chosen last.
   */
  defaultPath?: string;
}

export interface OpenDialogReply {
  canceled: boolean;
  filePaths: string[];
  /** Why the chosen folder can't be used. The user must be told; otherwise it counts as canceled. */
  refused?: string;
}

export interface WriteFileOptions {
  /** True appends the bytes to the file; otherwise the bytes replace its content. */
  append?: boolean;
  /**
   * For a file that is written in several calls: false while more calls follow, true on the last call. The chunks are
   * collected in a temporary file beside the target, which replaces the target after the last call. Until then, and
   * after any failure, the old file stays whole. If `last` is omitted, each call writes straight into the target.
   */
  last?: boolean;
}

export interface OpenExternalReply {
  ok: boolean;
  url?: string;
  error?: string;
}

/** A change to a stored project. The host applies the whole change or nothing of it. */
export interface LibraryChange {
  /**
   * The page's summary of the project, such as its name, which the page can read without opening the project's files.
   */
  note?: unknown;
  /**
   * Names of the existing files to keep; all other existing files are deleted. If `keep` is omitted, all existing
   * files stay, and `note` is ignored.
   */
  keep?: string[];
  /** The new files in the order in which their contents follow one another in the sent bytes. */
  files: { name: string; size: number }[];
}

/** A part of long files that the page sends in several parts. */
export interface PartOfFiles {
  /** All these files, in the order in which their contents follow one another in the parts. */
  files: LibraryChange["files"];
  isFirst: boolean;
  isLast: boolean;
}

/** Free and total space, in bytes, on the disk that holds the library. */
export interface LibraryRoom {
  free: number;
  total: number;
}

/**
 * The host's storage for one kind of data of the page, for example for projects. Each entry, such as one project, has
 * an id, several files and a `note`, which is the page's own summary of the entry.
 */
export interface HostLibrary {
  /** Returns the page's own summaries of all stored entries, for example the names and dates of all projects. */
  list(): Promise<unknown[]>;
  /**
   * Returns the paths of the disk folders that `list` leaves out, because their table of contents can't be read. The
   * host deletes nothing in these folders.
   */
  damaged?(): Promise<string[]>;
  /** Returns the page's own summary of a stored entry, such as a project, or undefined if the entry doesn't exist. */
  note(id: string): Promise<unknown>;
  /**
   * Returns the named files of a stored entry, such as a project. Names that the entry doesn't have are left out. The
   * files stay readable until the page is reloaded, even if the entry is changed.
   */
  files(id: string, names: readonly string[]): Promise<Record<string, File>>;
  write(id: string, change: Omit<LibraryChange, "files">, files: ReadonlyMap<string, Blob>): Promise<true>;
  /**
   * Adds long files to a stored entry. The entry contains them when the last part has been sent. If the page can't send
   * all parts, it must call `giveUpParts`, so that the parts don't take up space.
   */
  writePart(id: string, part: PartOfFiles, bytes: BufferSource): Promise<true>;
  giveUpParts(): Promise<true>;
  remove(id: string): Promise<true>;
  room(): Promise<LibraryRoom>;
}

/** A backup copy of a project, made by an earlier version of the program. */
export interface KeptProject {
  id: string;
  /** Time of the last write, in milliseconds since 1970. */
  at: number;
}

export interface HostSettings {
  lastImportDir?: string;
  lastExportDir?: string;
  lastOutputDir?: string;
  [key: string]: unknown;
}

export interface HostInfo {
  name: string;
  version: string;
  /** Absolute path of the program's data folder for this user. */
  userData: string;
  host: string;
  engine: string;
  /** State of each graphics feature of the browser, by the feature's name. */
  gpu: Record<string, string>;
}

/** Text of the question that the user is asked before the page closes. */
export interface LeaveReason {
  message: string;
  detail: string;
}

/**
 * The page's interface to the operating system. If the host fails, the returned promise rejects. Optional members are
 * missing on machines that can't serve them; the page then does what it does in a plain browser.
 *
 * The host accepts only paths that the user chose in a dialog or passed to the program, in this run or an earlier
 * one. Choosing a folder also allows the files directly inside it.
 */
export interface SvlNative extends CaptureBridge, Partial<RegionBridge> {
  readonly isDesktopHost: true;
  saveDialog?(options?: SaveDialogOptions): Promise<SaveDialogReply>;
  openDialog?(options?: OpenDialogOptions): Promise<OpenDialogReply>;
  writeFile(path: string, bytes: Blob | BufferSource, options?: WriteFileOptions): Promise<true>;
  /** Creates a folder inside a chosen folder and allows writing files into it. An existing folder is no error. */
  makeFolder?(path: string): Promise<true>;
  /**
   * Writes a new file into the user's Downloads folder. Returns the file's name, which has a number added if `name`
   * was taken.
   */
  download?(name: string, bytes: Blob): Promise<string>;
  /** Reads the whole file into memory; use `fileAt` for files that may be large. */
  readFile(path: string): Promise<Uint8Array<ArrayBuffer>>;
  /**
   * Returns the file on disk as a `File`, which reads from the disk on demand. The `File` becomes unreadable once the
   * file on disk changes: call `fileAt` again after writing to the path.
   */
  fileAt(path: string): Promise<File>;
  /**
   * The user's projects. The host stores them because the browser may delete its own storage when the disk is full.
   */
  library?: HostLibrary;
  /** The characters, objects and media that all projects share. */
  characters?: HostLibrary;
  /**
   * Copies of values from the browser's `localStorage`. The browser writes `localStorage` to disk only after a delay,
   * so a power cut could lose the latest values.
   */
  values?: HostLibrary;
  /**
   * Backup copies that earlier versions made of projects in the browser's storage. `id` is the project's id in that
   * storage.
   */
  kept?: {
    /** Returns the backup copies of projects, newest first. */
    list(): Promise<KeptProject[]>;
    read(id: string): Promise<File>;
    forget(id: string): Promise<true>;
  };
  /**
   * Returns the project files that the user opened with the program before the page was ready, and empties the list.
   * Later files are reported to the `onOpenFile` callback.
   */
  pendingFiles(): Promise<string[]>;
  onOpenFile(callback: (path: string) => void): void;
  /**
   * Sets the functions that the host calls when the user closes the window. `saveAll` saves the project. If `saveAll`
   * resolves to true within 5 seconds, the window closes; otherwise the host asks the user whether to close anyway.
   *
   * `extraText` returns a sentence to add to this question, or "". `otherQuestion` returns a different question if
   * something else than the project would be lost, such as a running export.
   */
  onLeave?(
    saveAll: () => Promise<boolean>,
    extraText?: () => string,
    otherQuestion?: () => Promise<LeaveReason | undefined>,
  ): void;
  getSettings(): Promise<HostSettings>;
  setSetting(key: string, value: unknown): Promise<HostSettings>;
  info(): Promise<HostInfo>;
  openExternal(url?: string): Promise<OpenExternalReply>;
  devtools?(): Promise<true>;
  reload(): Promise<true>;
  fullscreen(): Promise<true>;
}

declare global {
  /** Undefined in a plain browser; set only in the desktop window. */
  var svlNative: SvlNative | undefined;
}
