import { App } from "../../core/app";
import type { PropValue } from "../../core/records";
import type { Interpolation } from "../../model/layer";
import type { KeySelApi } from "../../panels/timeline/api";
import type { KeyRef } from "../../panels/timeline/keys/find";

/** Copied keyframes. */
export interface KeyClipboard {
  items: { layerId: string; prop: string; t: number; v: PropValue; interp: Interpolation }[];
  /** The time of the earliest one. */
  t0: number;
  /** The document that they were copied from: in another one, their layers are missing whatever the ids say. */
  mark: symbol;
}

declare module "../../panels/timeline/api" {
  interface KeySelApi {
    findKey(id: string): KeyRef | null;
    /** Selects keyframes with a rectangle that begins at the press, on the rows of the timeline under it. */
    startMarquee(press: PointerEvent): void;
    /** The menu of a lane's empty part. */
    emptyMenu(x: number, y: number): void;
    hasClip(): boolean;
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
