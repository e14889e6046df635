import { App } from "../../core/app";
import type { LayerState } from "../../core/defs";
import type { Keyframe, Layer, PropValue } from "../../core/records";
import type { Interpolation } from "../../model/layer";

/** An amplitude layer and the composition that holds it. */
export interface AmplitudeEntry {
  layer: Layer;
  id: string;
  name: string;
  compId: string;
  compName: string;
}

export type Channel = "both" | "left" | "right";

/** How a sound is measured. */
export interface AmplitudeOptions {
  channel?: Channel;
  /** The time in milliseconds in which the level falls; 0 leaves it as it is. */
  smooth?: number;
  /** Sensitivity: what the level is multiplied with. */
  gain?: number;
  fps?: number;
}

/** The level of a sound: one byte for each frame, in Base64. */
export interface Measured {
  fps: number;
  count: number;
  values: string;
  duration: number;
}

/** Makes a property of a layer follow an amplitude layer, from `min` in silence to `max`. */
export interface AmplitudeLink {
  prop: string;
  /** The amplitude layer; empty for none. */
  amp: string;
  min: number;
  max: number;
  /** What is quieter counts as silence. */
  thr: number;
}

export type LinkRange = Pick<AmplitudeLink, "min" | "max" | "thr">;

export interface LinkTarget {
  label: string;
  def: readonly [min: number, max: number];
  changes: keyof LayerState;
  apply(state: LayerState, value: number): void;
}

/** A keyframe without its id. */
export interface LevelPoint {
  t: number;
  v: number;
  interp?: Interpolation;
}

/** Copied keyframes of any properties; `t0` is the time of the first. */
export interface CopiedKeys {
  items: readonly { prop: string; t: number; v: PropValue; interp: Interpolation }[];
  t0: number;
}

export interface KeysPrefs extends Required<AmplitudeOptions> {
  /** How far the keyframes may lie beside the level, in percent of it. */
  tol: number;
}

export interface LinkPrefs {
  lastProp: string;
  lastAmp: string;
  byProp: Partial<Record<string, LinkRange>>;
}

/** Options that the browser remembers. */
export interface Remembered<T> {
  key: string;
  load(): T;
  /** Adds what is valid in a record to what is known. */
  save(record: Partial<T>): T;
}

/** The loudness of sounds, frame by frame, that other layers follow. */
export interface AmplitudeApi {
  /**
   * The level from 0 to 1, 0 outside the clip. The time is that of the reader's composition when there is a reader,
   * a layer or the id of a composition, else that of the amplitude layer's own.
   */
  valueAt(amplitude: Layer | string | null | undefined, t: number, reader?: Layer | string | null): number;
  /** A time of one composition as a time of another, along the layers through which one shows the other. */
  mapTime(from: string | null | undefined, to: string | null | undefined, t: number): number;
  /** The amplitude layers of the open composition. */
  list(): Layer[];
  /** Those of every composition, the open one's first. */
  list(all: true): AmplitudeEntry[];

  analyzeFile(file: Blob, options?: AmplitudeOptions): Promise<Measured>;
  /** Adds an amplitude layer right above a layer that sounds. */
  convert(source: Layer, options: AmplitudeOptions): Promise<Layer>;
  keysPrefs: Remembered<KeysPrefs> & { defaults: KeysPrefs };

  /** The level over the clip, from 0 to 100, with as few points as the tolerance allows. */
  keysFromData(layer: Layer, options?: { tol?: number }): LevelPoint[];
  /** Gives the layer slider keyframes of its level. Runs inside an edit, like `pasteKeys`. */
  makeKeys(layer: Layer, options?: { tol?: number }): Keyframe[];
  /** Writes numbers onto a property, the first one at a time; answers the ids of the keyframes. */
  pasteKeys(points: readonly LevelPoint[], layer: Layer, prop: string, t: number): string[];
  /** Pastes copied slider keyframes onto the selected property; false when that is not what is wanted. */
  pasteFromKeyClip(clip: CopiedKeys): boolean;

  /** For a drop-down list: all amplitude layers, as seen from a layer that follows one of them. */
  choicesFor(layer: Layer, chosen?: string): [id: string, label: string][];
  LINK_PROPS: Readonly<Record<string, LinkTarget>>;
  linkValue(link: AmplitudeLink, t: number, reader: Layer): number;
  /** What the layer's links add up to for one target. */
  linkOffset(layer: Layer, prop: string, t: number): number;
  linkPrefs: Remembered<LinkPrefs> & {
    remember(link: AmplitudeLink): LinkPrefs;
    defaultsFor(prop: string): LinkRange;
    /** All pins share one memory. */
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
    /** Properties that follow the sound of an amplitude layer. */
    links?: AmplitudeLink[];
  }

  interface LayerRuntime {
    /** The level of an amplitude layer, a byte for each frame. */
    vals?: Uint8Array;
  }
}

/** Implemented by the files of `amplitude/`. */
export const Amplitude = {} as AmplitudeApi;
App.Amplitude = Amplitude;
