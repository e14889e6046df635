import { App } from "../../core/app";
import type { Layer } from "../../core/records";

export interface DrawingMergeApi {
  /** Whether the layers can be merged now. Without `layers`, checks the selected drawings. */
  can(layers?: readonly Layer[]): boolean;
  /** Merges the layers into one drawing that looks like them at the playhead. Returns null if that isn't possible. */
  merge(layers?: readonly Layer[]): Layer | null;
}

declare module "../../core/app" {
  interface Namespaces {
    DrawingMerge: DrawingMergeApi;
  }
}

export const DrawingMerge = {} as DrawingMergeApi;
App.DrawingMerge = DrawingMerge;
