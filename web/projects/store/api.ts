import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import type { ProjectTarget } from "../file/api";

/** Short description of a stored project. The list of projects shows it without reading the documents. */
export interface LibraryProjectMeta {
  id: string;
  name: string;
  created: number;
  modified: number;
  duration: number;
  width?: number;
  height?: number;
  fps?: number;
  layers: number;
  size: number;
  /** Keys of the stored files: media in the order of the media list, then pictures of drawings. */
  media: string[];
  /** Size in bytes of each stored file, by the file's key in the library. */
  msize?: Record<string, number>;
  /**
   * Signature of each drawing's picture, by the picture's key in the library. A changed signature means that the
   * picture must be stored again.
   */
  msig?: Record<string, string>;
  /** Name of each medium's file in a project package, by media id. */
  assets?: Record<string, string>;
  thumb: string | null;
  ver: string;
  /**
   * "json": document and media are stored separately; "pkg": stored as one package, until the project is saved for
   * the first time.
   */
  kind: "json" | "pkg";
  /**
   * A text that changes with each save. Before a window overwrites the project, it compares this text with the one
   * that it has read or written last. If they differ, another window has saved the project meanwhile.
   */
  stamp?: string;
  /**
   * Earlier values of `stamp`, a text that changes with each save. When a window only renames the project, it adds
   * the old value here. Another window that still knows the old value may then overwrite the project.
   */
  before?: string[];
}

export interface LibraryMediaRecord {
  blob: Blob;
  asset: string;
  mime: string;
  size: number;
}

export interface StorageFigures {
  usage: number;
  quota: number;
  persisted: boolean;
  /** Free bytes on the disk that contains the library; undefined in a browser, which doesn't report them. */
  free?: number;
}

/**
 * What has become of an attempt to store the open project.
 *
 * "stored": the library has every change of its document.
 *
 * "nothing to store": the project is new and empty.
 *
 * "not now": a project file is being saved or opened, or an export is running. The next attempt may succeed.
 *
 * "failed": the library can't store the project, because it is switched off or has no space left, for example.
 */
export type StoreResult = "stored" | "nothing to store" | "not now" | "failed";

declare module "../../core/ports" {
  interface ProjectsApi {
    /** Id of the open project in the library; null if it was never stored. */
    current: string | null;
    /** Whether the user has been told that storing fails. */
    _warned: boolean;
    /** Returns all stored projects, newest first; an empty list if the library can't be read. */
    list(): Promise<LibraryProjectMeta[]>;
    get(id: string): Promise<LibraryProjectMeta | undefined>;
    /**
     * Stores the open project and its media, which can take minutes. Returns true if the library then contains every
     * change and every file. `force` saves even an unchanged project.
     */
    save(force?: boolean): Promise<boolean>;
    /** Like `save`, but doesn't wait for large media files, which are copied in the background. */
    saveDocument(force?: boolean): Promise<StoreResult>;
    /**
     * Stores the open project before another one replaces it. If a job is running, or if storing fails and changes would
     * be lost, asks the user. Returns true if the project may be replaced.
     */
    putAway(question: string, yes: string): Promise<boolean>;
    /**
     * Returns the viewer's picture as a small JPEG (a data URL); null while parts of the picture are still loading.
     */
    thumb(): string | null;
    askPersist(): Promise<void>;
    storage(): Promise<StorageFigures>;
    /** Returns a stored project as one file. `absent`: the media that this file lacks. */
    packageOf(id: string): Promise<{ blob: Blob; meta: LibraryProjectMeta; absent: { name: string }[] }>;
    open(id: string): Promise<boolean>;
    /**
     * Returns the file to which the open project was saved last, or from which it was opened, also in earlier sessions.
     * Null if there is none.
     */
    lastFile(): Promise<ProjectTarget | null>;
    /**
     * Returns the name of the file to which each project was saved last, also for projects that the user has deleted from
     * the library.
     */
    fileNames(): Promise<string[]>;
    /**
     * Waits until the library has copied all media files that it can get, also those that the open project was missing,
     * or until `signal` is aborted.
     */
    untilComplete(signal?: AbortSignal): Promise<void>;
    /**
     * Call this before the open project replaces a project file. The file may contain films of any project that the
     * library still lacks. Waits until the library has copied those that the new file won't contain, or until `signal` is
     * aborted. If one of them can't be copied, returns why the file must stay; otherwise returns an empty text.
     */
    reasonToKeep(target: ProjectTarget, signal?: AbortSignal): Promise<string>;
    /**
     * Whether the library contains all of the open project: every change and every medium. Otherwise its project file may
     * be the only copy of a part.
     */
    isComplete(): boolean;
    /**
     * Stores which file the open project belongs to, and how to recognise the project's media in this file. Later
     * sessions need this. If the program has decided not to write to this file any more, for example because it is
     * damaged, stores that too.
     */
    noteFile(): Promise<void>;
    rename(id: string, name: string): Promise<boolean>;
    /** Returns the id of the copy. */
    duplicate(id: string): Promise<string | null>;
    remove(id: string): Promise<boolean>;
    /**
     * Stores a package as a new project. If the library already has a project with the package's id, that one stays
     * unchanged.
     */
    takeIn(blob: Blob, known: Partial<LibraryProjectMeta>): Promise<void>;
    /** Imports the single project that an older version for tablets has saved. Returns 1 if there was one. */
    migrate(): Promise<0 | 1>;
  }
}

declare module "../../core/events" {
  interface Events {
    "projects:saved": LibraryProjectMeta;
    "projects:removed": { id: string };
  }
}

export const Projects = {} as ProjectsApi;
App.Projects = Projects;
