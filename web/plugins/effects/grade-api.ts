import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import type { Box } from "../../engine/mesh/mesh";
import type { Interpolation } from "../../model/layer";
import type { Grade, GradeId } from "./grade/formula";

/** A parameter of the colour correction, such as brightness, with its name and range in the panel. */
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
  /** Canvas of the same size as the corrected one. Its alpha is the strength of the correction in each pixel. */
  mask?: HTMLCanvasElement;
  /** Bounding box of the pixels that need a correction. Pixels outside of the box may stay unchanged. */
  box?: Box;
}

/**
 * How a colour correction was computed: on the graphics card, or pixel by pixel. "skip" means that it changes
 * nothing.
 */
export type Backend = "skip" | "gpu" | "pixel";

export type EffectValue = { v: number } | { keys: { t: number; v: number; i: Interpolation }[] };

/**
 * An effect of After Effects that changes colours in the same way as one part of this program's colour correction. Used
 * for exports. Each property has an internal name in After Effects (`match`), an English name (`alt`), and a value or
 * keyframes (`rec`).
 */
export interface AEEffect {
  match: string;
  name: string;
  /** Internal name of a similar effect for older versions of After Effects, which lack the effect described here. */
  fallback?: string;
  props: { match: string; alt: string; rec: EffectValue }[];
  /** Text for the exported layer's comment and for the export's warnings. */
  note?: string;
}

/** Colour correction of layers. */
export interface ColorApi {
  /** Names of the parameters. Each one is also the name of a layer's field that can be animated. */
  NAMES: readonly GradeId[];
  isVisual(layer: Layer): boolean;
  PROPS: Readonly<Record<GradeId, GradeParam>>;
  /** Corrects one colour. Channels are from 0 to 1. */
  applyRGB(r: number, g: number, b: number, grade: Grade): [number, number, number];
  gradeAt(layer: Layer, t?: number): Grade;
  isNeutral(grade: Grade): boolean;
  /** Whether the layer has a colour correction at the time `t` that changes something. */
  needed(layer: Layer | null | undefined, t?: number): boolean;
  /** Corrects the colours of the context's canvas, on the graphics card if possible. */
  applyCanvas(ctx: CanvasRenderingContext2D, grade: Grade, options?: ApplyOptions): Backend;
  /** Corrects the colours of `image` on the processor. `applyImage` does the same, and also returns `image`. */
  applyPerPixel(image: ImageData, grade: Grade, mask?: ImageData | null): void;
  applyImage(image: ImageData, grade: Grade, mask?: ImageData | null): ImageData;
  backend(): Exclude<Backend, "skip">;
  lastBackend: Backend;
  forcePerPixel: boolean;
  adjMode(layer: Layer): AdjScope["mode"];
  /** Whether the adjustment layer covers the composition exactly. */
  isFullFrame(layer: Layer, t: number, comp: Composition): boolean;
  /**
   * Corrects the colours of everything that has been drawn so far, with the settings of the adjustment layer `layer`.
   */
  applyAdjustment(ctx: CanvasRenderingContext2D, layer: Layer, t: number, comp: Composition): void;
  /** Returns the keyframes of a colour correction parameter, or its fixed value if it has no keyframes. */
  keyOrVal(layer: Layer, id: GradeId): EffectValue;
  aeEffects(layer: Layer | null | undefined): AEEffect[];
  /**
   * Switches the layer's colour correction on and sets all its parameters to 0. Their keyframes are deleted unless
   * `keepKeys` is true. Call this inside an edit.
   */
  resetLayer(layer: Layer, keepKeys?: boolean): void;
}

/**
 * The layers whose colours an adjustment layer corrects: all layers below it ("all"), or only the chosen ones
 * ("sel"). `targets` contains the ids of the chosen layers.
 */
export interface AdjScope {
  mode: "all" | "sel";
  targets: string[];
}

export interface AdjLayerApi {
  mode(layer: Layer): AdjScope["mode"];
  targets(layer: Layer): string[];
  /**
   * Returns the layers of the open composition that the adjustment layer can affect, from the top. The user can limit
   * the adjustment layer to some of them.
   */
  candidates(layer: Layer): Layer[];
  /**
   * Sets whether the adjustment layer affects all layers below it or only chosen ones. Call `setMode` and `setTarget`
   * only inside an edit.
   */
  setMode(layer: Layer, mode: AdjScope["mode"]): void;
  setTarget(layer: Layer, id: string, on: boolean): void;
}

declare module "../../core/records" {
  interface Layer extends Partial<Record<GradeId, number>> {
    /** False switches the colour correction off, but keeps its values. */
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
