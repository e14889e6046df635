import { App } from "../../core/app";
import type { ProjectFileApi } from "../../core/ports";
import type { Composition, Layer, MediaItem } from "../../core/records";
import type { ZipEntryInfo } from "../../engine/zip/api";
import type { CompItem } from "../../model/media-item";
import type { ProjectJSON } from "../../model/project/api";
import type { NativeFileTarget } from "../../shell/files/api";

/**
 * The file that "save" overwrites without asking: a path on the disk in the desktop window, or a file handle in a
 * browser.
 */
export type ProjectTarget = NativeFileTarget | FileSystemFileHandle;

/** Position of one media file inside a project package. */
export interface PackageMediaEntry {
  id: string;
  /** Name of the file inside the package. */
  name: string;
  mime: string;
  offset: number;
  size: number;
}

export interface BuiltPackage {
  blob: Blob;
  entries: ZipEntryInfo[];
  mediaEntries: PackageMediaEntry[];
  /**
   * `App.state.revision` when the document was written. If the revision is higher now, the package lacks the newest
   * changes.
   */
  revision: number;
}

/** The `package` field of a saved document. No code reads or checks it when opening. */
export interface PackageInfo {
  format: "svl";
  version: 1;
  app: string;
  /** True in documents that the project library stores. Absent in project files that the user saves. */
  library?: true;
}

/**
 * Whether an automatic save may start now.
 *
 * "no": a project file is being saved or opened, or an export is running; skip this save.
 *
 * "later": the user is playing, drawing or dragging; ask again soon.
 */
export type SaveTurn = "yes" | "later" | "no";

export interface ProgressBox {
  /** Aborted when the user clicks the Cancel button of the progress box. */
  signal: AbortSignal;
  /** Omit `text` to keep the text that is shown now. */
  set(fraction: number, text?: string): void;
  /** Shows or hides the Cancel button. Hide it while the work can't be cancelled. */
  showCancel(visible: boolean): void;
  close(): void;
}

export interface MergeResult {
  compId: string;
  name: string;
  comp: Composition;
  /** Number of compositions that were imported. */
  count: number;
  /** Maps composition ids in the imported file to the new ids in the project. */
  cidMap: Map<string, string>;
  /** Maps layer ids in the imported file to the new ids in the project. */
  idMap: Map<string, string>;
}

declare module "../../core/ports" {
  interface ProjectFileApi {
    /** The file that the next save overwrites; null: the next save asks for a file. */
    handle: ProjectTarget | null;
    /**
     * Whether a project is being saved or opened. Until this has finished, every other call of `save` or `open`
     * returns false at once.
     */
    busy(): boolean;
    /** Returns "yes" if an automatic save may start now. Call this before each automatic save. */
    turn(): SaveTurn;
    /**
     * Resolves once the saved pictures of all drawings have loaded. Wait for this before `Project.toJSON()`: a
     * drawing that is painted on while its old picture loads would be saved without the old picture. `buildPackage`
     * waits by itself.
     */
    settled(): Promise<void>;
    /**
     * Builds one file with the open project and its media, without changing the project. Media ids in `without` are
     * marked as missing: a single unreadable medium would make the whole package fail.
     */
    buildPackage(
      onProgress?: (fraction: number, name: string) => void,
      options?: { without?: ReadonlySet<string> },
    ): Promise<BuiltPackage>;
    /**
     * Whether media are copied into memory when a project package is opened. Some tablets play a film without sound
     * if the film is read directly from the package.
     */
    materializeMedia(): boolean;
    /**
     * Opens a project package or an old .json document.
     *
     * `handle`: the file that the next save overwrites.
     *
     * `beside`: files that belong to the package but are stored outside it, by their names in the package; the
     * project library keeps media this way.
     *
     * Failures are shown to the user; the open project then stays unchanged. For a package in memory, pass `new
     * File([blob], name)`.
     */
    openFile(file: File, handle?: ProjectTarget | null, beside?: ReadonlyMap<string, Blob>): Promise<boolean>;
    relink(): Promise<void>;
    /** Returns the media whose files can't be read any more. */
    checkMedia(): Promise<MediaItem[]>;
    /**
     * Looks for other copies of unreadable media files and uses them. Returns the media for which no copy was found.
     * `quietly`: don't tell the user about copies that were found. Set this if the files are unreadable only because
     * the program itself has replaced them.
     */
    rescueMedia(quietly?: boolean): Promise<MediaItem[]>;
    /** Shows a progress box. `canStop` adds a Cancel button; the work then has to check `signal`. */
    progress(title: string, canStop?: boolean): ProgressBox;
    /**
     * Opens a project file (.kivrel or .svl), or imports it into the open project as a composition. Opens the file if
     * `options.choice` is "open" or, without a choice, if `options.openAsProject` is true.
     */
    handleSvl(file: File, options?: Record<string, unknown>): Promise<unknown>;
    importAsComp(file: File, options?: Record<string, unknown>): Promise<CompItem>;
    mergeComps(
      json: ProjectJSON,
      media: ReadonlyMap<string, string>,
      options?: { name?: string },
    ): MergeResult;
    /**
     * Replaces skeleton ids in the layer and its shapes by those that `ids` maps them to. Ids that `ids` doesn't
     * contain stay.
     */
    remapBoneRefs(layer: Layer, ids: ReadonlyMap<string, string>): void;
  }
}

declare module "../../core/events" {
  interface Events {
    /** The project was written to a file; `target` is null when the browser downloaded the file. */
    "project:saved": { target: ProjectTarget | null; name: string; revision: number };
  }
}

export const ProjectFile = {} as ProjectFileApi;
App.ProjectFile = ProjectFile;
