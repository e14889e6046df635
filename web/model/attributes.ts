import { App } from "../core/app";
import { type Ordered, OrderedList } from "../core/ordered";
import type { Keyframe, Layer, LayerSize, PropValue } from "../core/records";
import { Anim } from "./anim/api";

/**
 * A record inside a layer, such as a mask, a path or a pin. The names of its animated properties contain the record's
 * id.
 */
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
  /** Ids of the attribute groups for which the source clip had any data. */
  groups: Set<string>;
}

/** Functions for pasting copied attributes onto one clip. */
export interface AttributePaste {
  layer: Layer;
  clip: AttributeClip;
  /** Whether the user wants to paste this attribute group and the copied clip has data for it. */
  wants(group: string): boolean;
  /** Replaces the property's keyframes by those of the copied clip. Returns false if the copied clip has none. */
  transferKeys(prop: string): boolean;
  /** Replaces the property's keyframes and its static value by the copied ones. */
  putValue(prop: string, value: SeenValue): void;
  /** Returns the new id that replaces the copied id `id`. Repeated calls return the same new id. */
  renew(id: string, prefix: string): string;
  /**
   * Replaces one of the layer's lists, such as its masks: returns copies of the `copied` records with new ids, to be
   * stored instead of `present`. Keyframes of the old records are deleted and those of the copied ones are added. The
   * names of their properties begin with `owner` and the record's id.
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
  /** Copies the group's attributes from a clip; returns undefined if the clip has none. */
  take(layer: Layer): Partial<AttributeClip> | undefined;
  /**
   * Pastes the group's attributes onto a clip. Returns false if they don't fit the clip, or a message for the user.
   */
  put(job: AttributePaste): boolean | string;
  /**
   * Whether expressions of this property are copied together with the group. Expressions of pasted records, such as
   * masks, are always included.
   */
  drives?(prop: string): boolean;
}

/** All attribute groups, in the order in which the user sees them. */
export const attributes = new OrderedList<AttributeGroup>("Thuộc tính clip");

export const seenValue = (layer: Layer, prop: string): SeenValue => ({
  cur: Anim.valueRaw(layer, prop, App.state.time) ?? 0,
  st: Anim.getStatic(layer, prop) ?? 0,
});
