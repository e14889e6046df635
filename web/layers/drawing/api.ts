import { App } from "../../core/app";
import type { Bitmap, Pen } from "../../core/bitmap";
import type { Box } from "../../core/box";
import type { Point } from "../../core/geometry";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { ViewerApi } from "../../core/ports";
import type { Layer, LayerData } from "../../core/records";
import type { HistoryEntry } from "../../model/history/api";
import type { ToolHandlers } from "./tool-kinds";
import type { OldPixels } from "./under";

/** A brush stroke that is shown but not yet painted into the bitmap. */
export interface LiveStroke {
  /** Whether the stroke was painted into the bitmap or cancelled. */
  done: boolean;
  /** Number of pixels by which the stroke extends beyond the bitmap. */
  readonly bleed?: number;
  /** Draws the bitmap including the stroke. The bitmap's top left corner is at (ox, oy). */
  preview(ctx: CanvasRenderingContext2D, ox: number, oy: number): void;
}

/** A finished brush stroke, in pixels of the edit's bitmap. */
export interface PaintedStroke {
  erase: boolean;
  color: string;
  /** Width in bitmap pixels. */
  sizePx: number;
  /** Opacity in percent. */
  opacity: number;
  points: readonly Point[];
}

/** A stroke in the layer's stroke log, for features that draw strokes again. The log never changes the bitmap. */
export interface StrokeRecord {
  readonly id: string;
  /** `e`: 1 for an eraser stroke, 0 for paint. `c`: the stroke's colour. */
  readonly e: 0 | 1;
  readonly c: string;
  /** `w`: width in bitmap pixels; `a`: opacity from 0 to 1. */
  readonly w: number;
  readonly a: number;
  /** Coordinates of all points (x, y, x, y, …) in bitmap pixels. */
  readonly p: readonly number[];
}

/**
 * A rectangle of new pixels for a bitmap. Its image data may be reused as soon as the next rectangle is requested.
 */
export interface PaintPiece {
  x: number;
  y: number;
  /** The old pixels; if omitted, they are read from the bitmap. */
  before?: ImageData;
  after: ImageData;
}

/** One drag with a painting tool, from `begin` to `end`. It becomes one undo step. */
export interface PaintEdit {
  layer: Layer;
  /** The bitmap and its drawing context. */
  canvas: Bitmap;
  ctx: Pen;
  /** Copy of the bitmap before the edit. Null for a tool that changes the bitmap only at the end (option `late`). */
  snap: Bitmap | null;
  /**
   * The old pixels, stored for undo. A tool that paints only at the end (`late`) can store the pixels of an area
   * before it paints there, which makes `end` faster.
   */
  under: OldPixels;
  /**
   * Area in which a tool may paint that changes the bitmap only at the end (`late`). If it paints outside the bitmap,
   * the bitmap is enlarged.
   */
  room: Box;
  /** Box around all changed pixels. Tools extend it with `grow`. */
  box: Box | null;
  /** Whether the edit erases. Alpha lock doesn't apply then. */
  erase: boolean;
  /** The stroke to be added to the layer's stroke log. */
  stroke?: PaintedStroke;
  /** Whether the edit clears the drawing and its stroke log. */
  clear?: boolean;
  /** Position of the layer's final bitmap inside the edit's bitmap, if they differ. */
  shift?: Point;
}

export interface PaintOptions {
  /** Whether the tool may paint outside the bitmap, which then grows. */
  grow?: boolean;
  /**
   * Whether the tool changes the bitmap only at the end (with `Draw.paint`) and shows its stroke by itself. Copying a
   * large bitmap at the start of a stroke would cause a noticeable delay.
   */
  late?: boolean;
}

/** Lets another module take part in every paint edit. */
export interface PaintPart extends Ordered {
  /** Called before the bitmap is copied for undo. The module may replace the layer's bitmap during the edit. */
  begin?(layer: Layer, options: PaintOptions): void;
  /**
   * Returns the area, in bitmap pixels, in which a tool may paint that changes the bitmap only at the end (`late`).
   */
  room?(layer: Layer, options: PaintOptions): Box | null;
  /**
   * Called when a tool that paints only at the end (`late`) is about to paint in `box`. The module may enlarge the
   * bitmap and set the edit's `shift`.
   */
  widen?(edit: PaintEdit, box: Box): void;
  /**
   * Called when the pixels are final, just before the undo step is added to the history. The module can extend the
   * step (`History.chain`), change the area that the step restores (`rect`), or return another step to use instead.
   */
  end?(edit: PaintEdit, step: HistoryEntry): HistoryEntry | void;
  /** Called when the edit ends without an undo step. Restores what `begin` has replaced. */
  cancel?(layer: Layer): void;
}

/** Describes how a bitmap gets a new size or position while the picture stays at the same place on screen. */
export interface FrameMove {
  /** Distance by which the pixels move inside the bitmap. */
  pixels: Point;
  /** Distance by which the layer's own coordinates move. Their origin is the centre of the bitmap. */
  local: Point;
  /** Previous size of the bitmap, if the size changes. */
  from?: { w: number; h: number };
}

/**
 * Moves data that is stored in bitmap pixels or layer coordinates (such as the anchor point) when the size of a
 * drawing's bitmap changes.
 */
export interface FrameFollower extends Ordered {
  /**
   * Whether the data is part of the document, so that undo restores it. All other data is moved back by calling
   * `move`.
   */
  saved?: boolean;
  move?(layer: Layer, by: FrameMove): void;
  /**
   * Returns true if the data is relative to the bitmap's size and can't be moved, so that the size must not change.
   */
  holds?(layer: Layer): boolean;
  /**
   * Returns true if the data needs a bitmap that fits closely around the picture. A photo then keeps its size when it
   * becomes a drawing.
   */
  closes?(layer: Layer): boolean;
}

/**
 * One step of the conversion between a point of the layer and the bitmap pixel that is shown there, for example for a
 * bent layer.
 */
export interface PointStep extends Ordered {
  /**
   * Returns the point's place in the layer without deformation; null or undefined if this step doesn't change points.
   */
  toRest(layer: Layer, point: Point, t: number): Point | null | undefined;
  /**
   * Converts points (x, y, x, y, …) of the layer without deformation to their places in the deformed layer.
   * Overwrites `points`. Returns false if this step doesn't change points.
   */
  fromRest(layer: Layer, points: Float64Array, t: number): boolean;
  /** Copies the deformation to another layer of the same size. */
  pass(from: Layer, to: Layer): void;
}

/** Whether a brush can paint on the layer. A photo is converted to a drawing first. */
export const isPaintable = (layer: Layer | null | undefined): boolean =>
  layer?.type === "drawing" || layer?.type === "image";

export interface DrawApi {
  /** Longest side in pixels that a bitmap can get by conversion, growing or merging. */
  MAX_SIDE: number;
  /**
   * Returns the layer to paint on: the selected drawing, a converted photo, or a new drawing. Returns null if
   * painting isn't possible; the user is then told why.
   */
  activeLayer(): Layer | null;
  /** Converts an image layer to a drawing. Returns false if that isn't possible. */
  convertImage(layer: Layer, quiet?: boolean): boolean;
  begin(layer: Layer, options?: PaintOptions): PaintEdit;
  /** Ends the current paint edit as if its tool was interrupted. Call this before reading pixels for another edit. */
  finish(): void;
  /** Whether the layer is being painted on. Its pixels then change without events. */
  isOpen(layer: Layer): boolean;
  /**
   * Writes new pixels into the bitmap for a tool that paints only at the end (`late`). The rectangles in `pieces`
   * must not overlap, and `box` must contain all of them.
   */
  paint(edit: PaintEdit, box: Box, pieces: Iterable<PaintPiece>): void;
  /** Extends the edit's box of changed pixels by a square around the pixel (x, y). `r`: half the square's side. */
  grow(edit: PaintEdit, x: number, y: number, r: number): void;
  /** Restores the bitmap as it was before the edit. */
  reset(edit: PaintEdit): void;
  /** Ends the edit and adds it to the history. If nothing has changed, returns null and restores everything. */
  end(edit: PaintEdit, label: string): HistoryEntry | null;
  /**
   * Ends an edit without an undo step. If the edit has enlarged the bitmap, the layer gets its old, smaller bitmap
   * back, with the painted pixels that are inside it.
   */
  cancelGrow(layer: Layer): void;
  keepAlpha(edit: PaintEdit, x: number, y: number, w: number, h: number): void;
  /** Converts a point of the composition to a pixel of the layer's bitmap or picture. */
  toLocal(layer: Layer, x: number, y: number): Point;
  /**
   * Tells the user, once in each edit, that paint at this point will not be visible, and why. `seen` and `at` are the
   * same point, in composition pixels and in bitmap pixels.
   */
  tellBeyond(edit: PaintEdit, seen: Point, at: Point): void;
  /**
   * Converts points of the undeformed layer (x, y, x, y, …) to the places where the deformed layer shows them; null
   * if the layer isn't deformed.
   */
  bentPoints(layer: Layer, points: Float64Array): Float64Array | null;
  /** Converts a length from composition pixels to bitmap pixels. */
  sizeFor(layer: Layer, size: number): number;
  /** Draws the brush cursor: two rings around the pointer. `size` is in composition pixels. */
  brushCursor(ctx: CanvasRenderingContext2D, viewer: ViewerApi, size: number): void;
  /** Whether another module's data requires that the layer's bitmap keeps its size. */
  keepsFrame(layer: Layer): boolean;
  /** Whether the layer should have no empty space around its picture, even though it could grow. */
  wantsClose(layer: Layer): boolean;
  /**
   * Lets all modules move their data after the bitmap has got a new size or position. `restored`: undo has already
   * restored the data that is part of the document.
   */
  moveFrame(layer: Layer, by: FrameMove, restored?: boolean): void;
  /** Moves only data in layer coordinates, so that the picture stays at its place on screen. */
  _shiftLocal(layer: Layer, dx: number, dy: number): void;
  /**
   * Fills the connected area of similar colour around a pixel. Returns the changed box, or null if the pixel is
   * outside the bitmap.
   *
   * `frame` is the visible part of the bitmap: lines that touch its edges close an area.
   */
  floodFill(
    canvas: Bitmap,
    x: number,
    y: number,
    color: string,
    tolerance?: number,
    grow?: number,
    frame?: Box | null,
  ): Box | null;
  strokePath(
    ctx: Pen,
    points: readonly Point[],
    size: number,
    color: string,
    alpha?: number,
    erase?: boolean,
  ): void;
  /** Event handlers for a tool that draws a freehand line, and for one that draws a shape between two points. */
  freehand: ToolHandlers["freehand"];
  shape: ToolHandlers["shape"];
  /**
   * Returns the smallest box around all paint in the layer's bitmap; null if the bitmap is empty. The result is
   * cached.
   */
  painted(layer: Layer): Box | null;
  /** Call this after changing a bitmap outside of a paint edit. `box` contains the changed pixels, if known. */
  pixelsChanged(layer: Layer, box?: Box): void;
}

export interface DrawingData extends LayerData {
  w: number;
  h: number;
  /** Id of the medium that the drawing was made from, and the medium's place in the bitmap: x, y, width, height. */
  fromMedia?: string;
  imgRect?: [number, number, number, number];
}

declare module "../../core/records" {
  interface Layer {
    /** Whether painting keeps the transparency of each pixel. */
    alphaLock?: boolean;
  }

  interface LayerRuntime {
    stroke?: LiveStroke | null;
    /** Strokes painted on the layer, oldest first. A change replaces the whole list. */
    strokeLog?: readonly StrokeRecord[];
  }
}

/** Modules with data in bitmap pixels or layer coordinates, which must move when the size of a bitmap changes. */
export const frameFollowers = new OrderedList<FrameFollower>("Khung lớp vẽ");

/** Steps that convert a point of the displayed layer to a point of its bitmap, the outermost step first. */
export const pointSteps = new OrderedList<PointStep>("Điểm của lớp");

/** Modules that take part in painting, for example to extend the undo step. */
export const strokeParts = new OrderedList<PaintPart>("Phần của nét vẽ");

declare module "../../core/app" {
  interface Namespaces {
    Draw: DrawApi;
  }
}

/** Functions for painting on drawing layers. The other files of this folder add them. */
export const Draw = {} as DrawApi;
App.Draw = Draw;
