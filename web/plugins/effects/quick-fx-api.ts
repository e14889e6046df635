import { App } from "../../core/app";
import type { Layer, PropValue } from "../../core/records";
import type { Interpolation } from "../../model/layer";
import type { PackChoice, PackHead } from "../../shell/packs";

/**
 * The value of a keyframe that a quick effect (ready-made animation) creates. "current" is the value that the layer
 * has without the effect. `mul` multiplies this value, and `add` adds to it.
 */
export type ValueSpec =
  | "current"
  | number
  | number[]
  | {
      mul?: PropValue;
      add?: PropValue;
      from?: ValueSpec;
      to?: ValueSpec;
      /** If true, the effect's intensity also applies to `mul`: at 50 %, the value changes half as much as at 100 %. */
      scaleAround?: boolean;
    };

export interface RecipeKey {
  /**
   * Time of the keyframe. Up to 1, it is a fraction of the effect's duration. Above 1, it is in seconds after the
   * effect's start.
   */
  at: number;
  v: ValueSpec;
  interp?: Interpolation;
  /** If this is false, keyframes without `interp` are linear. */
  smooth?: boolean;
}

export interface EffectRecipe {
  tracks: Record<string, RecipeKey[]>;
  /** Whether the effect also switches on the layer's colour correction. */
  colorOn?: boolean;
}

export type EffectAnchor = "in" | "out" | "playhead";

export interface QuickEffect {
  id: string;
  name: string;
  category: string;
  duration: number;
  anchor: EffectAnchor;
  intensity: number;
  description: string;
  recipe: EffectRecipe;
}

/** A quick effect (ready-made animation) from a pack that the user has imported. */
export interface PackedEffect extends QuickEffect {
  packId: string;
  packName: string;
  packAuthor: string;
  packVersion: number;
}

export interface EffectPack<E extends QuickEffect = QuickEffect> extends PackHead {
  effects: E[];
}

export interface ApplyOptions {
  layer?: Layer | null;
  /** Intensity of the effect in percent. */
  intensity?: number;
  duration?: number;
  anchor?: EffectAnchor;
  /**
   * Start time of the effect in seconds. Only used if `anchor` is "playhead". Other effects lie at the start or end
   * of the clip.
   */
  t0?: number;
}

export interface EffectChoice extends PackChoice {
  packIds?: readonly string[];
}

export interface QuickFxApi {
  applyEffect(
    effect: QuickEffect,
    options?: ApplyOptions,
  ): { keys: number; props: number; t0: number; dur: number } | null;
  findEffect(id: string): QuickEffect | null;
  builtinPack(): EffectPack;
  samplePack(): EffectPack;
  setIntensity(value: unknown): void;
  setDuration(value: unknown): void;
  intensity(): number;
  duration(): number;
  /** Updates the list of effect packs in the properties panel. */
  paint(): void;

  /** Reads an effect pack. Throws an error if `source` isn't an effect pack. */
  parsePack(source: unknown): EffectPack<PackedEffect>;
  importPack(source: File | string | object): Promise<EffectPack | null>;
  /** Imports as many of the effect packs as possible, without showing messages. */
  importPacks(packs: readonly unknown[]): Promise<void>;
  exportAllPacks(): EffectPack[];
  listPacks(): EffectPack[];
  buildPack(choice?: EffectChoice): EffectPack;
  exportPack(choice?: EffectChoice): Promise<EffectPack | null>;
  exportDialog(): void;
  pickPack(): Promise<EffectPack | null>;
  removePack(packId: string): Promise<void>;
  removeEffect(id: string): Promise<void>;
  currentPacks(): EffectPack<PackedEffect>[];
  slugify(text: string): string;
  /** Resolves when the stored effect packs have been loaded. */
  ready(): Promise<void>;
}

declare module "../../core/app" {
  interface Namespaces {
    QuickFx?: QuickFxApi;
  }
}

/**
 * Quick effects are ready-made animations, which create keyframes with one click. Effect packs contain several of
 * them.
 */
export const QuickFx = {} as QuickFxApi;
App.QuickFx = QuickFx;
