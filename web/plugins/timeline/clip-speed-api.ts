import { App } from "../../core/app";
import type { Layer } from "../../core/records";

export interface VideoSpeedApi {
  /**
   * Changes a clip's speed. The clip still shows the same part of its file, and later clips on its row move. Call
   * this inside an edit.
   */
  setSpeed(layer: Layer, speed: number): void;
  /** Reverses the part of the file that the clip shows. Call this inside an edit. */
  setReverse(layer: Layer, on: boolean): void;
  /** Changes speed and direction as one undo step. Null or undefined leaves a value unchanged. */
  apply(layers: readonly Layer[], speed?: number | null, reverse?: boolean): void;
}

declare module "../../core/app" {
  interface Namespaces {
    VideoSpeed: VideoSpeedApi;
  }
}

export const VideoSpeed = {} as VideoSpeedApi;
App.VideoSpeed = VideoSpeed;
