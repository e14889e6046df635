import { App } from "../../core/app";
import { OrderedList } from "../../core/ordered";
import type { Keyframe, Layer, PropValue } from "../../core/records";
import type { Interpolation } from "../layer";

/** An entry of the property table. */
export interface PropDef {
  label: string;
  /** Number of components. */
  dim: number;
  /** Static value of a layer without a field of that name. */
  def?: PropValue;
  /** Place among the rows of the timeline. */
  order?: number;
  /** Putting the layer back into the middle of the frame gives it the default again. */
  reset?: boolean;
  /** The row is listed only when this answers true; `all` as for `listProps`. */
  show?(layer: Layer, all: boolean): boolean;
}

export interface PropRow {
  prop: string;
  label: string;
}

/** Serves properties whose value lives elsewhere than in a layer field of the same name. */
export interface AccessorDef {
  id?: string;
  order?: number;
  match(prop: string): boolean;
  get(layer: Layer, prop: string): PropValue;
  set(layer: Layer, prop: string, value: PropValue): void;
  label(layer: Layer, prop: string): string;
  dim?: number;
  /** `all` as for `listProps`. */
  list(layer: Layer, all: boolean): PropRow[];
  /** Its values come from keyframes alone, never from an expression. */
  keysOnly?: boolean;
}

/** What computes a property's value from its keyframed one. */
export interface LayerExpression {
  on?: boolean;
  text?: string;
}

/** What a quick effect notes with its keyframes: later ones have to know what the layer is like without it. */
export interface EffectNote {
  /** The same for all that one effect has put on the layer. */
  id: string;
  /** The effect brings the layer in or takes it away: there is one of each. */
  side?: "in" | "out";
  /** It was made for the clip's own beginning or end, not for the playhead. */
  edge?: boolean;
  /** The value is the layer's own. */
  rest?: boolean;
  /** The user's keyframe that stood there: how far its value is from the present one, and its mode. */
  own?: { by: PropValue; interp: Interpolation };
}

declare module "../../core/records" {
  interface Keyframe {
    /** Whoever gives the keyframe another meaning deletes it. */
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
   * The rows that the timeline shows for the layer; `all`: everything that it can have, also what it doesn't use now or
   * the user has hidden.
   */
  listProps(layer: Layer, all?: boolean): PropRow[];
  hasKeys(layer: Layer, prop: string): boolean;
  sorted(layer: Layer, prop: string): Keyframe[];
  interpOf(key: Keyframe): Interpolation;
  setInterp(key: Keyframe, mode: Interpolation): void;
  keyAt(layer: Layer, prop: string, t: number, eps?: number): Keyframe | null;
  /** Sets the key of the frame nearest to `t`. */
  setKey(layer: Layer, prop: string, t: number, v: PropValue): Keyframe;
  removeKey(layer: Layer, prop: string, id: string): boolean;
  /** Writes a key where the property is keyed or automatic keyframing is on, else the static value. */
  setValue(layer: Layer, prop: string, v: PropValue, t?: number): void;
  /** Moves all keyframes, onto frames of the composition with that rate, the open one's unless given. */
  shiftKeys(layer: Layer, dt: number, fps?: number): void;
  valueRaw(layer: Layer, prop: string, t: number): PropValue | undefined;
  /** The final value: keyframes, then the property's expression. Never change a returned list. */
  value(layer: Layer, prop: string, t: number): PropValue | undefined;
  /** Called with the keyframed value for every expression that is on. */
  exprEval?(layer: Layer, prop: string, t: number, value: PropValue): PropValue;
  /** Keeps the rows that the layer's `rt.show` asks for. */
  revealFilter?(layer: Layer, rows: PropRow[]): PropRow[];
  /** The layers that an edit of the property on this layer applies to. */
  targetsFor(layerId: string, prop: string): Layer[];
  /** Switches animation of the property on or off, as one undo step. */
  toggleStopwatch(layerId: string, prop: string): void;
  /** Adds or removes a key at the playhead, as one undo step. */
  toggleKeyHere(layerId: string, prop: string): void;
  _mix(a: PropValue, b: PropValue, u: number): PropValue;
  _copy<T extends PropValue>(v: T): T;
}

/** Properties beyond those of every layer: who reads and writes them, and what they are called. */
export const accessors = new OrderedList<AccessorDef & { id: string }>("Thuộc tính");

declare module "../../core/app" {
  interface Namespaces {
    Anim: AnimApi;
  }
}

/** Keyframes and animated properties; implemented by the files of `model/anim/`. */
export const Anim = {} as AnimApi;
App.Anim = Anim;
