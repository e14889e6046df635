import { App } from "../../core/app";
import type { Layer, LayerSize } from "../../core/records";
import type { PathPoint } from "../../model/path/bezier";
import type { DialogHandle } from "../../ui/api";

/** A line as the pen draws it. Shared: do not change it. */
export type Stroke = readonly PathPoint[];

/** A hand made of a picture: `tip` is the pen tip in fractions of its width and height. */
export interface PictureHand {
  media?: string;
  tip?: [number, number];
  /** The entry of the personal list that it came from. */
  lib?: string;
  name?: string;
}

/** A hand made of another layer. */
export interface LayerHand {
  id?: string;
  tip?: [number, number];
  /** False: the layer is also seen at its own place. */
  hide?: boolean;
}

/** Stored with the layer; what is absent has the value of `Whiteboard.DEF`. */
export interface WhiteboardSettings {
  on: boolean;
  style: string;
  /** A hand of the program, "khong" (none), "custom" (`ch`) or "layer" (`hl`). */
  hand: string;
  /** Percent of the composition's height. */
  handSize: number;
  /** Seconds from the first to the last moment of the drawing. */
  dur: number;
  /** Percent of the time that goes into colouring. */
  fillPct: number;
  /** How fine the lines are that are looked for, 0 to 100. */
  detail: number;
  /** In layer units; 0: it follows the size of the picture. */
  lineW: number;
  color: string;
  /** Lies under the drawing until it is finished; empty: nothing does. */
  paper: string;
  /** A drawing is drawn again as it was painted. */
  replay?: boolean;
  ch?: PictureHand;
  hl?: LayerHand;
}

export interface StrokeLook {
  /** Colour, width in units of the source, and opacity from 0 to 1. */
  c: string;
  w: number;
  a: number;
}

/** The lines found in a picture, in its own units from its top left corner. */
export interface WhiteboardTrace {
  w: number;
  h: number;
  strokes: Stroke[];
  /** What each stroke looked like, where that is known. */
  styles?: StrokeLook[];
  /** The strokes are drawn in this order. */
  ordered?: boolean;
  /** What there is to colour: left, top, right, bottom; null for an empty drawing. */
  box?: [number, number, number, number] | null;
}

/** A line with the length up to each of its points. */
export interface Track {
  pts: Stroke;
  cum: readonly number[];
}

/** A colouring movement inside a rectangle. */
export interface FillPath extends Track {
  len: number;
  width: number;
  rect: Rect;
  /** Where other things lie in it that are not drawn yet: their picture stays away. */
  without?: Rect[];
}

export interface Rect {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** When an operation begins and how long it takes, in parts of the whole drawing, and its length for that. */
interface Timed {
  t0: number;
  w: number;
  len: number;
}

export interface InkOp extends Timed, Track {
  k: "ink";
  path: Path2D;
  /** Of strokes that keep their own look. */
  col?: string;
  lw?: number;
  a?: number;
}

/** The pen is lifted and moves. */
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

/** All that the pen does, around the middle of the picture. */
export interface WhiteboardPlan {
  w: number;
  h: number;
  strokes: Stroke[];
  ops: PlanOp[];
  /** Length of all lines. */
  ink: number;
  diag: number;
  style: string;
  end: PathPoint;
  video: boolean;
  /** The sheet of paper under the picture, where that has room around it. */
  sheet?: LayerSize;
}

/** The plan of a layer. */
export interface LayerPlan extends WhiteboardPlan {
  key: string;
  /** Where the middle of the picture lies in the layer. */
  at?: PathPoint;
  /** The strokes are those that were painted. */
  replay: boolean;
}

export type RevealPhase = "none" | "draw" | "fill" | "out" | "done";

export interface RevealState {
  /** 0 to 1. */
  prog: number;
  phase: RevealPhase;
  /** Place in the plan's time, or in the withdrawal of the hand. */
  u: number;
}

export interface WhiteboardStyle {
  id: string;
  label: string;
  hint: string;
  /** Percent of the time that goes into colouring. */
  fill: number;
  video?: boolean;
}

/** A hand that the user made. The list belongs to the program, not to the project. */
export interface CustomHandEntry {
  id: string;
  name: string;
  /** The name of its file in the project. */
  file: string;
  tip: [number, number];
  /** Data address of a small copy. */
  png: string;
  t: number;
}

/** Hands from pictures and layers. */
export interface CustomHandApi {
  LIB_KEY: string;
  LIB_MAX: number;
  /** Paints the chosen hand, whichever it is, with its pen tip at the origin. */
  draw(ctx: CanvasRenderingContext2D, layer: Layer, t: number, settings: WhiteboardSettings): void;
  /** The layer serves as a hand and is not seen at its own place. */
  hiddenSrc(layer: Layer): boolean;
  /** Completes when the picture of the layer's hand has loaded or failed; null when it needs none. */
  ready(layer: Layer): Promise<unknown> | null;
  /** The layers of the open composition that may serve as a hand. */
  candidates(layer: Layer): Layer[];
  lib(): CustomHandEntry[];
  removeLib(id: string): void;
  /** Makes a hand of a picture file and adds it to the list. */
  addImage(file: File, tip: [number, number], name?: string): Promise<PictureHand>;
  useLib(entry: CustomHandEntry): Promise<PictureHand>;
  /** One undo step. */
  set(layer: Layer, kind: "custom", data: PictureHand): void;
  set(layer: Layer, kind: "layer", data: LayerHand): void;
  dialog(layer: Layer): DialogHandle;
}

/** Pictures that a hand draws, colours and then leaves. */
export interface WhiteboardApi {
  DEF: Readonly<WhiteboardSettings>;
  STYLES: readonly WhiteboardStyle[];
  VSTYLES: readonly WhiteboardStyle[];
  stylesFor(layer: Layer): readonly WhiteboardStyle[];
  cfg(layer: Layer): WhiteboardSettings;
  supports(layer: Layer): boolean;
  /** The strokes that were painted on the layer are known. */
  canReplay(layer: Layer): boolean;
  /** Finds the lines of a picture, away from the page. `transparent`: all that is painted counts as a line. */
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
  /** Null until the layer's picture has loaded and its lines are found; a new one is asked for with the next frame. */
  plan(layer: Layer, t?: number): LayerPlan | null;
  stateAt(layer: Layer, t: number): RevealState;
  /** The picture that fills the plan's box when it is coloured. */
  srcOf(layer: Layer, t: number, plan: WhiteboardPlan): CanvasImageSource | null;
  /** Where the pen stands in the layer; null when it doesn't draw. */
  tipAt(layer: Layer, t: number): PathPoint | null;
  hands(): readonly { id: string; label: string }[];
  /** All tiles of the panel stand still at this progress, 0 to 1, until it is called without one. */
  thumbFreeze(progress?: number | null): void;
  /** Writes the two keyframes of the progress anew. Runs inside an edit. */
  retime(layer: Layer): void;
  /** Switches the effect on or changes its style, as one undo step. */
  apply(layer: Layer, style?: string): boolean;
  /** One undo step. */
  remove(layer: Layer): void;
  /** Seconds that suit what there is to draw; `speed` 0.5 slow, 1 usual, 2 fast. */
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
    /** A hand draws the layer. */
    wb?: Partial<WhiteboardSettings>;
    /** How far it has come, in percent, where that is not keyframed. */
    wbProg?: number;
  }

  interface LayerRuntime {
    wb?: LayerPlan;
    /** Rises with every change of a drawing's pixels. */
    wbPix?: number;
  }
}

export const Whiteboard = {} as WhiteboardApi;
App.Whiteboard = Whiteboard;
