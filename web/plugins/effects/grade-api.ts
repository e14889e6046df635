import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import type { Box } from "../../engine/mesh/mesh";
import type { Interpolation } from "../../model/layer";
import type { Grade, GradeId } from "./grade/formula";

/** A parameter of the grade as the panel shows it. */
export interface GradeParam {
  label: string;
  min: number;
  max: number;
  step: number;
  decimals: number;
  def: number;
  suffix?: string;
  hint: string;
}

export interface ApplyOptions {
  /** As large as the graded canvas: its alpha is the strength of the grade in each pixel. */
  mask?: HTMLCanvasElement;
  /** Nothing outside of it has to change. */
  box?: Box;
}

/** What a grade was applied by; "skip" for one that changes nothing. */
export type Backend = "skip" | "gpu" | "pixel";

export type EffectValue = { v: number } | { keys: { t: number; v: number; i: Interpolation }[] };

/** An effect of After Effects that stands for a part of a grade. */
export interface AEEffect {
  match: string;
  name: string;
  /** Another match name, tried when the first one is not known there. */
  fallback?: string;
  props: { match: string; alt: string; rec: EffectValue }[];
  /** For the layer's comment and the export's warnings. */
  note?: string;
}

/** Colour grades. */
export interface ColorApi {
  /** The parameters: each a layer field of that name that can be animated. */
  NAMES: readonly GradeId[];
  isVisual(layer: Layer): boolean;
  PROPS: Readonly<Record<GradeId, GradeParam>>;
  /** The formula on one colour with channels from 0 to 1. */
  applyRGB(r: number, g: number, b: number, grade: Grade): [number, number, number];
  gradeAt(layer: Layer, t?: number): Grade;
  isNeutral(grade: Grade): boolean;
  /** The layer has a grade at that time which changes something. */
  needed(layer: Layer | null | undefined, t?: number): boolean;
  /** Grades all pixels of the context's canvas. */
  applyCanvas(ctx: CanvasRenderingContext2D, grade: Grade, options?: ApplyOptions): Backend;
  applyPerPixel(image: ImageData, grade: Grade, mask?: ImageData | null): void;
  applyImage(image: ImageData, grade: Grade, mask?: ImageData | null): ImageData;
  backend(): Exclude<Backend, "skip">;
  lastBackend: Backend;
  forcePerPixel: boolean;
  adjMode(layer: Layer): AdjScope["mode"];
  /** The adjustment layer covers the composition exactly. */
  isFullFrame(layer: Layer, t: number, comp: Composition): boolean;
  /** Grades what has been drawn so far by an adjustment layer. */
  applyAdjustment(ctx: CanvasRenderingContext2D, layer: Layer, t: number, comp: Composition): void;
  keyOrVal(layer: Layer, id: GradeId): EffectValue;
  aeEffects(layer: Layer | null | undefined): AEEffect[];
  /** Back to the defaults; expressions stay. Runs inside an edit. */
  resetLayer(layer: Layer, keepKeys?: boolean): void;
}

/** What an adjustment layer grades: everything below it, or the layers of the same composition that are ticked. */
export interface AdjScope {
  mode: "all" | "sel";
  targets: string[];
}

export interface AdjLayerApi {
  mode(layer: Layer): AdjScope["mode"];
  targets(layer: Layer): string[];
  /** The layers of the open composition that may be ticked, from the top. */
  candidates(layer: Layer): Layer[];
  /** Both run inside an edit. */
  setMode(layer: Layer, mode: AdjScope["mode"]): void;
  setTarget(layer: Layer, id: string, on: boolean): void;
}

declare module "../../core/records" {
  interface Layer extends Partial<Record<GradeId, number>> {
    /** False switches the grade off and keeps its values. */
    colorOn?: boolean;
    adj?: AdjScope;
  }
}

declare module "../../core/app" {
  interface Namespaces {
    Color?: ColorApi;
    AdjLayer?: AdjLayerApi;
  }
}

export const Color = {} as ColorApi;
App.Color = Color;

export const AdjLayer = {} as AdjLayerApi;
App.AdjLayer = AdjLayer;
