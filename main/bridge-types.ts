/**
 * What the page and the desktop host agree on. Types only: the page reaches the bridge through the global
 * `svlNative` and imports nothing from the host.
 */

import type { CaptureBridge, RegionBridge } from "./capture-types";

export type * from "./capture-types";

export interface DialogFilter {
  name: string;
  /** Without dots; "*" stands for every file. */
  extensions: string[];
}

export interface SaveDialogOptions {
  /** A file name, or an absolute path to start from. */
  defaultPath?: string;
  filters?: DialogFilter[];
}

export interface SaveDialogReply {
  canceled: boolean;
  filePath: string | null;
}

export interface OpenDialogOptions {
  /** ["openFile"] when absent. */
  properties?: ("openFile" | "multiSelections" | "openDirectory")[];
  filters?: DialogFilter[];
  /** Where the choice of a folder starts. */
  defaultPath?: string;
}

export interface OpenDialogReply {
  canceled: boolean;
  filePaths: string[];
}

export interface WriteFileOptions {
  /** Adds the bytes to the end of the file; otherwise they replace its content. */
  append?: boolean;
  /**
   * For a file written in several calls: false while more follow, true on the last one (also when it is the
   * only one). The chunks gather beside the file and take its place with the last one, so until then, and
   * after any failure, the old file is whole. Without it each call writes straight into the file.
   */
  last?: boolean;
}

export interface OpenExternalReply {
  ok: boolean;
  url?: string;
  error?: string;
}

/** A change of a stored project: all of it happens or nothing. */
export interface LibraryChange {
  /** What the page wants to know of the project without reading its files. */
  note?: unknown;
  /**
   * Names of the files that stay as they are; those named nowhere go. Without it the change only adds files to a
   * project that is there, and the note stays as well.
   */
  keep?: string[];
  /** The new files, one behind the other in the bytes. */
  files: { name: string; size: number }[];
}

/** Bytes on the disk that holds the library. */
export interface LibraryRoom {
  free: number;
  total: number;
}

/** What the host keeps for the page: things of several files each, with a note of the page's about them. */
export interface HostLibrary {
  /** The notes of all of them. */
  list(): Promise<unknown[]>;
  /** Folders of things that are so damaged that the lists can't name them. Nothing in them is touched. */
  damaged?(): Promise<string[]>;
  /** Undefined when there is no such thing. */
  note(id: string): Promise<unknown>;
  /** Without those that it doesn't have. They stay readable while the page lives. */
  files(id: string, names: readonly string[]): Promise<Record<string, File>>;
  write(
    id: string,
    change: Omit<LibraryChange, "files">,
    files: ReadonlyMap<string, Blob>,
    signal?: AbortSignal,
  ): Promise<true>;
  remove(id: string): Promise<true>;
  room(): Promise<LibraryRoom>;
}

/** A copy of a project that the host holds. */
export interface KeptProject {
  id: string;
  /** When it was written, in milliseconds. */
  at: number;
}

export interface HostSettings {
  lastImportDir?: string;
  lastExportDir?: string;
  [key: string]: unknown;
}

export interface HostInfo {
  name: string;
  version: string;
  /** The data folder of this user. */
  userData: string;
  host: string;
  engine: string;
  /** State of each graphics feature of the web engine. */
  gpu: Record<string, string>;
}

/** What the user is asked before leaving. */
export interface LeaveReason {
  message: string;
  detail: string;
}

/**
 * The page's only way to the system. A failure in the host rejects the promise. Members marked optional are
 * absent where this machine cannot serve them: the page then uses what it does in a plain browser.
 * Paths are usable only when the user chose them in a dialog or handed them to the program, in this run or an
 * earlier one; a chosen folder stands for the files directly inside it.
 */
export interface SvlNative extends CaptureBridge, Partial<RegionBridge> {
  readonly isDesktopHost: true;
  saveDialog?(options?: SaveDialogOptions): Promise<SaveDialogReply>;
  openDialog?(options?: OpenDialogOptions): Promise<OpenDialogReply>;
  writeFile(path: string, bytes: Blob | BufferSource, options?: WriteFileOptions): Promise<true>;
  /** Makes a folder inside a chosen one, where files can be written then; one that is there already will do. */
  makeFolder?(path: string): Promise<true>;
  /** Writes a new file into the user's folder for downloads; answers the name that it got there. */
  download?(name: string, bytes: Blob): Promise<string>;
  /** The whole content; for anything that may be large use `fileAt`. */
  readFile(path: string): Promise<Uint8Array<ArrayBuffer>>;
  /**
   * The file on disk as a file object that is read piecewise. Like every such object it stops being readable
   * once the file changes: ask for a new one after writing to the path.
   */
  fileAt(path: string): Promise<File>;
  /** The user's projects as files of the host: the browser may throw its own storage away. */
  library?: HostLibrary;
  /** In the same way the characters, objects and media that all projects share. */
  characters?: HostLibrary;
  /** And single values that the page must not lose when it ends without a warning. */
  values?: HostLibrary;
  /** Copies that earlier versions made of projects in the browser's storage, by the ids of the page's library. */
  kept?: {
    /** The newest one first. */
    list(): Promise<KeptProject[]>;
    read(id: string): Promise<File>;
    forget(id: string): Promise<true>;
  };
  /** The project files waiting for the page; the list is emptied. From then on files arrive by `onOpenFile`. */
  pendingFiles(): Promise<string[]>;
  onOpenFile(callback: (path: string) => void): void;
  /**
   * Asked when the page held back its leaving, before the user is. The page stores what it can; answering true
   * lets it go without a question. The user is asked when the answer takes longer than a few seconds; `rest` adds a
   * sentence on what would be lost then, or nothing. `reason` tells of work that is about something else than the
   * project's changes, which the usual question is about.
   */
  onLeave?(ready: () => Promise<boolean>, rest?: () => string, reason?: () => LeaveReason | undefined): void;
  getSettings(): Promise<HostSettings>;
  setSetting(key: string, value: unknown): Promise<HostSettings>;
  info(): Promise<HostInfo>;
  openExternal(url?: string): Promise<OpenExternalReply>;
  devtools?(): Promise<true>;
  reload(): Promise<true>;
  fullscreen(): Promise<true>;
}

declare global {
  /** Present only in the desktop window. */
  var svlNative: SvlNative | undefined;
}
