import { App } from "../../core/app";
import type { Bitmap } from "../../core/bitmap";
import type { Box } from "../../core/box";
import type { Point } from "../../core/geometry";
import type { ViewerApi } from "../../core/ports";
import type { Layer } from "../../core/records";
import type { FlatPath, PathVertex } from "../../model/path/bezier";

/** How a new mask meets the selection that is there. */
export type SelectionOp = "replace" | "add" | "sub";

/** The one selection: how much of each pixel of one layer is selected. */
export interface PixelSelection {
  layerId: string;
  /** The layer's size in pixels. */
  w: number;
  h: number;
  /** 0 to 255 for each pixel, row by row. Never all 0. */
  mask: Uint8Array;
  /** Around all that is not 0. */
  bbox: Box;
}

/** A selection as the undo history keeps it: `r` holds each value and how often it follows in the mask. */
export interface SelectionSnapshot {
  layerId: string;
  w: number;
  h: number;
  r: Int32Array;
}

/** What is selected of a layer, in a box of its pixels. */
export interface SelectedPart {
  layer: Layer;
  /** How much of each pixel is selected, 0 to 255, row by row from the corner of `frame` on. */
  mask: Uint8Array;
  frame: { x: number; y: number; w: number };
  bx: number;
  by: number;
  bw: number;
  bh: number;
}

/** Its pixels, cut out. */
export interface PixelExtraction extends SelectedPart {
  canvas: Bitmap;
}

/** Copied pixels on their way to another time or place. */
export interface PixelClipboard {
  /** A drawing of its own with the pixels, which stands where they were. It belongs to no composition. */
  piece: Layer;
  /** The row of the layer that they came from. */
  row: string | undefined;
  /** The composition and the document that they came from. */
  compId: string;
  mark: symbol;
}

/** The selection pen's path, in composition coordinates. */
export interface SelectionPath {
  pts: PathVertex[];
  closed: boolean;
}

/** Points are in composition coordinates. What changes the selection is one undo step. */
export interface PixelSelApi {
  /** A selection lies on a layer of the open composition. */
  has(): boolean;
  /** The selection, wherever its layer is. */
  get(): PixelSelection | null;
  /** The selection's layer, when it is in the open composition. */
  layer(): Layer | null;
  clipboard(): PixelClipboard | null;

  clear(): void;
  /** Takes the mask, which has a byte for each pixel of the layer, over. */
  setMask(layer: Layer, mask: Uint8Array, op?: SelectionOp): void;
  selectAll(layer?: Layer | null): boolean;
  invert(): boolean;
  _snap(): SelectionSnapshot | null;
  /** Records no step. */
  _setSnap(snapshot: SelectionSnapshot | null): void;

  /** Selects the colour under a point; completes once the pixels are looked through. */
  wandAt(x: number, y: number, op?: SelectionOp): Promise<boolean>;
  /** Two corners of a rectangle or an ellipse, or the vertices of a polygon. */
  shapeSelect(kind: "rect" | "ellipse" | "lasso", points: readonly Point[], op?: SelectionOp): boolean;
  pathSelect(path: FlatPath, op?: SelectionOp, layer?: Layer | null, label?: string): boolean;
  /** Without small islands and holes, and with a smooth edge. Answers the mask itself when there is nothing to do. */
  refineMask(mask: Uint8Array, w: number, h: number, minSize: number, smooth: number): Uint8Array;

  /** The selected pixels as a layer of their own, copied or cut. */
  toLayer(cut: boolean, toClipboard?: boolean): Layer | null;
  clearPixels(): boolean;
  copy(): boolean;
  cut(): Layer | null;
  paste(): Layer | null;

  penPath(): SelectionPath;
  penClear(): void;
  /** Selects inside the selection pen's path, or inside the path that the pen edits, which goes. */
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

/** Pixels selected on a picture; implemented by the files of this folder. */
export const PixelSel = {} as PixelSelApi;
App.PixelSel = PixelSel;
