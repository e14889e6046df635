import { App } from "../../core/app";
import type { Layer, PropValue } from "../../core/records";
import type { Interpolation } from "../../model/layer";
import type { PackChoice, PackHead } from "../../shell/packs";

/** A value of a recipe, relative to the layer's own one. */
export type ValueSpec =
  | "current"
  | number
  | number[]
  | {
      mul?: PropValue;
      add?: PropValue;
      from?: ValueSpec;
      to?: ValueSpec;
      /** The intensity also scales how far the result is from the layer's own value. */
      scaleAround?: boolean;
    };

export interface RecipeKey {
  /** Up to 1 a part of the effect's duration, above it seconds after the start. */
  at: number;
  v: ValueSpec;
  interp?: Interpolation;
  /** False: linear where there is no `interp`. */
  smooth?: boolean;
}

export interface EffectRecipe {
  tracks: Record<string, RecipeKey[]>;
  /** Switches the layer's colour grade on. */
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

/** An effect of an imported pack. */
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
  /** Percent. */
  intensity?: number;
  duration?: number;
  anchor?: EffectAnchor;
  /** What "playhead" means. */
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
  /** Shows the present packs in the section. */
  paint(): void;

  /** Throws when the object is no pack. */
  parsePack(source: unknown): EffectPack<PackedEffect>;
  importPack(source: File | string | object): Promise<EffectPack | null>;
  /** Takes what it can of several packs, without a message. */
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
  /** Completes when the stored packs are there. */
  ready(): Promise<void>;
}

declare module "../../core/app" {
  interface Namespaces {
    QuickFx?: QuickFxApi;
  }
}

/** Recipes that write a burst of keyframes, and the packs that they come in. */
export const QuickFx = {} as QuickFxApi;
App.QuickFx = QuickFx;
