import type { LibraryMediaRecord, LibraryProjectMeta, StorageFigures } from "../api";
import type { DocumentText } from "../text/document";

/** What becomes of one project. */
export interface ShelfChange {
  /** Null takes the project away. Of its files, those stay that this names. */
  meta: LibraryProjectMeta | null;
  /** The document; without it, the stored one stays. */
  text?: string | DocumentText;
  /** A whole package in place of document and media. */
  pack?: Blob;
  /** New or changed files by media key. */
  files?: ReadonlyMap<string, LibraryMediaRecord>;
}

/** Where the library's projects lie. */
export interface Shelf {
  list(): Promise<LibraryProjectMeta[]>;
  /** Folders of projects that are so damaged that nobody can open them. */
  damaged?(): Promise<string[]>;
  get(id: string): Promise<LibraryProjectMeta | undefined>;
  text(id: string): Promise<string | undefined>;
  pack(id: string): Promise<Blob | undefined>;
  /** The files of these media keys, as far as they are there. */
  files(id: string, keys: readonly string[]): Promise<Map<string, LibraryMediaRecord>>;
  /** Does what takes long for a change with this text, of which nothing may come between its decision and its end. */
  prepare?(text: DocumentText): Promise<unknown>;
  /**
   * Changes a project as a whole or not at all. `decide` gets its entry as it is now, which another window may have
   * changed; null leaves it alone. Answers whether anything was changed.
   */
  change(id: string, decide: (found: LibraryProjectMeta | undefined) => ShelfChange | null): Promise<boolean>;
  /**
   * Stores files that the project's entry names already, while other changes are stored: a film takes its time. They
   * take the place of those with the same keys once they are whole.
   */
  add(id: string, files: ReadonlyMap<string, LibraryMediaRecord>, signal?: AbortSignal): Promise<void>;
  storage(): Promise<StorageFigures>;
}
