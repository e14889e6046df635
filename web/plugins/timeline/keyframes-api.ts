import { App } from "../../core/app";
import type { PropValue } from "../../core/records";
import type { Interpolation } from "../../model/layer";
import type { KeySelApi } from "../../panels/timeline/api";
import type { KeyRef } from "../../panels/timeline/keys/find";

/** Keyframes on the clipboard. */
export interface KeyClipboard {
  items: { layerId: string; prop: string; t: number; v: PropValue; interp: Interpolation }[];
  /** Time of the earliest copied keyframe in seconds. */
  t0: number;
  /**
   * Identifies the document from which the keyframes were copied. In another document the same ids belong to other
   * layers.
   */
  mark: symbol;
}

declare module "../../panels/timeline/api" {
  interface KeySelApi {
    findKey(id: string): KeyRef | null;
    /** Starts selecting keyframes with a rectangle, in the timeline under the pointer. */
    startMarquee(press: PointerEvent): void;
    /** Opens the menu for an empty part of a keyframe row. */
    emptyMenu(x: number, y: number): void;
    /** Whether there are copied keyframes that can be pasted. */
    hasClip(): boolean;
    /** Returns the copied keyframes. */
    clip(): KeyClipboard | null;
  }
}

declare module "../../core/events" {
  interface Events {
    "keys:selected": { ids: string[] };
  }
}

export const KeySel = {} as KeySelApi;
App.KeySel = KeySel;
