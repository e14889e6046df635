import { App } from "../../core/app";
import type { Bitmap, Pen } from "../../core/bitmap";
import type { Box } from "../../core/box";
import type { Point } from "../../core/geometry";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { ViewerApi } from "../../core/ports";
import type { Layer, LayerData } from "../../core/records";
import type { HistoryEntry } from "../../model/history/api";
import type { ToolHandlers } from "./tool-kinds";
import type { Under } from "./under";

/** A brush stroke that is not in the bitmap yet. */
export interface LiveStroke {
  /** Committed into the bitmap, or cancelled. */
  done: boolean;
  /** So many pixels it reaches beyond the bitmap. */
  readonly bleed?: number;
  /** Draws the bitmap with its top left corner at (ox, oy), the stroke in it. */
  preview(ctx: CanvasRenderingContext2D, ox: number, oy: number): void;
}

/** What a brush has painted, in pixels of the edit's bitmap. */
export interface PaintedStroke {
  erase: boolean;
  color: string;
  /** Width in bitmap pixels. */
  sizePx: number;
  /** Percent. */
  opacity: number;
  points: readonly Point[];
}

/** A painted stroke as the layer remembers it, for those who draw it again. It never makes pixels of the bitmap. */
export interface StrokeRecord {
  readonly id: string;
  /** 1: it took paint away. */
  readonly e: 0 | 1;
  readonly c: string;
  /** Width in bitmap pixels, opacity from 0 to 1. */
  readonly w: number;
  readonly a: number;
  /** x and y of every point in turn, in bitmap pixels. */
  readonly p: readonly number[];
}

/** Finished pixels of a bitmap, their place in it, and what was there: all until the next piece is asked for. */
export interface PaintPiece {
  x: number;
  y: number;
  /** By default what the bitmap holds. */
  before?: ImageData;
  after: ImageData;
}

/** One drag of a painting tool, from `begin` to `end`: one undo step. */
export interface PaintEdit {
  layer: Layer;
  /** The bitmap and what tools draw on it with. */
  canvas: Bitmap;
  ctx: Pen;
  /** The bitmap as it was; null for a late tool. */
  snap: Bitmap | null;
  /** What a late tool paints over: told of it beforehand, it ends sooner. */
  under: Under;
  /** Where a late tool can paint; where that lies beside the bitmap, the drawing becomes larger at the end. */
  room: Box;
  /** What has changed; tools widen it with `grow`. */
  box: Box | null;
  /** Paint is taken away: alpha lock does not count. */
  erase: boolean;
  /** For the log of the layer's strokes. */
  stroke?: PaintedStroke;
  /** The drawing is emptied, and its log with it. */
  clear?: boolean;
  /** Where the bitmap that stays begins in the edit's bitmap, when it is another one. */
  shift?: Point;
}

export interface PaintOptions {
  /** The tool may paint beyond the bitmap. */
  grow?: boolean;
  /**
   * The tool paints only at the end, with `Draw.paint`, and shows by itself what it does: copying a large bitmap at the
   * press would be felt.
   */
  late?: boolean;
}

/** Takes part in every paint edit. */
export interface PaintPart extends Ordered {
  /** Before the copy is taken; the layer may get another bitmap for the time of the edit. */
  begin?(layer: Layer, options: PaintOptions): void;
  /** The part of the plane on which a late tool may paint, in pixels of the bitmap. */
  room?(layer: Layer, options: PaintOptions): Box | null;
  /** A late tool paints in the box now: the edit may get another bitmap, and then its `shift`. */
  widen?(edit: PaintEdit, box: Box): void;
  /**
   * The pixels are final and the step is not pushed yet: adds to it (`History.chain`), moves its `rect`, or answers
   * the step that takes its place.
   */
  end?(edit: PaintEdit, step: HistoryEntry): HistoryEntry | void;
  /** The edit ends without a step; what `begin` has exchanged comes back. */
  cancel?(layer: Layer): void;
}

/** A bitmap gets another frame while its picture stays where it is on screen. */
export interface FrameMove {
  /** By how much the pixels move in the bitmap. */
  pixels: Point;
  /** By how much the layer's own coordinates move; their origin is the middle of the bitmap. */
  local: Point;
  /** The size of the frame before, where it gets another one. */
  from?: { w: number; h: number };
}

/**
 * What lives in the pixels of a drawing's bitmap or in the layer's own coordinates, and has to move along when the
 * frame of the bitmap changes.
 */
export interface FrameFollower extends Ordered {
  /** It is part of the document, so that undo brings it back by itself. Everything else is moved back. */
  saved?: boolean;
  move?(layer: Layer, by: FrameMove): void;
  /** What is a fraction of the frame can't follow: the frame has to stay. */
  holds?(layer: Layer): boolean;
  /** It is made for a frame close around the picture: a photo that becomes a drawing keeps its own. */
  closes?(layer: Layer): boolean;
}

/** A step on the way from a point of the layer to the pixel that is shown there. */
export interface PointStep extends Ordered {
  /** The place of the point in the undeformed layer; nothing where the step changes nothing. */
  toRest(layer: Layer, point: Point, t: number): Point | null | undefined;
  /** The way back for many points, x and y in turn, which it moves; false where the step changes nothing. */
  fromRest(layer: Layer, points: Float64Array, t: number): boolean;
  /** Bends a layer of the same frame in the same way. */
  pass(from: Layer, to: Layer): void;
}

/** Whether a brush can paint on the layer, which a photo becomes a drawing for. */
export const isPaintable = (layer: Layer | null | undefined): boolean =>
  layer?.type === "drawing" || layer?.type === "image";

export interface DrawApi {
  /** The largest side of a bitmap that conversion, growth or merging makes. */
  MAX_SIDE: number;
  /** The layer to paint on: the selected one, a converted picture or a new drawing. Null when it is refused. */
  activeLayer(): Layer | null;
  /** Turns an image layer into a drawing, in place; false when that can't be done. */
  convertImage(layer: Layer, quiet?: boolean): boolean;
  begin(layer: Layer, options?: PaintOptions): PaintEdit;
  /**
   * Ends the edit under way, as its tool does when it is broken off. To be called before pixels are read for an edit of
   * their own.
   */
  finish(): void;
  /** Between begin and end pixels change without notice. */
  isOpen(layer: Layer): boolean;
  /** Puts pieces, which don't overlap, into the bitmap of a late edit. The box lies around them. */
  paint(edit: PaintEdit, box: Box, pieces: Iterable<PaintPiece>): void;
  /** Adds the square of half-side `r` around a pixel to the edit's box. */
  grow(edit: PaintEdit, x: number, y: number, r: number): void;
  /** Puts the bitmap back to how it was. */
  reset(edit: PaintEdit): void;
  /** Closes the edit as one undo step; null when nothing has changed, and everything is then as before. */
  end(edit: PaintEdit, label: string): HistoryEntry | null;
  /** Ends an edit without a step. A bitmap enlarged for it comes back, with what was painted inside. */
  cancelGrow(layer: Layer): void;
  keepAlpha(edit: PaintEdit, x: number, y: number, w: number, h: number): void;
  /** From a point of the composition to a pixel of the bitmap, or of another layer's picture. */
  toLocal(layer: Layer, x: number, y: number): Point;
  /** Tells once in an edit that paint at a point, of the composition and of the bitmap, will not be seen, and why. */
  tellBeyond(edit: PaintEdit, seen: Point, at: Point): void;
  /** Where the layer shows these pixels of its frame, x and y in turn; null where nothing is bent. */
  bentPoints(layer: Layer, points: Float64Array): Float64Array | null;
  /** A length of the composition in bitmap pixels. */
  sizeFor(layer: Layer, size: number): number;
  /** Two rings around the pointer; the size is in composition pixels. */
  brushCursor(ctx: CanvasRenderingContext2D, viewer: ViewerApi, size: number): void;
  /** A follower holds the layer's frame as it is. */
  keepsFrame(layer: Layer): boolean;
  /** The layer is better off without room around its picture, though it can grow. */
  wantsClose(layer: Layer): boolean;
  /** Moves all that follows the frame of the layer's bitmap; `restored`: undo has brought back what is saved. */
  moveFrame(layer: Layer, by: FrameMove, restored?: boolean): void;
  /** Moves only what lives in the layer's own coordinates, so that the picture stays on screen. */
  _shiftLocal(layer: Layer, dx: number, dy: number): void;
  /**
   * Fills what is connected to the pixel and like it; the changed box, or null outside the bitmap. With a `frame`, the
   * part of the bitmap that is seen, a region ends where lines meet its edges.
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
  /** The handlers of tools that draw a plain line, or a shape between two points. */
  freehand: ToolHandlers["freehand"];
  shape: ToolHandlers["shape"];
  /** The smallest box with all paint on the layer's bitmap, in its pixels; null when it is empty. It is remembered. */
  painted(layer: Layer): Box | null;
  /** After every change of a bitmap outside of a paint edit, with the box in which it lies where that is known. */
  pixelsChanged(layer: Layer, box?: Box): void;
}

export interface DrawingData extends LayerData {
  w: number;
  h: number;
  /** The medium of the picture that the drawing was made from, and where that lies in the bitmap: x, y, w, h. */
  fromMedia?: string;
  imgRect?: [number, number, number, number];
}

declare module "../../core/records" {
  interface Layer {
    /** Painting keeps how much each pixel covers. */
    alphaLock?: boolean;
  }

  interface LayerRuntime {
    stroke?: LiveStroke | null;
    /** The strokes painted on the layer, oldest first. Another list takes its place when they change. */
    strokeLog?: readonly StrokeRecord[];
  }
}

/** Whatever lives in a drawing's pixels or in layer coordinates, and moves along when the bitmap gets another frame. */
export const frameFollowers = new OrderedList<FrameFollower>("Khung lớp vẽ");

/** From a point of the picture to the one of the bitmap under it, the outermost step first. */
export const pointSteps = new OrderedList<PointStep>("Điểm của lớp");

/** What others add to the record and the undo step of a stroke. */
export const strokeParts = new OrderedList<PaintPart>("Phần của nét vẽ");

declare module "../../core/app" {
  interface Namespaces {
    Draw: DrawApi;
  }
}

/** Painting on drawing layers; implemented by the files of this folder. */
export const Draw = {} as DrawApi;
App.Draw = Draw;
