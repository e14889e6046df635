import { App } from "../../core/app";
import type { Layer, LayerSize } from "../../core/records";
import type { PathPoint } from "../../model/path/bezier";
import type { DialogHandle } from "../../ui/api";

/**
 * A line that an animated hand draws with its pen, as a list of points. The list is shared by several objects, so
 * don't change it.
 */
export type Stroke = readonly PathPoint[];

/**
 * A layer can appear as if a hand with a pen drew it. Describes the user's own picture of this hand. `media`: id of
 * the picture in the project. `tip`: position of the pen's tip, as fractions of the picture's width and height.
 */
export interface PictureHand {
  media?: string;
  tip?: [number, number];
  /** Id in the user's list of hand pictures, if the picture was chosen from this list. */
  lib?: string;
  name?: string;
}

/**
 * A layer can appear as if a hand with a pen drew it, and a second layer can provide the picture of this hand. `id`:
 * id of the second layer. `tip`: position of the pen's tip, as fractions of the second layer's width and height.
 */
export interface LayerHand {
  id?: string;
  tip?: [number, number];
  /**
   * The layer that provides the picture of a drawing hand is normally hidden at its own position. False shows it
   * there too.
   */
  hide?: boolean;
}

/**
 * Settings of the animated hand that seems to draw a layer. They are stored with the layer. Missing fields have the
 * values of `Whiteboard.DEF`.
 */
export interface WhiteboardSettings {
  on: boolean;
  style: string;
  /**
   * Which hand seems to draw the layer: the id of a built-in picture, "khong" for none, "custom" for the user's own
   * picture (`ch`), or "layer" for the picture of another layer (`hl`).
   */
  hand: string;
  /** Height of the hand that seems to draw the layer, in percent of the composition's height. */
  handSize: number;
  /** Seconds in which an animated hand draws the whole picture. */
  dur: number;
  /**
   * Percentage of the drawing time in which an animated hand colours the picture. In the remaining time it draws
   * lines.
   */
  fillPct: number;
  /** How many details of the picture an animated hand draws as lines, from 0 to 100. */
  detail: number;
  /** Width of the lines that an animated hand draws, in layer units. 0 means automatic. */
  lineW: number;
  color: string;
  /** Background colour behind the picture until it is completely drawn. An empty text means no background. */
  paper: string;
  /**
   * Whether an animated hand repeats the user's own brush strokes. If not, it draws lines that the program detects.
   */
  replay?: boolean;
  /** The user's own picture of the hand that seems to draw this layer. Used if `hand` is "custom". */
  ch?: PictureHand;
  /** Another layer, whose picture is the hand that seems to draw this layer. Used if `hand` is "layer". */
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
  /**
   * Whether an animated hand must draw the strokes in the order of the list. Otherwise the program chooses the order.
   */
  ordered?: boolean;
  /** Left, top, right and bottom edge of the area to colour. Null if the drawing is empty. */
  box?: [number, number, number, number] | null;
}

/**
 * A line with the points `pts`. `cum` contains the distance of each point from the start, measured along the line.
 */
export interface Track {
  pts: Stroke;
  cum: readonly number[];
}

/**
 * The path on which an animated hand colours a rectangle. `width` is the width of the coloured line, and `len` the
 * length of the path.
 */
export interface FillPath extends Track {
  len: number;
  width: number;
  rect: Rect;
  /** Areas that stay uncoloured for now, because an animated hand draws and colours other objects there later. */
  without?: Rect[];
}

export interface Rect {
  x: number;
  y: number;
  w: number;
  h: number;
}

/**
 * Start (`t0`) and duration (`w`) of a pen movement, as fractions of the time for the whole drawing. Both are
 * computed from the movement's length (`len`).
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

/** An animated hand lifts its pen and moves it from `a` to `b`. */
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

/**
 * All pen movements with which an animated hand draws a picture. Coordinates are relative to the picture's centre.
 */
export interface WhiteboardPlan {
  w: number;
  h: number;
  strokes: Stroke[];
  ops: PlanOp[];
  /** Total length of the lines that an animated hand draws. */
  ink: number;
  /** Length of the picture's diagonal. */
  diag: number;
  style: string;
  /** Position of the pen after its last movement. */
  end: PathPoint;
  /** Whether the picture is a video. An animated hand uncovers a video bit by bit, without drawing lines first. */
  video: boolean;
  /** Size of the background that is drawn behind the picture. If omitted, it is the size of the picture. */
  sheet?: LayerSize;
}

/** All pen movements with which an animated hand draws a layer. */
export interface LayerPlan extends WhiteboardPlan {
  key: string;
  /** Position of the picture's centre in layer coordinates. */
  at?: PathPoint;
  /** Whether an animated hand repeats the user's own brush strokes, and not lines that the program has detected. */
  replay: boolean;
}

/**
 * What an animated hand does at a certain time: "draw" lines, "fill" (colour) the picture, or move "out" of the
 * finished picture. "none" is before the animation, and "done" after it.
 */
export type RevealPhase = "none" | "draw" | "fill" | "out" | "done";

export interface RevealState {
  /** Progress of the whole animation from 0 to 1. */
  prog: number;
  phase: RevealPhase;
  /**
   * Progress of drawing and colouring, from 0 to 1. In the phase "out", in which an animated hand leaves the
   * finished picture, it is the progress of leaving.
   */
  u: number;
}

export interface WhiteboardStyle {
  id: string;
  label: string;
  hint: string;
  /** Percentage of the drawing time in which an animated hand colours the picture and doesn't draw lines. */
  fill: number;
  video?: boolean;
}

/**
 * A picture of a hand with a pen that the user has added, to be animated as if it drew a layer. The list of these
 * pictures is stored with the program and not in the project.
 */
export interface CustomHandEntry {
  id: string;
  name: string;
  /** Name that the picture file gets when the picture is added to a project. */
  file: string;
  /** Position of the pen's tip, as fractions of the picture's width and height. */
  tip: [number, number];
  /** A small copy of the picture as a data URL. */
  png: string;
  /** Time when the user added the picture, in milliseconds since 1970. */
  t: number;
}

/**
 * A layer can appear as if a hand with a pen drew it. These functions let the user replace the built-in picture of
 * the hand by a picture file or by another layer.
 */
export interface CustomHandApi {
  LIB_KEY: string;
  LIB_MAX: number;
  /** Draws the animated hand that the user has chosen. The tip of its pen is at the origin. */
  draw(ctx: CanvasRenderingContext2D, layer: Layer, t: number, settings: WhiteboardSettings): void;
  /**
   * Whether this layer isn't shown at its normal position, because it serves as the animated hand that seems to draw
   * another layer.
   */
  hiddenSrc(layer: Layer): boolean;
  /**
   * Resolves when the user's own picture for an animated hand is loaded or has failed. Null if the layer uses no
   * such picture.
   */
  ready(layer: Layer): Promise<unknown> | null;
  /** Returns the layers of the open composition that can serve as the animated hand that seems to draw `layer`. */
  candidates(layer: Layer): Layer[];
  lib(): CustomHandEntry[];
  removeLib(id: string): void;
  /** Adds a picture of a hand with a pen to the user's list. The result can be passed to `set`. */
  addImage(file: File, tip: [number, number], name?: string): Promise<PictureHand>;
  useLib(entry: CustomHandEntry): Promise<PictureHand>;
  /** Sets which picture or layer serves as the animated hand that seems to draw `layer`. Creates an undo step. */
  set(layer: Layer, kind: "custom", data: PictureHand): void;
  set(layer: Layer, kind: "layer", data: LayerHand): void;
  dialog(layer: Layer): DialogHandle;
}

/** An effect in which an animated hand with a pen seems to draw and colour a layer, and then leaves the picture. */
export interface WhiteboardApi {
  DEF: Readonly<WhiteboardSettings>;
  STYLES: readonly WhiteboardStyle[];
  /** Drawing styles for videos. `STYLES` contains those for all other layers. */
  VSTYLES: readonly WhiteboardStyle[];
  stylesFor(layer: Layer): readonly WhiteboardStyle[];
  cfg(layer: Layer): WhiteboardSettings;
  supports(layer: Layer): boolean;
  /** Whether the user's brush strokes were recorded for this layer, so that an animated hand can repeat them. */
  canReplay(layer: Layer): boolean;
  /**
   * Detects the lines of a picture in a worker. Set `transparent` if the picture has a transparent background, like a
   * drawing layer. All pixels that aren't transparent then count as drawn, even white ones.
   */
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
   * Returns the pen movements with which an animated hand draws the layer. Returns null while the picture is loading
   * or its lines are being detected. A new frame is requested afterwards.
   */
  plan(layer: Layer, t?: number): LayerPlan | null;
  stateAt(layer: Layer, t: number): RevealState;
  /**
   * Returns the complete picture of the layer, or null if there is none. An animated hand uncovers this picture bit
   * by bit.
   */
  srcOf(layer: Layer, t: number, plan: WhiteboardPlan): CanvasImageSource | null;
  /**
   * Draws the animated hand that seems to draw the layer, if there is one at this time. Call this after drawing a
   * layer alone. When a whole composition is drawn, the hand is already included.
   */
  drawHandAbove(ctx: CanvasRenderingContext2D, layer: Layer, t: number): void;
  /** Returns where the pen of an animated hand is in the layer, or null if no hand is drawing at this time. */
  tipAt(layer: Layer, t: number): PathPoint | null;
  hands(): readonly { id: string; label: string }[];
  /**
   * Stops the animated examples of drawing styles in the properties panel at this progress (0 to 1). Without an
   * argument they move again.
   */
  thumbFreeze(progress?: number | null): void;
  /**
   * Creates the two keyframes at which an animated hand begins and finishes drawing the layer. Call this inside an
   * edit.
   */
  retime(layer: Layer): void;
  /** Lets an animated hand draw the layer, or changes the style in which the hand draws. Creates an undo step. */
  apply(layer: Layer, style?: string): boolean;
  /** Removes the animated hand that draws the layer. Creates an undo step. */
  remove(layer: Layer): void;
  /**
   * Returns how many seconds an animated hand should take to draw the layer. `speed` is 0.5 for slow, 1 for normal
   * and 2 for fast.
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
    /** Settings of the animated hand that seems to draw this layer. */
    wb?: Partial<WhiteboardSettings>;
    /** How much of this layer an animated hand has drawn, in percent. Used if there are no keyframes. */
    wbProg?: number;
  }

  interface LayerRuntime {
    /** The pen movements with which an animated hand draws this layer. */
    wb?: LayerPlan;
    /** Increases whenever the pixels of a drawing layer change. */
    wbPix?: number;
  }
}

export const Whiteboard = {} as WhiteboardApi;
App.Whiteboard = Whiteboard;
