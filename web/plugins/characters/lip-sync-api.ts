import { App } from "../../core/app";
import type { Layer } from "../../core/records";

/** The shapes of a mouth: closed and silent, closed lips within speech, and three open ones. */
export type MouthShape = "rest" | "mbp" | "a" | "e" | "o";

/** The number of the picture that shows each shape. */
export type MouthShapeMap = Record<MouthShape, number>;

/** What is measured of the sound around one moment. */
export interface LipFeatures {
  /** Loudness: the root of the mean square. */
  rms: number;
  /** Zero crossings per sample. */
  zcr: number;
  /** The parts of the energy below 800 Hz, up to 2000 Hz and above. */
  low: number;
  mid: number;
  high: number;
  /** The middle of the energy, in hertz. */
  cen: number;
}

/** A shape that stays for some frames. */
export interface MouthSegment {
  v: MouthShape;
  /** Its first frame, counted from the first one that was measured. */
  f: number;
  n: number;
}

export interface ClassifyOptions {
  /** Below this part of the usual loudness there is silence. */
  sens?: number;
  /** Frames that an open shape lasts at least. */
  minHold?: number;
  fps?: number;
}

export interface LipSyncOptions extends Omit<ClassifyOptions, "fps"> {
  /** What is absent is guessed from the names of the pictures. */
  map?: Partial<MouthShapeMap>;
  /** False keeps the keyframes that are there. */
  replace?: boolean;
  /** Narrow the time, in seconds of the composition. */
  from?: number;
  to?: number;
}

export interface LipSyncResult {
  /** How many keyframes were written. */
  keys: number;
  segments: { vis: MouthShape; t: number; frames: number }[];
}

/** Mouth shapes from speech. */
export interface LipSyncApi {
  readonly VIS: readonly { id: MouthShape; label: string }[];
  guessMap(layer: Layer | null | undefined): MouthShapeMap;
  /** `times` in seconds of the sound. */
  features(samples: Float32Array, rate: number, times: readonly number[]): LipFeatures[];
  classify(features: readonly LipFeatures[], options?: ClassifyOptions): MouthSegment[];
  /** Writes the shapes of the layer's speech as keyframes of the switch layer. */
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
