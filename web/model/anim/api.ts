import { App } from "../../core/app";
import { OrderedList } from "../../core/ordered";
import type { Keyframe, Layer, PropValue } from "../../core/records";
import type { Interpolation } from "../layer";

/** Describes a property that every layer has. */
export interface PropDef {
  label: string;
  /** Number of components, for example 2 for a position. */
  dim: number;
  /** Default value, for layers that have no field with the property's name. */
  def?: PropValue;
  /** Position of the property's row in the timeline. */
  order?: number;
  /** Whether centring the layer in the frame resets this property to its default. */
  reset?: boolean;
  /**
   * Returns false to hide the property's row in the timeline. `all` is true if unused and hidden properties must be
   * listed too.
   */
  show?(layer: Layer, all: boolean): boolean;
}

export interface PropRow {
  prop: string;
  label: string;
}

/** Reads and writes properties that are not stored in a layer field of the same name. */
export interface AccessorDef {
  id?: string;
  order?: number;
  match(prop: string): boolean;
  get(layer: Layer, prop: string): PropValue;
  set(layer: Layer, prop: string, value: PropValue): void;
  label(layer: Layer, prop: string): string;
  dim?: number;
  /** Returns the property rows of the layer. `all` is true if unused and hidden properties must be listed too. */
  list(layer: Layer, all: boolean): PropRow[];
  /** Whether the properties can only be animated with keyframes, not with expressions. */
  keysOnly?: boolean;
}

/** An expression that computes the final value of a property from its keyframed value. */
export interface LayerExpression {
  on?: boolean;
  text?: string;
  /**
   * Ids of the layers to which the expression's `text` refers. The keys are the calls in the text, such as
   * `layer("Đầu")`. Missing if the text was written by a plugin or an older version, and not edited since.
   */
  layers?: Record<string, string>;
  /**
   * Ids of deleted layers that the expression's `text` names, with the same keys as `layers`. Other layers with the
   * same names may have replaced them in the expression. If the user pastes a deleted layer again, the expression uses
   * this layer again.
   */
  deleted?: Record<string, string>;
  /** Ids of the compositions that the expression's `text` names, by calls such as `comp("Cảnh 2")`. */
  comps?: Record<string, string>;
}

/**
 * Stored in keyframes that a quick effect (a ready-made animation, such as a fade) has created. Later effects use
 * this record to find the layer's values without the effect.
 */
export interface EffectNote {
  /** Id that all keyframes of one effect share. */
  id: string;
  /** "in" or "out" if the effect makes the layer appear or disappear. A layer has at most one effect of each. */
  side?: "in" | "out";
  /** Whether the effect was applied at the start or end of the clip, not at the playhead. */
  edge?: boolean;
  /**
   * True if the quick effect (a ready-made animation, such as a fade) doesn't change the layer's value at this
   * keyframe. Example: the last keyframe of a fade-in, where the layer is as opaque as without the effect.
   */
  rest?: boolean;
  /**
   * Set if the quick effect has changed the value of a keyframe that the user had set. `by` is the difference between
   * both values, and `interp` is the old interpolation. They are needed to restore the keyframe when the effect is
   * removed.
   */
  own?: { by: PropValue; interp: Interpolation };
}

declare module "../../core/records" {
  interface Keyframe {
    /**
     * Set if a quick effect (a ready-made animation, such as a fade) has created or changed this keyframe. Removing
     * the effect undoes this. Delete the field to keep the keyframe as it is.
     */
    fx?: EffectNote;
  }

  interface Layer {
    expr?: Record<string, LayerExpression>;
  }
}

export interface AnimApi {
  PROPS: Record<string, PropDef>;
  accessors: readonly AccessorDef[];
  registerAccessor(def: AccessorDef): void;
  getStatic(layer: Layer, prop: string): PropValue | undefined;
  setStatic(layer: Layer, prop: string, value: PropValue): void;
  propLabel(layer: Layer, prop: string): string;
  /**
   * Returns the property rows that the timeline shows for the layer. `all` includes properties that the layer doesn't
   * use, and those that the user has hidden.
   */
  listProps(layer: Layer, all?: boolean): PropRow[];
  hasKeys(layer: Layer, prop: string): boolean;
  sorted(layer: Layer, prop: string): Keyframe[];
  interpOf(key: Keyframe): Interpolation;
  setInterp(key: Keyframe, mode: Interpolation): void;
  keyAt(layer: Layer, prop: string, t: number, eps?: number): Keyframe | null;
  /** Sets a keyframe at the frame nearest to `t`. */
  setKey(layer: Layer, prop: string, t: number, v: PropValue): Keyframe;
  removeKey(layer: Layer, prop: string, id: string): boolean;
  /**
   * Changes the property. This sets a keyframe if the property is animated or automatic keyframing is on; otherwise
   * it changes the static value.
   */
  setValue(layer: Layer, prop: string, v: PropValue, t?: number): void;
  /**
   * Moves all keyframes by `dt` seconds and rounds them to frames. `fps` is the frame rate of the layer's
   * composition; default: that of the open one.
   */
  shiftKeys(layer: Layer, dt: number, fps?: number): void;
  valueRaw(layer: Layer, prop: string, t: number): PropValue | undefined;
  /** Returns the final value, including expressions. Never modify a returned array. */
  value(layer: Layer, prop: string, t: number): PropValue | undefined;
  /** Computes the expression of a property. Called only if the expression is turned on. */
  exprEval?(layer: Layer, prop: string, t: number, value: PropValue): PropValue;
  /** Returns `rows` without the properties that the user has filtered out in the timeline (see `layer.rt.show`). */
  revealFilter?(layer: Layer, rows: PropRow[]): PropRow[];
  /**
   * Returns the layers that an edit of this property changes: all selected layers if `layerId` is one of them,
   * otherwise only that layer.
   */
  targetsFor(layerId: string, prop: string): Layer[];
  /** Turns animation of the property on or off, as one undo step. */
  toggleStopwatch(layerId: string, prop: string): void;
  /** Adds or removes a keyframe at the playhead, as one undo step. */
  toggleKeyHere(layerId: string, prop: string): void;
  _mix(a: PropValue, b: PropValue, u: number): PropValue;
  _copy<T extends PropValue>(v: T): T;
}

/** Accessors for properties that features add to layers, such as the properties of masks and effects. */
export const accessors = new OrderedList<AccessorDef & { id: string }>("Thuộc tính");

declare module "../../core/app" {
  interface Namespaces {
    Anim: AnimApi;
  }
}

/** Keyframes and animated properties. The files of `model/anim/` add the functions. */
export const Anim = {} as AnimApi;
App.Anim = Anim;
