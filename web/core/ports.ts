import type { Composition } from "./records";

/**
 * Namespaces of the last folders that earlier ones call through `App`. Each owner adds its members with
 * `declare module "…/core/ports" { interface ViewerApi { … } }`.
 */
export interface ViewerApi {
  /** The composition on show: the parent while a nested one is edited in place. */
  dispComp(): Composition | null;
}

/** The library of stored projects. Absent where the program runs without it. */
export interface ProjectsApi {
  /** Stores the open project and shows the home screen. */
  back(): Promise<unknown>;
}

declare module "./app" {
  interface Namespaces {
    Viewer: ViewerApi;
    Projects: ProjectsApi;
  }
}
