import { App } from "../../core/app";
import type { LayerState } from "../../core/defs";
import type { Keyframe, Layer, PropValue } from "../../core/records";
import type { Interpolation } from "../../model/layer";

/**
 * An amplitude layer, which stores the loudness of a sound over time, and the composition that contains the layer.
 */
export interface AmplitudeEntry {
  layer: Layer;
  id: string;
  name: string;
  compId: string;
  compName: string;
}

export type Channel = "both" | "left" | "right";

/** Options for measuring the loudness of a sound. */
export interface AmplitudeOptions {
  channel?: Channel;
  /** Time in milliseconds over which the measured loudness falls after a sound. 0 switches smoothing off. */
  smooth?: number;
  /** Factor by which the measured loudness is multiplied. */
  gain?: number;
  fps?: number;
}

/** The measured loudness of a sound. `values` contains one byte per frame, encoded in Base64. */
export interface Measured {
  fps: number;
  count: number;
  values: string;
  duration: number;
}

/**
 * Makes a property of a layer follow the loudness of a sound. The loudness is stored in another layer (amplitude
 * layer).
 */
export interface AmplitudeLink {
  prop: string;
  /** Id of the layer that stores the sound's loudness; empty if the user hasn't chosen one. */
  amp: string;
  /** Value that the property gets in silence (`min`) and at full loudness (`max`). */
  min: number;
  max: number;
  /** Threshold from 0 to 1. Lower levels count as silence. */
  thr: number;
}

export type LinkRange = Pick<AmplitudeLink, "min" | "max" | "thr">;

export interface LinkTarget {
  label: string;
  def: readonly [min: number, max: number];
  changes: keyof LayerState;
  apply(state: LayerState, value: number): void;
}

/**
 * A keyframe that was computed from the loudness of a sound. It has no id, because it doesn't belong to a layer yet.
 */
export interface LevelPoint {
  t: number;
  v: number;
  interp?: Interpolation;
}

/** Copied keyframes of any properties. `t0` is the time of the first one. */
export interface CopiedKeys {
  items: readonly { prop: string; t: number; v: PropValue; interp: Interpolation }[];
  t0: number;
}

export interface KeysPrefs extends Required<AmplitudeOptions> {
  /** Maximum deviation of the created keyframes from the measured loudness, in percent. */
  tol: number;
}

/** What the user chose last when a property was made to follow a sound. */
export interface LinkPrefs {
  lastProp: string;
  /** Id of the amplitude layer that the user chose last. It stores the loudness of a sound. */
  lastAmp: string;
  /**
   * The user's last settings for each property that follows the loudness of a sound: the property's values in silence
   * (`min`) and at full loudness (`max`), and the loudness below which a sound counts as silent (`thr`).
   */
  byProp: Partial<Record<string, LinkRange>>;
}

/** Options that the browser remembers. */
export interface Remembered<T> {
  key: string;
  load(): T;
  /** Changes the given options and leaves all others as they are. Returns all options. */
  save(record: Partial<T>): T;
}

/** Measures the loudness of sounds frame by frame. Properties of other layers can follow the loudness. */
export interface AmplitudeApi {
  isAmplitude(layer: Layer | null | undefined): layer is Layer;
  /**
   * Returns the loudness that an amplitude layer stores for time `t`, from 0 to 1. Before the layer's start and after
   * its end, the loudness is 0.
   *
   * `follower`: the layer that follows the sound, or the id of its composition. If `follower` is given, `t` is a time
   * of the follower's composition, otherwise a time of the amplitude layer's own composition.
   */
  valueAt(amplitude: Layer | string | null | undefined, t: number, follower?: Layer | string | null): number;
  /** Converts a time of one composition into a time of another, if one of them is nested in the other. */
  mapTime(from: string | null | undefined, to: string | null | undefined, t: number): number;
  /** Returns the amplitude layers of the open composition. Each one stores the loudness of a sound. */
  list(): Layer[];
  /**
   * Returns the amplitude layers of all compositions, those of the open composition first. Each one stores the
   * loudness of a sound.
   */
  list(all: true): AmplitudeEntry[];

  analyzeFile(file: Blob, options?: AmplitudeOptions): Promise<Measured>;
  /** Measures the loudness of `source`, and adds an amplitude layer, which stores the loudness, directly above it. */
  convert(source: Layer, options: AmplitudeOptions): Promise<Layer>;
  keysPrefs: Remembered<KeysPrefs> & { defaults: KeysPrefs };

  /**
   * Converts the loudness that `layer` stores into keyframes with values from 0 to 100. `tol`: allowed deviation; a
   * larger one gives fewer keyframes.
   */
  keysFromData(layer: Layer, options?: { tol?: number }): LevelPoint[];
  /**
   * An amplitude layer stores the measured loudness of a sound. Creates keyframes for the layer's "Slider" property
   * that follow this loudness. Must be called inside `App.edit`.
   */
  makeKeys(layer: Layer, options?: { tol?: number }): Keyframe[];
  /**
   * Pastes keyframes onto a property, beginning at time `t`. Returns the ids of the new keyframes. Must be called
   * inside `App.edit`.
   */
  pasteKeys(points: readonly LevelPoint[], layer: Layer, prop: string, t: number): string[];
  /**
   * Pastes copied keyframes with the loudness of a sound onto the selected property. Returns false if the clipboard
   * contains other keyframes.
   */
  pasteFromKeyClip(clip: CopiedKeys): boolean;

  /**
   * The user can choose from a list which sound changes `layer`, for example its size, by its loudness. Returns the
   * entries of this list. `chosen`: id of the entry that is chosen now.
   */
  choicesFor(layer: Layer, chosen?: string): [id: string, label: string][];
  LINK_PROPS: Readonly<Record<string, LinkTarget>>;
  linkValue(link: AmplitudeLink, t: number, follower: Layer): number;
  /** Returns by how much the loudness of sounds changes the layer's property `prop` at time `t`. */
  linkOffset(layer: Layer, prop: string, t: number): number;
  linkPrefs: Remembered<LinkPrefs> & {
    remember(link: AmplitudeLink): LinkPrefs;
    defaultsFor(prop: string): LinkRange;
    /**
     * The browser remembers the user's last choices for each property that changes with a sound. Returns the name
     * under which the choices for `prop` are stored. All puppet pins share one name for x and one for y.
     */
    kind(prop: string): string;
  };
}

declare module "../../core/app" {
  interface Namespaces {
    Amplitude?: AmplitudeApi;
  }
}

declare module "../../core/records" {
  interface Layer {
    /** Tells which properties of the layer follow the loudness of which sounds. */
    links?: AmplitudeLink[];
  }

  interface LayerRuntime {
    /** The loudness that an amplitude layer stores: one byte per frame. */
    vals?: Uint8Array;
    /** The stored text from which the loudness (`vals`) was decoded. */
    valsText?: string;
  }
}

/**
 * Measures the loudness of sounds, and lets properties of layers follow it. The files in `amplitude/` add the
 * functions.
 */
export const Amplitude = {} as AmplitudeApi;
App.Amplitude = Amplitude;
