import { App } from "../../core/app";
import type { Keyframe, Layer, PropValue } from "../../core/records";
import type { Interpolation } from "../../model/layer";

/** The selected keyframes of one property, sorted by time. */
export interface KeyGroup {
  layer: Layer;
  prop: string;
  keys: Keyframe[];
}

export interface KeyToolsApi {
  /** Adds keyframes at the playhead with the present values. Returns their number. */
  keyNow(
    props: readonly string[] | ((layer: Layer) => readonly string[]),
    label: string,
    targets?: Layer[],
  ): number;
  groupsOfSelected(): KeyGroup[];
  /** Returns the interpolation for a segment that is played backwards. */
  mirror(mode: Interpolation): Interpolation;
  /** Reverses the order of the selected keyframes. Returns the number of changed properties. */
  reverse(): number;
  selectKeys(ids: readonly string[]): void;
  /** Selects all keyframes before (−1) or after (1) the playhead. */
  selectSide(direction: 1 | -1): string[];
  same(a: PropValue, b: PropValue): boolean;
  /** Selects all keyframes that have the same value as a selected one. */
  selectSame(): string[];
  /**
   * Moves the playhead to the next (1) or previous (−1) keyframe. Returns the keyframe's time in seconds, or null if
   * there is no such keyframe.
   */
  jump(direction: 1 | -1): number | null;
  setAutoKey(on: boolean): void;
}

declare module "../../core/app" {
  interface Namespaces {
    KeyTools: KeyToolsApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "autokey:changed": { on: boolean };
  }
}

export const KeyTools = {} as KeyToolsApi;
App.KeyTools = KeyTools;
