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
  /**
   * False while the user draws the stroke. True as soon as the stroke was painted into the bitmap, and also if the
   * stroke was cancelled.
   */
  done: boolean;
  /** Number of pixels by which the stroke extends beyond the bitmap. */
  readonly bleed?: number;
  /** Draws the bitmap including the stroke. The bitmap's top left corner is at (ox, oy). */
  preview(ctx: CanvasRenderingContext2D, ox: number, oy: number): void;
}

/** A finished brush stroke, in pixels of the bitmap on which it was painted. */
export interface PaintedStroke {
  erase: boolean;
  color: string;
  /** Width of the stroke, in pixels of the bitmap. */
  sizePx: number;
  /** Opacity of the stroke, in percent. */
  opacity: number;
  points: readonly Point[];
}

/**
 * A stroke that was painted on a drawing. The project contains the drawing's pixels and also a list of its strokes.
 * The drawing is always shown from its pixels. The strokes are needed for animations in which a hand seems to draw
 * the picture.
 */
export interface StrokeRecord {
  readonly id: string;
  /** `e`: 1 for an eraser stroke, 0 for paint. `c`: the stroke's colour. */
  readonly e: 0 | 1;
  readonly c: string;
  /** `w`: width of the stroke in bitmap pixels; `a`: opacity of the stroke from 0 to 1. */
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
  /** The old pixels, stored for undo. */
  under: OldPixels;
  /**
   * Area in which the tool may paint, in bitmap pixels. It may be larger than the bitmap, which is enlarged when a
   * stroke ends outside it.
   */
  room: Box;
  /**
   * Box around all pixels that the tool has changed so far; null if there are none. Tools enlarge the box by calling
   * `Draw.grow`.
   */
  box: Box | null;
  /** Whether the edit erases. Alpha lock doesn't apply then. */
  erase: boolean;
  /** The stroke to be added to the drawing's list of strokes. */
  stroke?: PaintedStroke;
  /** Whether the edit clears the drawing and its list of strokes. */
  clear?: boolean;
  /**
   * Set if the edit has changed the bitmap's size: position of the new bitmap's top left corner, in pixels of the
   * bitmap with which the edit began.
   */
  shift?: Point;
}

export interface PaintOptions {
  /** Whether the tool may paint outside the bitmap, which then grows. */
  grow?: boolean;
  /**
   * Whether the tool changes the bitmap only when the stroke ends (with `Draw.paint`), and shows the unfinished
   * stroke by itself. Copying a large bitmap at the start of a stroke would cause a noticeable delay.
   */
  late?: boolean;
}

/**
 * Functions that are called during every drag with a painting tool. Other parts of the program use them, for example
 * to enlarge the bitmap.
 *
 * `begin`, `widen` and `end` may throw an `IncompletePicture` if there is no memory for a bitmap. The edit is then
 * refused, so they must not have changed anything before.
 */
export interface PaintHooks extends Ordered {
  /** Called before the bitmap is copied for undo. May give the layer another bitmap until the edit ends. */
  begin?(layer: Layer, options: PaintOptions): void;
  /**
   * Returns the area in which the tool may paint, in bitmap pixels; null for the area of the bitmap. Called only for
   * tools with the option `late`, which change the bitmap when the stroke ends.
   */
  room?(layer: Layer, options: PaintOptions): Box | null;
  /**
   * Called before a finished stroke is painted into the bitmap. `box` is the box around the stroke, in bitmap pixels.
   * If this box extends beyond the bitmap, the function must enlarge the bitmap and set `edit.shift` to the position
   * of the new top left corner.
   */
  widen?(edit: PaintEdit, box: Box): void;
  /**
   * Called when the pixels are final, just before the undo step is added to the history. May extend the step
   * (`History.chain`), change the area that the step restores (`rect`), or return another step to use instead.
   */
  end?(edit: PaintEdit, step: HistoryEntry): HistoryEntry | void;
  /**
   * Called when the edit ends without an undo step. If `begin` has given the layer another bitmap, restores the old
   * one.
   */
  cancel?(layer: Layer): void;
}

/**
 * After a drawing's bitmap was enlarged or cropped, some positions that are stored for the drawing must be corrected.
 * These are the distances to add.
 */
export interface FrameMove {
  /** Correction of positions that are measured from the bitmap's top left corner. */
  pixels: Point;
  /** Correction of positions that are measured from the bitmap's centre, such as the anchor point. */
  local: Point;
  /** Previous size of the bitmap, if the size changes. */
  from?: { w: number; h: number };
}

/**
 * Corrects positions that are stored for a drawing, such as its anchor point, when the drawing's bitmap gets another
 * size. Such positions are measured from the bitmap's corner or centre.
 */
export interface FrameFollower extends Ordered {
  /**
   * Whether `move` corrects positions that are saved in the project, such as masks. Undo restores these positions by
   * itself, so `move` isn't called again after undo.
   */
  saved?: boolean;
  /** Corrects the positions of a layer whose bitmap has got another size. `by` describes the change. */
  move?(layer: Layer, by: FrameMove): void;
  /**
   * Returns true if the bitmap must keep its size, because the layer has settings that depend on the size, such as a
   * distortion.
   */
  needsFixedSize?(layer: Layer): boolean;
  /**
   * Returns true if the drawing's bitmap should be only as large as the picture. For example, pins deform the whole
   * bitmap, so empty space around the picture would be deformed too.
   */
  needsTightBitmap?(layer: Layer): boolean;
  /**
   * Names of layer fields that `enlarge` adapts, or that don't depend on the size of the layer's picture. The picture
   * is only enlarged if the layer has no other fields.
   */
  fields?: readonly string[];
  /**
   * Multiplies everything that is measured in pixels of the layer's picture by `factor`. Called when the picture gets
   * more pixels, and the layer a smaller scale.
   */
  enlarge?(layer: Layer, factor: number): void;
}

/**
 * One kind of deformation, such as deformation by pins. Converts between points on the deformed layer, as the user
 * sees it, and points on the layer without this deformation.
 */
export interface PointStep extends Ordered {
  /**
   * Converts a point on the deformed layer to the matching point on the layer without deformation. Returns null or
   * undefined if both points are the same.
   */
  toRest(layer: Layer, point: Point, t: number): Point | null | undefined;
  /**
   * Converts points (x, y, x, y, …) on the layer without deformation to the matching points on the deformed layer.
   * Overwrites `points`. Returns false if the points don't change.
   */
  fromRest(layer: Layer, points: Float64Array, t: number): boolean;
}

/** An effect that pixels keep when they are copied into a new layer, so that they look the same there. */
export interface PixelEffect extends Ordered {
  /**
   * Copies the effect from the layer `from` to the new layer `to`. Returns true if the effect depends on the size of
   * the layer's bitmap. The bitmap of the new layer then gets the same size as that of `from`.
   */
  copy(from: Readonly<Layer>, to: Layer): boolean;
}

/** The press with a tool that changes existing paint. */
export interface PaintPress extends Point {
  /** Radius in which the tool changes paint, in pixels of the composition. Default: only the pressed pixel. */
  reach?: number;
}

/** Whether a brush can paint on the layer. A photo is converted to a drawing first. */
export const isPaintable = (layer: Layer | null | undefined): boolean =>
  layer?.type === "drawing" || layer?.type === "image";

export interface DrawApi {
  /**
   * Maximum width and height of a drawing's bitmap in pixels. Applies when an image is converted to a drawing, when
   * drawings are merged, and when the user paints beyond the edge of a drawing.
   */
  MAX_SIDE: number;
  /**
   * Returns the layer to paint on: the selected drawing, a converted photo, or a new drawing. Returns null if painting
   * isn't possible; the user is then told why.
   *
   * `otherwise`: finds a layer if no selected one can be painted on.
   *
   * `at`: where the user pressed a tool that only changes existing paint, such as the eraser. Such a tool can't use a
   * new drawing. If several drawings are selected, the one that the tool touches is returned, or else the nearest one.
   * Without `at`, it is the one that was selected last.
   */
  activeLayer(otherwise?: () => Layer | null, at?: PaintPress): Layer | null;
  /** Converts an image layer to a drawing. Returns false if that isn't possible. */
  convertImage(layer: Layer, quiet?: boolean): boolean;
  begin(layer: Layer, options?: PaintOptions): PaintEdit;
  /**
   * Begins to paint when the user presses a painting tool. `activeLayer` chooses the layer, and gets `otherwise` and
   * `at`. Returns null if painting isn't possible, for example because there is too little memory; the user is then
   * told why.
   */
  beginPress(options: PaintOptions, otherwise?: () => Layer | null, at?: PaintPress): PaintEdit | null;
  /**
   * Whether an eraser or the like has found nothing to erase in this edit. The user, who may have meant another
   * layer, is then told so, and the caller must cancel the edit.
   */
  missed(edit: PaintEdit): boolean;
  /** Ends the current paint edit as if its tool was interrupted. Call this before reading pixels for another edit. */
  finish(): void;
  /** Whether the layer is being painted on. Its pixels then change without events. */
  isOpen(layer: Layer): boolean;
  /**
   * Paints a finished stroke into the bitmap. Used by tools that don't change the bitmap before the stroke ends. The
   * rectangles in `pieces` contain the new pixels and must not overlap. `box` must contain all rectangles.
   */
  paint(edit: PaintEdit, box: Box, pieces: Iterable<PaintPiece>): void;
  /** Extends the edit's box of changed pixels by a square around the pixel (x, y). `r`: half the square's side. */
  grow(edit: PaintEdit, x: number, y: number, r: number): void;
  /** Restores the bitmap as it was before the edit. */
  reset(edit: PaintEdit): void;
  /** Ends the edit and adds an undo step to the history. Returns the step, or null if no pixels have changed. */
  end(edit: PaintEdit, label: string): HistoryEntry | null;
  /**
   * Ends an edit of the layer without an undo step. If the edit has enlarged the layer's bitmap, the layer gets its
   * old, smaller bitmap back. To remove what was painted during the edit, call `reset` first.
   */
  cancelGrow(layer: Layer): void;
  /**
   * Gives the pixels in this box the transparency that they had before the edit, because the layer's alpha is locked.
   */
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
  /** Whether the drawing's bitmap must keep its size, because the layer has settings that depend on the size. */
  needsFixedSize(layer: Layer): boolean;
  /** Returns true if the drawing's bitmap should be only as large as the picture, without empty space around it. */
  needsTightBitmap(layer: Layer): boolean;
  /**
   * Corrects all positions that are stored for a drawing, such as the anchor point, after its bitmap has got another
   * size. `restored`: undo has already restored the positions that are saved in the project.
   */
  moveFrame(layer: Layer, by: FrameMove, restored?: boolean): void;
  /**
   * Adds a distance to all positions that are measured from the layer's centre, such as the anchor point. Call this
   * after the centre has moved inside the picture.
   */
  _shiftLocal(layer: Layer, dx: number, dy: number): void;
  /**
   * Fills the connected area of similar colour around the pixel (x, y). Returns the changed box, or null if the pixel
   * is outside the bitmap.
   *
   * `grow`: number of pixels by which the filled area is enlarged, to cover the soft edges of outlines.
   *
   * `frame`: the visible part of the bitmap. A line that crosses this whole part separates two areas, even if the
   * bitmap continues beyond the ends of the line.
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
   * Returns the bounding box of all painted pixels in the layer's bitmap; null if the bitmap is empty. The result is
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

/** Objects that correct stored positions, such as the anchor point, when a drawing's bitmap gets another size. */
export const frameFollowers = new OrderedList<FrameFollower>("Khung lớp vẽ");

/**
 * All kinds of deformation that a layer can have. To find the bitmap pixel below the pointer, they are undone in the
 * order of this list.
 */
export const pointSteps = new OrderedList<PointStep>("Điểm của lớp");
export const pixelEffects = new OrderedList<PixelEffect>("Vùng chọn");

/**
 * Callbacks for each drag with a painting tool. With them, other parts of the program can change the bitmap before
 * the user paints, or add their own changes to the undo step of the stroke.
 */
export const paintHooks = new OrderedList<PaintHooks>("Phần của nét vẽ");

declare module "../../core/app" {
  interface Namespaces {
    Draw: DrawApi;
  }
}

/** Functions for painting on drawing layers. The other files of this folder add them. */
export const Draw = {} as DrawApi;
App.Draw = Draw;
