import { App } from "../../core/app";
import type { SectionPort } from "../../core/defs";
import type { Layer, LayerSize } from "../../core/records";

/**
 * Points of a layer's frame are given as (u, v): (0, 0) is its top left corner, (1, 1) the bottom right one.
 * Deformations are lists of offsets (du, dv): `distort` of the corners from the top left one clockwise, `warp` of the
 * nine points of a grid, row by row.
 */
export type UV = [u: number, v: number];

export type DistortMode = "distort" | "warp";
export type PropId = DistortMode;

export interface WarpPreset {
  id: string;
  label: string;
  /** The grid's offsets at a strength from 0 to 1. */
  offsets(strength: number): number[];
}

export interface PresetOptions {
  layer?: Layer;
  t?: number;
  /** Inside an edit of the caller: no undo step and no events. */
  noEdit?: boolean;
}

/** Four-corner distortion and warp grid of a layer's content. */
export interface DistortWarpApi {
  /** Adds its rows to the end of the transform section. */
  buildTransformFields(box: HTMLElement, layer: Layer, section: SectionPort): void;
  /** The final value at a time, the playhead's by default. */
  value(layer: Layer, id: PropId, t?: number): readonly number[];
  distortCorners(distort: readonly number[]): UV[];
  mapUV(distort: readonly number[], warp: readonly number[], u: number, v: number): UV;
  needed(layer: Layer | null | undefined, t: number, size?: LayerSize): boolean;
  isIdentity(layer: Layer, t: number): boolean;
  /** Draws the layer's content deformed; the context has the layer's coordinates. */
  draw(
    ctx: CanvasRenderingContext2D,
    layer: Layer,
    t: number,
    size: LayerSize,
    content: (ctx: CanvasRenderingContext2D) => void,
  ): void;
  ident8(): number[];
  ident18(): number[];
  nearZero(list: readonly number[] | null | undefined): boolean;
  isVisual(layer: Layer): boolean;

  /** What is edited on the picture, and on which layer. */
  mode(): DistortMode | null;
  modeLayerId(): string | null;
  readonly dragging: boolean;
  setMode(mode: DistortMode | null, layer?: Layer | null): void;
  toggleMode(mode: DistortMode): void;
  readonly PRESETS: readonly WarpPreset[];
  readonly CYAN: string;
  lastStrength(): number;
  setStrength(percent: number): void;
  applyWarpPreset(id: string, strength?: number, options?: PresetOptions): number[] | undefined;
  /** The one in whose mode the picture is, else what is asked for, else both. */
  reset(which?: DistortMode): void;
}

declare module "../../core/records" {
  interface Layer {
    distort?: number[];
    warp?: number[];
  }
}

declare module "../../core/app" {
  interface Namespaces {
    DistortWarp?: DistortWarpApi;
  }
}

export const DistortWarp = {} as DistortWarpApi;
App.DistortWarp = DistortWarp;
