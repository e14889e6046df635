import { App } from "../../core/app";
import type { Layer } from "../../core/records";

/** Mouth shapes: "rest" is closed in silence, "mbp" is closed lips within speech, the others are open. */
export type MouthShape = "rest" | "mbp" | "a" | "e" | "o";

/**
 * For each mouth shape, the index of its picture in the switch layer. A switch layer shows one of several pictures.
 */
export type MouthShapeMap = Record<MouthShape, number>;

/** Measurements of the sound around one moment. */
export interface LipFeatures {
  /** Loudness of the sound as root mean square of the samples, from 0 to 1. */
  rms: number;
  /** Zero crossings per sample: how often the sound wave changes its sign. */
  zcr: number;
  /** Shares of the energy, from 0 to 1: below 800 Hz, from 800 to 2000 Hz, and above 2000 Hz. */
  low: number;
  mid: number;
  high: number;
  /** Spectral centroid in hertz. */
  cen: number;
}

/** A mouth shape that stays for one or more frames. */
export interface MouthSegment {
  v: MouthShape;
  /**
   * Index of the first frame in which the mouth has this shape. Frame 0 is the first frame of the analysed speech.
   * `n` is the number of frames for which the shape stays.
   */
  f: number;
  n: number;
}

export interface ClassifyOptions {
  /** Loudness below which sound counts as silence, as a fraction of the loudness that the speaker usually reaches. */
  sens?: number;
  /** Minimum number of frames for which an open mouth shape must last. */
  minHold?: number;
  fps?: number;
}

export interface LipSyncOptions extends Omit<ClassifyOptions, "fps"> {
  /**
   * For each mouth shape, the index of its picture. Shapes that are left out are guessed from the names of the
   * pictures.
   */
  map?: Partial<MouthShapeMap>;
  /** If false, existing keyframes of the mouth are kept. By default, they are replaced. */
  replace?: boolean;
  /** Limits of the time range in which mouth shapes are written, in seconds of the composition. */
  from?: number;
  to?: number;
}

export interface LipSyncResult {
  /** Number of keyframes that were written. */
  keys: number;
  segments: { vis: MouthShape; t: number; frames: number }[];
}

/** Creates the mouth movements of a character from recorded speech. */
export interface LipSyncApi {
  readonly VIS: readonly { id: MouthShape; label: string }[];
  guessMap(layer: Layer | null | undefined): MouthShapeMap;
  /** Measures the sound at each of `times`, in seconds from the first sample. */
  features(samples: Float32Array, rate: number, times: readonly number[]): LipFeatures[];
  classify(features: readonly LipFeatures[], options?: ClassifyOptions): MouthSegment[];
  /**
   * Measures the speech of the source layer and writes the mouth shapes as keyframes of the target. The target is a
   * switch layer: a layer that shows one of several pictures.
   */
  run(
    source: Layer | null | undefined,
    target: Layer | null | undefined,
    options?: LipSyncOptions,
  ): Promise<LipSyncResult>;
  dialog(target?: Layer | null): void;
}

declare module "../../core/app" {
  interface Namespaces {
    LipSync?: LipSyncApi;
  }
}

export const LipSync = {} as LipSyncApi;
App.LipSync = LipSync;
