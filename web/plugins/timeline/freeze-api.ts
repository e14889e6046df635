import { App } from "../../core/app";
import type { Layer } from "../../core/records";

export interface FreezeFrameApi {
  /** Seconds that a new freeze frame lasts. */
  getDuration(): number;
  setDuration(seconds: number): void;
  /** Holds the film clip's picture at `t` and pushes what follows it later. Runs inside an edit. */
  apply(layer: Layer, t: number, duration?: number): Layer;
}

declare module "../../core/app" {
  interface Namespaces {
    FreezeFrame: FreezeFrameApi;
  }
}

export const FreezeFrame = {} as FreezeFrameApi;
App.FreezeFrame = FreezeFrame;
