import { App } from "../../core/app";
import type { Layer } from "../../core/records";

export interface DrawingMergeApi {
  /** Whether the layers, by default the selected drawings, can become one now. */
  can(layers?: readonly Layer[]): boolean;
  /** Makes one drawing of the layers as they look at the playhead; null when that can't be done. */
  merge(layers?: readonly Layer[]): Layer | null;
}

declare module "../../core/app" {
  interface Namespaces {
    DrawingMerge: DrawingMergeApi;
  }
}

export const DrawingMerge = {} as DrawingMergeApi;
App.DrawingMerge = DrawingMerge;
