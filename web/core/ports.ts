import type { Composition } from "./records";

export interface SavedView {
  zoom: number;
  /** The composition point at the centre of the view. */
  cx: number;
  cy: number;
  fit: boolean;
}

/**
 * Namespaces of the last folders that earlier ones call through `App`. Each owner adds its members with
 * `declare module "…/core/ports" { interface ViewerApi { … } }`. What is asked of a feature stands beside who asks.
 */
export interface ViewerApi {
  /** The composition on show: the parent while a nested one is edited in place. */
  dispComp(): Composition | null;
  /** Zoom and place of every composition shown so far, for the saved document. */
  exportViews(): Record<string, SavedView> | undefined;
  /** Forgets all views and takes the saved ones. */
  resetViews(saved?: Record<string, SavedView>): void;
  /** Redraws the tool's handles, selections and guides over the picture. */
  drawOverlay(): void;
}

/** Saving and opening project files. */
export interface ProjectFileApi {
  /** True when written; false when cancelled or failed, which it reports itself. `retry`: give up after this one. */
  save(asNew?: boolean, retry?: boolean): Promise<boolean>;
  open(): Promise<unknown>;
}

/** The library of stored projects. Earlier folders ask whether it is there: the editor also runs without it. */
export interface ProjectsApi {
  /** False where the page has no database, the user switched the library off, or a machine drives the page. */
  enabled(): boolean;
  /** Stores the open project and starts a new one. False when the user kept the open one. */
  create(): Promise<boolean>;
  /** Stores the open project and shows the home screen. */
  back(): Promise<unknown>;
  /** Gives media whose files can't be read any more the library's copies; answers the ids that it could help. */
  recoverMedia(ids: readonly string[]): Promise<string[]>;
}

declare module "./app" {
  interface Namespaces {
    Viewer: ViewerApi;
    Projects: ProjectsApi;
    ProjectFile: ProjectFileApi;
  }
}
