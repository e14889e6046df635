import { App } from "../core/app";
import { type Ordered, OrderedList } from "../core/ordered";
import type { Keyframe, Layer, LayerSize, PropValue } from "../core/records";
import { Anim } from "./anim/api";

/** A record inside a layer, such as a mask, a path or a pin. Names of properties contain its id. */
export interface Marked {
  id: string;
}

/** A property's value at the playhead without expressions (`cur`), and its static value without keyframes (`st`). */
export interface SeenValue {
  cur: PropValue;
  st: PropValue;
}

/** Attributes copied from a clip. They share no data with the clip. Features add fields by declaration merging. */
export interface AttributeClip {
  srcId: string;
  srcStart: number;
  srcName: string;
  type: string;
  size?: LayerSize;
  keys: Record<string, Keyframe[]>;
  /** Groups for which the source clip had any data. */
  groups: Set<string>;
}

/** Functions for pasting copied attributes onto one clip. */
export interface AttributePaste {
  layer: Layer;
  clip: AttributeClip;
  /** Whether the user has chosen the group and the copy contains it. */
  wants(group: string): boolean;
  /** Replaces the property's keyframes by the copied ones. Returns false if nothing was copied. */
  transferKeys(prop: string): boolean;
  /** Like `transferKeys`, but also sets the static value. */
  putValue(prop: string, value: SeenValue): void;
  /** Returns the new id that replaces a copied one. */
  renew(id: string, prefix: string): string;
  /**
   * Returns copies of `copied` with new ids, which replace the records in `present`. Their keyframes are replaced
   * too: the names of the animated properties consist of `owner` and the record's id.
   */
  exchange<T extends Marked>(
    owner: string,
    prefix: string,
    present: readonly Marked[] | undefined,
    copied: readonly T[],
  ): T[];
}

/** A group of attributes that the user can choose when pasting from one clip to others. */
export interface AttributeGroup extends Ordered {
  label: string;
  /** Copies the group's data from a clip; undefined if the clip has none. */
  take(layer: Layer): Partial<AttributeClip> | undefined;
  /** Pastes the group. Returns false if it doesn't fit the clip, or a message for the user. */
  put(job: AttributePaste): boolean | string;
  /**
   * Whether expressions of this property are copied together with the group. Expressions of records that `exchange`
   * copies are always included.
   */
  drives?(prop: string): boolean;
}

/** All attribute groups, in the order in which the user sees them. */
export const attributes = new OrderedList<AttributeGroup>("Thuộc tính clip");

export const seenValue = (layer: Layer, prop: string): SeenValue => ({
  cur: Anim.valueRaw(layer, prop, App.state.time) ?? 0,
  st: Anim.getStatic(layer, prop) ?? 0,
});
