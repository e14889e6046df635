import { App } from "../../core/app";
import type { Layer } from "../../core/records";

/** A picture of a mouth, in the frame of the closed one. */
export interface MouthPicture {
  mediaId: string;
  /** Where its centre lies. */
  dx: number;
  dy: number;
  /** Its size against that of the medium. */
  k: number;
}

export type MouthSlot = "closed" | "mid" | "open";

export interface MouthSwapData {
  closed: MouthPicture | null;
  /** Null: the mouth is either closed or open. */
  mid: MouthPicture | null;
  open: MouthPicture | null;
  /** The amplitude layer that it follows; empty for none. */
  amp: string;
  thr: number;
  /** From where the mouth is wide open, when there is a picture in between. */
  thr2: number;
}

export interface MouthSwapApi {
  /** Which picture is seen at a time: 0 closed, 1 half open, 2 open. */
  stateAt(layer: Layer, t: number): 0 | 1 | 2;
}

declare module "../../core/app" {
  interface Namespaces {
    MouthSwap?: MouthSwapApi;
  }
}

/** Implemented by the files of `mouth-swap/`. */
export const MouthSwap = {} as MouthSwapApi;
App.MouthSwap = MouthSwap;
