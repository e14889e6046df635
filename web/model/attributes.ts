import { App } from "../core/app";
import { type Ordered, OrderedList } from "../core/ordered";
import type { Keyframe, Layer, LayerSize, PropValue } from "../core/records";
import { Anim } from "./anim/api";

/**
 * A record inside a layer, such as a mask, a path or a pin. The names of its animated properties contain the record's
 * id.
 */
export interface RecordWithId {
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

/** Functions for pasting the attributes of a copied clip (`clip`) onto another one (`layer`). */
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
   * Pastes a list of records, such as masks, onto a clip. `copied` are the records of the copied clip, `present` those
   * that the other clip has now. Returns new records, which the caller must store instead of `present`. Replaces the
   * keyframes of the `present` records by those of the copied ones.
   *
   * `propPrefix` is the beginning of the names of the records' properties, for example "mask:" for masks; `idPrefix` is
   * the beginning of the new ids.
   */
  exchange<T extends RecordWithId>(
    propPrefix: string,
    idPrefix: string,
    present: readonly RecordWithId[] | undefined,
    copied: readonly T[],
  ): T[];
}

/** A group of attributes that the user can choose when pasting from one clip to others. */
export interface AttributeGroup extends Ordered {
  label: string;
  /**
   * Returns copies of those attributes of the layer that belong to this group, such as all masks; undefined if the
   * layer has none.
   */
  take(layer: Layer): Partial<AttributeClip> | undefined;
  /**
   * Pastes this group of attributes, such as the masks, onto a clip. Returns true if that was possible. Otherwise
   * returns a text that tells the user what was skipped, or false if the user needn't know.
   */
  put(job: AttributePaste): boolean | string;
  /**
   * Whether the property belongs to this group. Its expression is then pasted together with the group. Properties of
   * masks, paths and pins needn't be named here, because their expressions are always pasted.
   */
  drives?(prop: string): boolean;
}

/**
 * All groups of attributes that can be copied from one clip to others, such as masks or colours, in the order in
 * which the user sees them.
 */
export const attributes = new OrderedList<AttributeGroup>("Thuộc tính clip");

/** Returns the property's value at the playhead (`cur`), and the value that applies without keyframes (`st`). */
export const seenValue = (layer: Layer, prop: string): SeenValue => ({
  cur: Anim.valueRaw(layer, prop, App.state.time) ?? 0,
  st: Anim.getStatic(layer, prop) ?? 0,
});
