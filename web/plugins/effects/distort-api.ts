import { App } from "../../core/app";
import type { SectionPort } from "../../core/defs";
import type { Layer, LayerSize } from "../../core/records";

/** A point in a layer's picture: (0, 0) is the top left corner, and (1, 1) the bottom right one. */
export type UV = [u: number, v: number];

/**
 * How a layer is deformed: by moving its four corners ("distort"), or the nine points of a 3 × 3 grid ("warp").
 * Each point is moved by an offset (du, dv). Corners are listed clockwise from the top left one, grid points row by
 * row.
 */
export type DistortMode = "distort" | "warp";
export type PropId = DistortMode;

export interface WarpPreset {
  id: string;
  label: string;
  /** Returns how far the deformation moves each point of the grid, for a strength from 0 to 1. */
  offsets(strength: number): number[];
}

export interface PresetOptions {
  layer?: Layer;
  t?: number;
  /** Set if the caller has already begun an edit. No undo step is created then. */
  noEdit?: boolean;
}

/** Deforms a layer by moving its four corners (`distort`) or the points of a grid (`warp`). */
export interface DistortWarpApi {
  /** Adds the buttons for deforming the layer to the transform section of the properties panel. */
  buildTransformFields(box: HTMLElement, layer: Layer, section: SectionPort): void;
  /**
   * Returns how far a deformation moves the layer's corners or grid points, as offsets (du, dv). `t` is a time in
   * seconds, by default that of the playhead.
   */
  value(layer: Layer, id: PropId, t?: number): readonly number[];
  distortCorners(distort: readonly number[]): UV[];
  mapUV(distort: readonly number[], warp: readonly number[], u: number, v: number): UV;
  needed(layer: Layer | null | undefined, t: number, size?: LayerSize): boolean;
  isIdentity(layer: Layer, t: number): boolean;
  /** Draws the layer's content with its deformation. The context must use the layer's coordinates. */
  draw(
    ctx: CanvasRenderingContext2D,
    layer: Layer,
    t: number,
    size: LayerSize,
    content: (ctx: CanvasRenderingContext2D) => void,
  ): void;
  /**
   * `ident8` and `ident18` return the values of a layer without deformation: 8 for its corners, 18 for the points of
   * its grid.
   */
  ident8(): number[];
  ident18(): number[];
  nearZero(list: readonly number[] | null | undefined): boolean;
  isVisual(layer: Layer): boolean;

  /** The deformation that the user is editing in the viewer, and the id of its layer. */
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
  /**
   * Removes the deformation that the user is editing in the viewer. If none is being edited, removes `which`, or by
   * default both deformations: moved corners and moved grid points.
   */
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
