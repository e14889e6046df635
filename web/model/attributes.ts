import { App } from "../core/app";
import { type Ordered, OrderedList } from "../core/ordered";
import type { Keyframe, Layer, LayerSize, PropValue } from "../core/records";
import { Anim } from "./anim/api";

/** A record that properties name by its id: a mask, a path, a pin. */
export interface Marked {
  id: string;
}

/** A property as seen at the playhead, without expressions, and its value behind the keyframes. */
export interface SeenValue {
  cur: PropValue;
  st: PropValue;
}

/** What was copied from a clip. It shares nothing with its source; features add fields by declaration merging. */
export interface AttributeClip {
  srcId: string;
  srcStart: number;
  srcName: string;
  type: string;
  size?: LayerSize;
  keys: Record<string, Keyframe[]>;
  /** The groups that the source has something of. */
  groups: Set<string>;
}

/** The copy on its way onto one clip. */
export interface AttributePaste {
  layer: Layer;
  clip: AttributeClip;
  /** The group was asked for and is in the copy. */
  wants(group: string): boolean;
  /** Gives a property the copied keyframes, or none; true when there were any. */
  transferKeys(prop: string): boolean;
  /** The same, with the value behind them. */
  putValue(prop: string, value: SeenValue): void;
  /** The fresh id that stands for a copied one. */
  renew(id: string, prefix: string): string;
  /**
   * Copies with fresh ids in place of the present records. `owner` begins the properties of such records, before
   * their id: their keyframes go and come with them.
   */
  exchange<T extends Marked>(
    owner: string,
    prefix: string,
    present: readonly Marked[] | undefined,
    copied: readonly T[],
  ): T[];
}

/** Attributes that are copied from one clip to others and can be chosen together. */
export interface AttributeGroup extends Ordered {
  label: string;
  /** What the copy holds of it; undefined when the clip has nothing of the kind. */
  take(layer: Layer): Partial<AttributeClip> | undefined;
  /** False when it doesn't fit the clip; a text when the user is to hear of it. */
  put(job: AttributePaste): boolean | string;
  /** Whether an expression of this property goes along; those of exchanged records always do. */
  drives?(prop: string): boolean;
}

/** In the order in which the user chooses among them; each feature adds its own. */
export const attributes = new OrderedList<AttributeGroup>("Thuộc tính clip");

export const seenValue = (layer: Layer, prop: string): SeenValue => ({
  cur: Anim.valueRaw(layer, prop, App.state.time) ?? 0,
  st: Anim.getStatic(layer, prop) ?? 0,
});
