import { type Ordered, OrderedList } from "../../../core/ordered";
import type { LibraryMediaRecord, LibraryProjectMeta, StorageFigures } from "../api";
import type { DocumentText } from "../text/document";

/** Something that needs stored media although no project may contain them any more, such as a backup. */
export interface MediaHolder extends Ordered {
  /**
   * Returns the keys of those media that must not be deleted. If this fails, nothing is deleted. `isSpaceShort`: there
   * is too little space for the user's next changes, so only media without which the open project would be incomplete
   * may stay.
   */
  held(keys: readonly string[], isSpaceShort: boolean): Promise<readonly string[]>;
}

/**
 * Only asked before media are deleted from the browser's database. The desktop program doesn't need this, because its
 * backups contain all their media.
 */
export const mediaHolders = new OrderedList<MediaHolder>("Giữ media");

/**
 * When a newer file replaces a stored one that a backup still needs, the old file is kept under another key. Returns
 * this key. `size`: its size in bytes, which tells several replaced files of one medium apart.
 */
export const replacedKey = (key: string, size: number): string => `${key}|${size}`;

/** A change of one stored project. */
export interface StoredProjectChange {
  /**
   * New description of the project; null deletes the project. Files that the description doesn't name are deleted.
   */
  meta: LibraryProjectMeta | null;
  /** The new document; if omitted, the stored one stays. */
  text?: string | DocumentText;
  /** A whole project package, stored in place of a document and media. */
  pack?: Blob;
  /** New or changed files by media key. */
  files?: ReadonlyMap<string, LibraryMediaRecord>;
}

/**
 * Reads and writes the projects of the library. There is one implementation for files on the disk, and one for the
 * browser's database.
 */
export interface ProjectStorage {
  list(): Promise<LibraryProjectMeta[]>;
  /** Like `list`, but throws if some of the projects can't be read now. These projects aren't lost. */
  listAll?(): Promise<LibraryProjectMeta[]>;
  /** Returns the folders of projects that are too damaged to be opened. */
  damaged?(): Promise<string[]>;
  get(id: string): Promise<LibraryProjectMeta | undefined>;
  /** Returns the project's document as JSON. Undefined if the project is stored as a single package file. */
  text(id: string): Promise<string | undefined>;
  /** Returns the package file with the document and all media. Undefined if they are stored separately. */
  pack(id: string): Promise<Blob | undefined>;
  /** Returns the files with these media keys. Missing files are left out. */
  files(id: string, keys: readonly string[]): Promise<Map<string, LibraryMediaRecord>>;
  /**
   * Optional: does the slow part of storing a document in advance. Call this before a `change` that stores the same
   * document, so that the `change` takes little time.
   */
  prepare?(text: DocumentText): Promise<unknown>;
  /**
   * Changes a project completely or not at all. `decide` receives the current description, which another window may
   * have changed, and returns the change; null changes nothing. Returns whether anything was changed.
   */
  change(
    id: string,
    decide: (found: LibraryProjectMeta | undefined) => StoredProjectChange | null,
  ): Promise<boolean>;
  /**
   * Stores large media files after the project itself was saved. The project's description must already list their
   * keys. Other changes can be stored meanwhile. A file replaces an older one with the same key only when it is
   * complete.
   */
  add(id: string, files: ReadonlyMap<string, LibraryMediaRecord>): Promise<void>;
  /** Returns those of the keys whose files a backup needs. Missing if this storage has no such files. */
  held?(keys: readonly string[]): Promise<readonly string[]>;
  /**
   * Makes room for the user's next changes: deletes all files that no project contains, even if a backup needs them.
   * Missing if this storage keeps no files for backups.
   */
  clearHeld?(): Promise<void>;
  storage(): Promise<StorageFigures>;
}
