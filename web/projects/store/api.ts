import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";

/** What the library knows of a project without reading it. */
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
  /** Keys of its media records, in the order of the media list; those of the drawings' pictures follow. */
  media: string[];
  /** Bytes of the stored file by media key. */
  msize?: Record<string, number>;
  /** What tells one picture of a drawing from another, by media key. */
  msig?: Record<string, string>;
  /** Entry name by media id. */
  assets?: Record<string, string>;
  thumb: string | null;
  ver: string;
  /** "json": document and media apart; "pkg": one whole package, until the project is first stored. */
  kind: "json" | "pkg";
  /** Changes with each save of the document: who finds another one than they know does not write over it. */
  stamp?: string;
  /** Its former stamps, when nothing but the name has changed since. */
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
  /** Free bytes of the disk that holds the library. A browser doesn't tell. */
  free?: number;
}

declare module "../../core/ports" {
  interface ProjectsApi {
    /** Id of the open project's record; null while it has none. */
    current: string | null;
    /** The user has been told that storing fails. */
    _warned: boolean;
    /** Newest first; empty when the library cannot be read. */
    list(): Promise<LibraryProjectMeta[]>;
    get(id: string): Promise<LibraryProjectMeta | undefined>;
    /**
     * Stores the open project. True: the library holds every change, and every file; a film may take minutes.
     * `force`: also an unchanged one.
     */
    save(force?: boolean): Promise<boolean>;
    /** The same without waiting for films, which follow by themselves. */
    saveDocument(force?: boolean): Promise<boolean>;
    /**
     * Call it before anything takes the open project's place. Stores it; when that fails and changes would be
     * lost, the user decides. True: go on.
     */
    putAway(question: string, yes: string): Promise<boolean>;
    /** Gives media whose files are gone their stored copies; answers the ids of those that came back. */
    recoverMedia(ids: readonly string[]): Promise<string[]>;
    /** The picture on show as a small JPEG data address; null while parts of it are missing. */
    thumb(): string | null;
    askPersist(): Promise<void>;
    storage(): Promise<StorageFigures>;
    /** A stored project as one file. */
    packageOf(id: string): Promise<{ blob: Blob; meta: LibraryProjectMeta }>;
    open(id: string): Promise<boolean>;
    rename(id: string, name: string): Promise<boolean>;
    /** The id of the copy. */
    duplicate(id: string): Promise<string | null>;
    remove(id: string): Promise<boolean>;
    /** Puts a package into the library as a project of its own. One that has its id already stays as it is. */
    takeIn(blob: Blob, known: Partial<LibraryProjectMeta>): Promise<void>;
    /** Takes over the one project that an older version for tablets kept; 1 when there was one. */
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
