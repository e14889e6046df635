import { App } from "../../core/app";
import type { Keyframe, Layer, PropValue } from "../../core/records";
import type { Interpolation } from "../../model/layer";

/** The selected keyframes of one property, by time. */
export interface KeyGroup {
  layer: Layer;
  prop: string;
  keys: Keyframe[];
}

export interface KeyToolsApi {
  /** Keys properties at the playhead with the values that they have there; answers how many. */
  keyNow(
    props: readonly string[] | ((layer: Layer) => readonly string[]),
    label: string,
    targets?: Layer[],
  ): number;
  groupsOfSelected(): KeyGroup[];
  /** The mode of a segment that runs backwards. */
  mirror(mode: Interpolation): Interpolation;
  /** Reverses the selected keyframes in time; answers the number of properties. */
  reverse(): number;
  selectKeys(ids: readonly string[]): void;
  /** Selects the keyframes before (−1) or after (1) the playhead. */
  selectSide(direction: 1 | -1): string[];
  same(a: PropValue, b: PropValue): boolean;
  /** Selects the keyframes with the value of a selected one. */
  selectSame(): string[];
  /** Moves the playhead to the next (1) or previous (−1) keyframe; null when there is none. */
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
