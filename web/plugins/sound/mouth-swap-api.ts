import { App } from "../../core/app";
import type { Layer } from "../../core/records";

/** The picture of a mouth. Its position is relative to the picture of the closed mouth. */
export interface MouthPicture {
  mediaId: string;
  /** Position of the picture's centre in pixels, relative to the picture of the closed mouth. */
  dx: number;
  dy: number;
  /** Scale factor for the mouth picture. */
  k: number;
}

export type MouthSlot = "closed" | "mid" | "open";

export interface MouthSwapData {
  closed: MouthPicture | null;
  /** Picture of the half-open mouth; null if there is none. */
  mid: MouthPicture | null;
  open: MouthPicture | null;
  /** Id of the layer that stores the loudness of the voice; empty if the user hasn't chosen one. */
  amp: string;
  /** Sound level from 0 to 1 above which the mouth opens. */
  thr: number;
  /** Sound level above which the mouth is fully open. Only used if there is a half-open picture. */
  thr2: number;
}

export interface MouthSwapApi {
  /** Returns which picture of the mouth is visible: 0 for closed, 1 for half open, 2 for open. */
  stateAt(layer: Layer, t: number): 0 | 1 | 2;
}

declare module "../../core/app" {
  interface Namespaces {
    MouthSwap?: MouthSwapApi;
  }
}

/**
 * Functions for layers that show a closed or an open mouth, depending on the loudness of a voice. The files in
 * `mouth-swap/` add the functions to this object.
 */
export const MouthSwap = {} as MouthSwapApi;
App.MouthSwap = MouthSwap;
