import { App } from "../../core/app";
import type { Layer } from "../../core/records";

/** The picture of a mouth. Its position is relative to the picture of the closed mouth. */
export interface MouthPicture {
  mediaId: string;
  /** Position of the picture's centre, in pixels. */
  dx: number;
  dy: number;
  /** Scale factor for the media file. */
  k: number;
}

export type MouthSlot = "closed" | "mid" | "open";

export interface MouthSwapData {
  closed: MouthPicture | null;
  /** Null if the mouth is only either closed or open. */
  mid: MouthPicture | null;
  open: MouthPicture | null;
  /** Id of the amplitude layer that the mouth follows; empty for none. */
  amp: string;
  thr: number;
  /** Level above which the mouth is fully open. Only used if there is a half-open picture. */
  thr2: number;
}

export interface MouthSwapApi {
  /** Returns which picture is visible: 0 for closed, 1 for half open, 2 for open. */
  stateAt(layer: Layer, t: number): 0 | 1 | 2;
}

declare module "../../core/app" {
  interface Namespaces {
    MouthSwap?: MouthSwapApi;
  }
}

/** The files of `mouth-swap/` fill this object. */
export const MouthSwap = {} as MouthSwapApi;
App.MouthSwap = MouthSwap;
