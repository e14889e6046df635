import { App } from "../../core/app";
import type { Layer } from "../../core/records";

export interface VideoSpeedApi {
  /** Keeps the stretch of the file that the clip uses; later clips of its row follow. Runs inside an edit. */
  setSpeed(layer: Layer, speed: number): void;
  /** Plays a clip's stretch of the file the other way round. Runs inside an edit. */
  setReverse(layer: Layer, on: boolean): void;
  /** Both as one undo step; null and undefined leave a side as it is. */
  apply(layers: readonly Layer[], speed?: number | null, reverse?: boolean): void;
}

declare module "../../core/app" {
  interface Namespaces {
    VideoSpeed: VideoSpeedApi;
  }
}

export const VideoSpeed = {} as VideoSpeedApi;
App.VideoSpeed = VideoSpeed;
