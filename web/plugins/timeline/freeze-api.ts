import { App } from "../../core/app";
import type { Layer } from "../../core/records";

export interface FreezeFrameApi {
  /** Duration of new freeze frames in seconds. */
  getDuration(): number;
  setDuration(seconds: number): void;
  /**
   * Inserts a freeze frame into a video clip at the time `t`, and moves the later clips to the right. Call this
   * inside an edit.
   */
  apply(layer: Layer, t: number, duration?: number): Layer;
}

declare module "../../core/app" {
  interface Namespaces {
    FreezeFrame: FreezeFrameApi;
  }
}

export const FreezeFrame = {} as FreezeFrameApi;
App.FreezeFrame = FreezeFrame;
