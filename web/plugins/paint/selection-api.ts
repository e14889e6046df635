import { App } from "../../core/app";
import type { Bitmap } from "../../core/bitmap";
import type { Box } from "../../core/box";
import type { Point } from "../../core/geometry";
import type { ViewerApi } from "../../core/ports";
import type { Layer } from "../../core/records";
import type { FlatPath, PathVertex } from "../../model/path/bezier";
import type { RowLinker } from "../../model/tracks/linked-rows";

/** How a new mask is combined with the existing selection. */
export type SelectionOp = "replace" | "add" | "sub";

/** The selected pixels of one layer. Only one selection exists at a time. */
export interface PixelSelection {
  layerId: string;
  /** Size of the layer in pixels. */
  w: number;
  h: number;
  /** How much each pixel is selected, from 0 to 255, row by row. At least one value isn't 0. */
  mask: Uint8Array;
  /** Bounding box of all values in `mask` that aren't 0. */
  bbox: Box;
}

/** A compressed selection for the undo history. `r` contains pairs of a value and the number of its repetitions. */
export interface SelectionSnapshot {
  layerId: string;
  w: number;
  h: number;
  r: Int32Array;
}

/** A rectangular part of a layer, and how much each of its pixels is selected. */
export interface SelectedPart {
  /**
   * The layer. If it is a small vector graphic that is shown large, this is a temporary layer with a larger drawing of
   * the graphic.
   */
  layer: Layer;
  /** How much each pixel is selected, from 0 to 255, row by row. */
  mask: Uint8Array;
  /** The area of the layer that `mask` covers: its upper left corner (`x`, `y`) and its width `w`, in pixels. */
  frame: { x: number; y: number; w: number };
  /** Upper left corner (`bx`, `by`) and size (`bw`, `bh`) of this part of the layer, in pixels of the layer. */
  bx: number;
  by: number;
  bw: number;
  bh: number;
}

/** Selected pixels, copied into a bitmap. */
export interface PixelExtraction extends SelectedPart {
  canvas: Bitmap;
}

/** Pixels on the editor's own clipboard. */
export interface PixelClipboard {
  /** A drawing that contains the copied pixels in their original place. It belongs to no composition. */
  piece: Layer;
  /**
   * Moves a pasted layer so that its pixels appear where they were copied. Needed if a parent, bone or path moved the
   * copied layer, but doesn't move the pasted one.
   */
  moveToOriginalPlace(layer: Layer): void;
  /** Gives the timeline row of a pasted layer the same parent and matte that the copied layer's row had. */
  linkRows: RowLinker;
  /** Id of the timeline row from which the pixels were copied. */
  row: string | undefined;
  /** Id of the composition from which the pixels were copied. */
  compId: string;
  /** Identifies the project from which the pixels were copied. */
  mark: symbol;
}

/** The path of the selection pen, in coordinates of the composition. */
export interface SelectionPath {
  pts: PathVertex[];
  closed: boolean;
}

/** Selects pixels. Points are in coordinates of the composition. Each change of the selection is one undo step. */
export interface PixelSelApi {
  /** Whether pixels of a layer in the open composition are selected. */
  has(): boolean;
  /** Returns the selection, even if its layer isn't in the open composition. */
  get(): PixelSelection | null;
  /** Returns the layer on which pixels are selected, or null if it isn't in the open composition. */
  layer(): Layer | null;
  clipboard(): PixelClipboard | null;

  clear(): void;
  /**
   * Selects the pixels of a mask. The mask has one byte per pixel of the layer, and must not be changed afterwards.
   */
  setMask(layer: Layer, mask: Uint8Array, op?: SelectionOp): void;
  selectAll(layer?: Layer | null): boolean;
  invert(): boolean;
  _snap(): SelectionSnapshot | null;
  /** Restores a selection without recording an undo step. */
  _setSnap(snapshot: SelectionSnapshot | null): void;

  /** Selects all pixels that resemble the one at the given point. Resolves when the selection is finished. */
  wandAt(x: number, y: number, op?: SelectionOp): Promise<boolean>;
  /**
   * Selects the pixels inside a shape. `points` contains two opposite corners of a rectangle or ellipse, or the
   * vertices of a polygon.
   */
  shapeSelect(kind: "rect" | "ellipse" | "lasso", points: readonly Point[], op?: SelectionOp): boolean;
  pathSelect(path: FlatPath, op?: SelectionOp, layer?: Layer | null, label?: string): boolean;
  /**
   * Removes small islands and holes from a mask and smooths its edge. If nothing needs to be done, returns the mask
   * itself.
   */
  refineMask(mask: Uint8Array, w: number, h: number, minSize: number, smooth: number): Uint8Array;

  /** Copies or cuts the selected pixels to a new layer. */
  toLayer(cut: boolean, toClipboard?: boolean): Layer | null;
  clearPixels(): boolean;
  copy(): boolean;
  cut(): Layer | null;
  paste(): Layer | null;

  penPath(): SelectionPath;
  penClear(): void;
  /**
   * Selects the inside of the selection pen's path. If the selection pen has no path, uses the path that the normal
   * pen tool is editing, and deletes that path.
   */
  pathToSelection(op: SelectionOp): boolean;

  drawOverlay(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void;
}

declare module "../../core/app" {
  interface Namespaces {
    PixelSel?: PixelSelApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "pixelsel:changed": { has: boolean };
  }
}

/** Selects pixels. Other plugins import this object, and the files in `selection/` add its members. */
export const PixelSel = {} as PixelSelApi;
App.PixelSel = PixelSel;
