import type { Composition } from "./records";

export interface SavedView {
  zoom: number;
  /** The point of the composition at the centre of the viewer. */
  cx: number;
  cy: number;
  fit: boolean;
}

/**
 * Functions of the viewer that other folders call through `App`, because they can't import the viewer. The viewer's
 * own folder adds more members with `declare module "…/core/ports" { interface ViewerApi { … } }`.
 */
export interface ViewerApi {
  /** The composition that the viewer shows. While a nested composition is edited in place, this is the outer one. */
  dispComp(): Composition | null;
  /** The zoom and position of every composition that was shown so far, to be saved with the document. */
  exportViews(): Record<string, SavedView> | undefined;
  /** Replaces the remembered zoom and position of all compositions by the saved ones. */
  resetViews(saved?: Record<string, SavedView>): void;
  /** Redraws the handles, selections and guides over the picture. */
  drawOverlay(): void;
}

/** Saves and opens project files. */
export interface ProjectFileApi {
  /**
   * Returns true if the file was written, and false if the user cancelled or writing failed. Failures are reported to
   * the user here. Set `retry` for a second attempt: if it fails too, the user isn't offered a third one.
   */
  save(asNew?: boolean, retry?: boolean): Promise<boolean>;
  open(): Promise<unknown>;
}

/** The library of stored projects. The editor also runs without it. */
export interface ProjectsApi {
  /** False if the page has no database, the user has switched the library off, or a script controls the browser. */
  enabled(): boolean;
  /** Stores the open project and starts a new one. Returns false if the user decided to keep the open project. */
  create(): Promise<boolean>;
  /** Stores the open project and shows the home screen. */
  back(): Promise<unknown>;
  /**
   * Replaces media files that can't be read any more with copies from the library of stored projects. Returns the ids
   * of the media that were recovered, and tells the user about them unless `quietly` is set.
   */
  recoverMedia(ids: readonly string[], quietly?: boolean): Promise<string[]>;
  /**
   * Whether media files of any project are still being copied into the library. Until then, the user must not choose a
   * file in a dialog for saving: the browser would empty the chosen file at once, and this may be one of the files that
   * are being copied.
   */
  isCopying(): boolean;
  /** Waits until `isCopying` is false, or until `signal` is aborted. */
  untilAllCopied(signal?: AbortSignal): Promise<void>;
}

declare module "./app" {
  interface Namespaces {
    Viewer: ViewerApi;
    Projects: ProjectsApi;
    ProjectFile: ProjectFileApi;
  }
}
