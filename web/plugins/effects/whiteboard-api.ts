import { App } from "../../core/app";
import type { Layer, LayerSize } from "../../core/records";
import type { PathPoint } from "../../model/path/bezier";
import type { DialogHandle } from "../../ui/api";

/**
 * The points of a line that the pen of a drawing hand follows. Several plans may use one list, so don't change it.
 */
export type Stroke = readonly PathPoint[];

/**
 * A picture that the user has chosen as the drawing hand. `media` is the id of the picture in the project. `tip` is
 * the position of the pen's tip, as fractions of the picture's width and height.
 */
export interface PictureHand {
  media?: string;
  tip?: [number, number];
  /** Id of the entry in the user's own list from which the hand was taken. */
  lib?: string;
  name?: string;
}

/**
 * Another layer that serves as the drawing hand. `id` is that layer's id. `tip` is the position of the pen's tip, as
 * fractions of the layer's width and height.
 */
export interface LayerHand {
  id?: string;
  tip?: [number, number];
  /** If this is false, the layer that serves as the hand is also visible in its own place. */
  hide?: boolean;
}

/** Settings stored with the layer. Missing fields have the values of `Whiteboard.DEF`. */
export interface WhiteboardSettings {
  on: boolean;
  style: string;
  /** Id of a built-in hand, "khong" for none, "custom" for a picture (`ch`), or "layer" for another layer (`hl`). */
  hand: string;
  /** Height of the hand in percent of the composition's height. */
  handSize: number;
  /** Duration of the whole drawing in seconds. */
  dur: number;
  /** Share of the time for colouring, in percent. */
  fillPct: number;
  /** How fine the detected lines are, from 0 to 100. */
  detail: number;
  /** Line width in layer units. 0 derives it from the picture's size. */
  lineW: number;
  color: string;
  /** Colour of the paper below the unfinished drawing. Empty means no paper. */
  paper: string;
  /** Whether the strokes of a drawing layer are repeated in the order in which the user painted them. */
  replay?: boolean;
  ch?: PictureHand;
  hl?: LayerHand;
}

export interface StrokeLook {
  /** Colour (`c`), line width in the units of the stroke's points (`w`), and opacity from 0 to 1 (`a`). */
  c: string;
  w: number;
  a: number;
}

/** The lines of a picture. Coordinates are in pixels of the picture, from its top left corner. */
export interface WhiteboardTrace {
  w: number;
  h: number;
  strokes: Stroke[];
  /** The look of each stroke, if it is known. */
  styles?: StrokeLook[];
  /** Whether the strokes must be drawn in exactly this order. */
  ordered?: boolean;
  /** Left, top, right and bottom edge of the area to colour. Null if the drawing is empty. */
  box?: [number, number, number, number] | null;
}

/** A line: its points (`pts`), and the distance of each point from the start, measured along the line (`cum`). */
export interface Track {
  pts: Stroke;
  cum: readonly number[];
}

/**
 * The path of a drawing hand while it colours a rectangle. `width` is the width of the coloured line, and `len` the
 * length of the path.
 */
export interface FillPath extends Track {
  len: number;
  width: number;
  rect: Rect;
  /** Parts of the rectangle that the hand must not reveal yet, because they belong to objects drawn later. */
  without?: Rect[];
}

export interface Rect {
  x: number;
  y: number;
  w: number;
  h: number;
}

/**
 * Start (`t0`) and duration (`w`) of a pen movement, as fractions of the whole drawing. Both are computed from the
 * movement's length (`len`).
 */
interface Timed {
  t0: number;
  w: number;
  len: number;
}

export interface InkOp extends Timed, Track {
  k: "ink";
  path: Path2D;
  /** The stroke's own colour, line width and opacity, if they are known. */
  col?: string;
  lw?: number;
  a?: number;
}

/** The drawing hand lifts the pen and moves it from `a` to `b`. */
export interface JumpOp extends Timed {
  k: "jump";
  a: PathPoint;
  b: PathPoint;
}

export interface FillOp extends Timed {
  k: "fill";
  z: FillPath;
}

export type PlanOp = InkOp | JumpOp | FillOp;

/** All movements of the pen of a drawing hand. Coordinates are relative to the picture's centre. */
export interface WhiteboardPlan {
  w: number;
  h: number;
  strokes: Stroke[];
  ops: PlanOp[];
  /** Total length of all lines. */
  ink: number;
  diag: number;
  style: string;
  end: PathPoint;
  video: boolean;
  /** Size of the paper below the picture. Needed if the bitmap is larger than the picture. */
  sheet?: LayerSize;
}

/** All movements of the pen that draws a layer. */
export interface LayerPlan extends WhiteboardPlan {
  key: string;
  /** Position of the picture's centre in the layer. */
  at?: PathPoint;
  /** Whether the strokes are repeated as the user painted them. */
  replay: boolean;
}

export type RevealPhase = "none" | "draw" | "fill" | "out" | "done";

export interface RevealState {
  /** Progress from 0 to 1. */
  prog: number;
  phase: RevealPhase;
  /**
   * Progress of the drawing from 0 to 1. In the phase "out", it is the progress of the hand's way out of the picture.
   */
  u: number;
}

export interface WhiteboardStyle {
  id: string;
  label: string;
  hint: string;
  /** Share of the time for colouring, in percent. */
  fill: number;
  video?: boolean;
}

/**
 * A picture of a drawing hand that the user has added. The list is stored with the program and not in the project.
 */
export interface CustomHandEntry {
  id: string;
  name: string;
  /** Name of the picture file when it is added to a project. */
  file: string;
  tip: [number, number];
  /** A small copy of the picture as a data URL. */
  png: string;
  t: number;
}

/** Drawing hands that the user has made from pictures and layers. */
export interface CustomHandApi {
  LIB_KEY: string;
  LIB_MAX: number;
  /** Draws the chosen hand with the pen's tip at the origin. */
  draw(ctx: CanvasRenderingContext2D, layer: Layer, t: number, settings: WhiteboardSettings): void;
  /** Whether another layer uses this layer as its drawing hand. The layer is then hidden in its own place. */
  hiddenSrc(layer: Layer): boolean;
  /**
   * Resolves when the picture of the layer's drawing hand is loaded or has failed. Null if the hand has no picture.
   */
  ready(layer: Layer): Promise<unknown> | null;
  /** Returns the layers of the open composition that can serve as the drawing hand. */
  candidates(layer: Layer): Layer[];
  lib(): CustomHandEntry[];
  removeLib(id: string): void;
  /** Creates a hand from a picture file and adds it to the user's list. */
  addImage(file: File, tip: [number, number], name?: string): Promise<PictureHand>;
  useLib(entry: CustomHandEntry): Promise<PictureHand>;
  /** Sets the layer's hand as one undo step. */
  set(layer: Layer, kind: "custom", data: PictureHand): void;
  set(layer: Layer, kind: "layer", data: LayerHand): void;
  dialog(layer: Layer): DialogHandle;
}

/** An effect in which a hand with a pen seems to draw a layer, colours it and leaves. */
export interface WhiteboardApi {
  DEF: Readonly<WhiteboardSettings>;
  STYLES: readonly WhiteboardStyle[];
  VSTYLES: readonly WhiteboardStyle[];
  stylesFor(layer: Layer): readonly WhiteboardStyle[];
  cfg(layer: Layer): WhiteboardSettings;
  supports(layer: Layer): boolean;
  /** Whether the layer has recorded strokes of the user that can be repeated. */
  canReplay(layer: Layer): boolean;
  /** Finds the lines of a picture in a worker. If `transparent` is set, every opaque pixel counts as drawn. */
  trace(
    picture: HTMLImageElement | HTMLCanvasElement | OffscreenCanvas,
    detail: number,
    transparent?: boolean,
  ): Promise<WhiteboardTrace>;
  buildPlan(
    trace: WhiteboardTrace,
    w: number,
    h: number,
    settings: Pick<WhiteboardSettings, "style" | "fillPct">,
  ): WhiteboardPlan;
  /**
   * Returns the pen movements with which a hand draws the layer. Returns null while the picture loads or its lines
   * are being searched; a new frame is requested when they are found.
   */
  plan(layer: Layer, t?: number): LayerPlan | null;
  stateAt(layer: Layer, t: number): RevealState;
  /** Returns the picture that appears where the hand has coloured. */
  srcOf(layer: Layer, t: number, plan: WhiteboardPlan): CanvasImageSource | null;
  /** Returns the pen's position in the layer, or null if the hand isn't drawing. */
  tipAt(layer: Layer, t: number): PathPoint | null;
  hands(): readonly { id: string; label: string }[];
  /** Freezes the animated examples in the panel at this progress (0 to 1). Without an argument they move again. */
  thumbFreeze(progress?: number | null): void;
  /** Creates the two keyframes between which the drawing progresses. Call this inside an edit. */
  retime(layer: Layer): void;
  /** Switches the effect on or changes its style, as one undo step. */
  apply(layer: Layer, style?: string): boolean;
  /** Removes the effect as one undo step. */
  remove(layer: Layer): void;
  /**
   * Returns a suitable duration in seconds for the layer's drawing. `speed` is 0.5 for slow, 1 for normal and 2 for
   * fast.
   */
  speedDur(layer: Layer, speed?: number): number;
  customHand: CustomHandApi;
}

declare module "../../core/app" {
  interface Namespaces {
    Whiteboard?: WhiteboardApi;
  }
}

declare module "../../core/records" {
  interface Layer {
    /** Settings of the hand that seems to draw this layer. */
    wb?: Partial<WhiteboardSettings>;
    /** Progress of the drawing in percent, used if there are no keyframes. */
    wbProg?: number;
  }

  interface LayerRuntime {
    wb?: LayerPlan;
    /** Increases with every change of the drawing's pixels. */
    wbPix?: number;
  }
}

export const Whiteboard = {} as WhiteboardApi;
App.Whiteboard = Whiteboard;
