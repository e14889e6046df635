import { App } from "../../core/app";
import type { ProjectFileApi } from "../../core/ports";
import type { Composition, Layer, MediaItem } from "../../core/records";
import type { ZipEntryInfo } from "../../engine/zip/api";
import type { CompItem } from "../../model/media-item";
import type { ProjectJSON } from "../../model/project/api";
import type { NativeFileTarget } from "../../shell/files/api";

/** Where "save" writes without asking: a file on disk of the desktop host, or one of the browser's own handles. */
export type ProjectTarget = NativeFileTarget | FileSystemFileHandle;

/** Where a medium lies in the package. */
export interface PackageMediaEntry {
  /** Media id. */
  id: string;
  /** Entry name. */
  name: string;
  mime: string;
  offset: number;
  size: number;
}

export interface BuiltPackage {
  blob: Blob;
  entries: ZipEntryInfo[];
  mediaEntries: PackageMediaEntry[];
  /** `App.state.revision` of the document inside: a higher one since then means that it lacks newer changes. */
  revision: number;
}

/** The `package` field of a saved document; no reader checks it. */
export interface PackageInfo {
  format: "svl";
  version: 1;
  app: string;
  /** A copy kept by the project library. */
  library?: true;
}

/**
 * Whether a saver that acts by itself may begin. "no": a project file is being written or opened, or an export
 * runs; it leaves this turn out. "later": the user plays, draws or drags; it asks again soon.
 */
export type SaveTurn = "yes" | "later" | "no";

export interface ProgressBox {
  /** Aborted when the user gives up, where that was offered. */
  signal: AbortSignal;
  /** Without a text the last one stays. */
  set(fraction: number, text?: string): void;
  close(): void;
}

export interface MergeResult {
  compId: string;
  name: string;
  comp: Composition;
  /** Compositions that came in. */
  count: number;
  /** From the ids in the file to those in the project. */
  cidMap: Map<string, string>;
  idMap: Map<string, string>;
}

declare module "../../core/ports" {
  interface ProjectFileApi {
    /** The file that the next save writes; null: it asks. */
    handle: ProjectTarget | null;
    /** A save or an open runs. Both answer false at once meanwhile. */
    busy(): boolean;
    /** The one answer to who may save now. */
    turn(): SaveTurn;
    /**
     * Resolves once the saved pictures of all drawings have arrived. Wait for it before `Project.toJSON()`:
     * a drawing painted on while its old picture loads would be saved without it. `buildPackage` does.
     */
    settled(): Promise<void>;
    /**
     * The open project as one file; changes nothing in it. The media of the ids in `without` are written as
     * missing: one that can't be read would make the whole package fail.
     */
    buildPackage(
      onProgress?: (fraction: number, name: string) => void,
      options?: { without?: ReadonlySet<string> },
    ): Promise<BuiltPackage>;
    /** Media of a package are copied into memory: some tablets play slices of files without sound. */
    materializeMedia(): boolean;
    /**
     * Opens a package or an old plain document; `handle` becomes the target of the next save. For a package in
     * memory pass `new File([blob], name)`. It reports failures itself; the open project is then as it was.
     * `beside`: what belongs into the package but lies elsewhere, by entry names, as the project library has it.
     */
    openFile(file: File, handle?: ProjectTarget | null, beside?: ReadonlyMap<string, Blob>): Promise<boolean>;
    relink(): Promise<void>;
    /** The media whose files cannot be read any more. */
    checkMedia(): Promise<MediaItem[]>;
    /** Gives unreadable media another copy of their files, where there is one; answers those without. */
    rescueMedia(): Promise<MediaItem[]>;
    /** `canStop`: the user may give up; the work then has to ask `signal`. */
    progress(title: string, canStop?: boolean): ProgressBox;
    handleSvl(file: File, options?: Record<string, unknown>): Promise<unknown>;
    importAsComp(file: File, options?: Record<string, unknown>): Promise<CompItem>;
    mergeComps(
      json: ProjectJSON,
      media: ReadonlyMap<string, string>,
      options?: { name?: string },
    ): MergeResult;
    /** Hangs the layer and its shapes on the skeletons that `ids` names for theirs; others stay. */
    remapBoneRefs(layer: Layer, ids: ReadonlyMap<string, string>): void;
  }
}

declare module "../../core/events" {
  interface Events {
    /** The project has reached a file; without a target it was downloaded. */
    "project:saved": { target: ProjectTarget | null; name: string; revision: number };
  }
}

export const ProjectFile = {} as ProjectFileApi;
App.ProjectFile = ProjectFile;
