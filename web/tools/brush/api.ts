import { App } from "../../core/app";
import type { Bitmap } from "../../core/bitmap";
import type { Box } from "../../core/box";
import type { PressOwner, SchemaItem, ToolDef, ToolEvent } from "../../core/defs";
import type { Point } from "../../core/geometry";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { ViewerApi } from "../../core/ports";
import type { LiveStroke, PaintPiece } from "../../layers/drawing/api";
import type { BrushParams, NumericParam, PressureCurve } from "./engine/params";
import type { PathPoint } from "./engine/path";
import type { TipImage } from "./engine/tip-image";

export type { BrushParams, BrushTip } from "./engine/params";

/** Both tools paint with the same engine, each with parameters of its own. */
export type BrushKind = "brush" | "eraser";

export interface BrushPreset extends Ordered {
  id: string;
  name: string;
  params: BrushParams;
  order: number;
  builtin: boolean;
  kind: BrushKind;
}

export type BrushPresetDef = Partial<Omit<BrushPreset, "params">> & {
  id: string;
  params?: Partial<BrushParams>;
};

export interface StrokeOptions {
  /** Bitmap pixels for each composition pixel. */
  unit?: number;
  color?: string;
  /** Of the stroke's random sequence. */
  seed?: number;
  /** Where the stroke before on the same layer ended: a click with Ctrl joins it. */
  lineFrom?: Point | null;
  alphaLock?: boolean;
  /** Where can be painted, in whole pixels; by default on the bitmap. */
  room?: Box;
  /** Told in advance where the finished stroke will lie, as it grows. */
  touch?(box: Box): void;
  /** Takes the finished stroke, in pieces that don't overlap; by default it is put into the bitmap. */
  paint?(box: Box, pieces: Iterable<PaintPiece>): void;
}

/** What was held and measured with a sample of the pointer. */
export interface StrokeMods {
  /** A straight line. */
  ctrl?: boolean;
  /** More smoothing; with `ctrl`, the angle goes by steps. */
  shift?: boolean;
  /** A size factor; 0 or none: the sample has no reading. */
  pressure?: number;
  penUp?: boolean;
  /** 0 to 1, and its direction in radians. */
  tilt?: number;
  az?: number;
}

/** One drag of the brush or the eraser. Positions are bitmap pixels, times milliseconds. */
export interface Stroke extends LiveStroke {
  readonly p: BrushParams;
  readonly color: string;
  readonly sizePx: number;
  readonly erase: boolean;
  readonly mode: "free" | "line";
  /** The smoothed path, and what is drawn: the same, or the ends of a straight line. */
  readonly free: readonly PathPoint[];
  readonly pts: readonly PathPoint[];
  /** The last point of the finished stroke. */
  readonly endPt: Point | null;
  /** The tip that follows the pointer on its string. */
  readonly brush: Point | null;
  readonly lastMods: StrokeMods;
  down(x: number, y: number, t: number, mods?: StrokeMods): void;
  move(x: number, y: number, t: number, mods?: StrokeMods): void;
  /** Puts the stroke into the bitmap; the box that it changed, null when it painted nothing. */
  up(x: number, y: number, t: number, mods?: StrokeMods): Box | null;
  /** Ends the stroke; the bitmap stays as it was. */
  cancel(): void;
  /** Draws a lagging tip towards a resting pointer by the factor `k`; true when there is something new to see. */
  settle(k?: number): boolean;
  /** How strongly the path is smoothed with these keys. */
  _effSmooth(mods: StrokeMods): number;
  /** Where the preview has changed since it was last asked. */
  take(): Box | null;
}

/** Helps with the brush or the eraser, and is asked in order before they paint. */
export interface BrushAssistant extends Ordered {
  /** Takes the press: it then owns the drag to its end. */
  press?(event: ToolEvent, kind: BrushKind): PressOwner | null | undefined;
  /** Wants the drag when the pointer is held still: after how long, and how far it may stray meanwhile. */
  hold?(event: ToolEvent, kind: BrushKind): HoldWish | null | undefined;
  /** Draws on the picture; true when the brush's own cursor is not needed. */
  draw?(ctx: CanvasRenderingContext2D, viewer: ViewerApi, kind: BrushKind): boolean;
}

export interface HoldWish {
  ms: number;
  /** Pixels of the stage. */
  slop: number;
  /** The stroke is taken back without a trace, and the drag goes on here. */
  take(): PressOwner;
}

export interface BrushApi {
  DEFAULTS: Readonly<BrushParams>;
  LIMITS: Readonly<Record<NumericParam, readonly [min: number, max: number]>>;
  SHIFT_SMOOTH_DEF: number;
  /** The tool options that hold four of the parameters. */
  OPT: Readonly<Record<BrushKind, Readonly<Record<"size" | "opacity" | "smooth" | "hardness", string>>>>;
  presets: OrderedList<BrushPreset>;
  cur: Record<BrushKind, BrushParams>;
  /** The preset applied last; "default" is the plain one. */
  activeId: Record<BrushKind, string>;
  /** The parameters were edited since. */
  dirty: Record<BrushKind, boolean>;

  /** What the pen does. The settings for touch devices write here. */
  usePressure: boolean;
  pressureOpacity: boolean;
  useTilt: boolean;
  /** Only false keeps the pressure from changing the size. */
  _sizeByPressure?: boolean;
  pressureCfg: PressureCurve;

  norm(params?: unknown): BrushParams;
  compOp(blend: string): GlobalCompositeOperation;
  clone(params: BrushParams): BrushParams;
  /** The parameters that count now. */
  get(kind: BrushKind): BrushParams;
  set<K extends keyof BrushParams>(kind: BrushKind, key: K, value: BrushParams[K]): void;
  apply(kind: BrushKind, params?: unknown, id?: string): void;
  reset(kind: BrushKind): void;
  kindOfTool(): BrushKind;
  /** The size factor of a raw pen pressure. */
  mapPressure(raw: number, curve?: PressureCurve): number;
  /** How much Shift smooths, 0 to 100, and the strength that it gives. */
  shiftSmooth(): number;
  shiftEff(level: number): number;
  setShiftSmooth(level: unknown): void;

  /** The entry of a tip's picture; asking for it starts loading it. */
  tipImage(data: string): TipImage;
  tipReady(data: string): boolean;

  stroke(bitmap: Bitmap, params: unknown, options?: StrokeOptions): Stroke;
  /** Paints a whole stroke through the points. */
  renderPoints(
    bitmap: Bitmap,
    points: readonly { x: number; y: number; t?: number }[],
    params: unknown,
    options?: StrokeOptions & { mods?: StrokeMods },
  ): { box: Box | null; stroke: Stroke };
  /** Replaces the canvas' content by a sample of the brush. */
  previewStroke(
    canvas: HTMLCanvasElement | Bitmap,
    params: unknown,
    options?: { color?: string; under?: string },
  ): void;

  /** The end of the last stroke, in pixels of that layer's bitmap. */
  lastEnd: { layerId: string; x: number; y: number } | null;
  makeTool(kind: BrushKind): Partial<ToolDef>;
  optionsFor(kind: BrushKind): SchemaItem[];
}

/** Helpers that may take over a press with the brush. */
export const brushAssistants = new OrderedList<BrushAssistant>("Trợ giúp cọ");

declare module "../../core/app" {
  interface Namespaces {
    Brush: BrushApi;
    registerBrush(def: BrushPresetDef): BrushPreset;
  }
}

declare module "../../core/events" {
  interface Events {
    "brush:presets": { id?: string; removed?: boolean; fav?: boolean; imported?: number };
    "brush:changed": { kind?: BrushKind; key?: string; preset?: string; all?: boolean };
    "brush:tipready": { data: string };
    /** A drag of the brush or the eraser has reached its release; the box is null when it changed nothing. */
    "brush:stroke": { kind: BrushKind; box: Box | null; layerId: string; stroke: Stroke };
  }
}

/** The brush engine and its two tools; implemented by the files of this folder. */
export const Brush = {} as BrushApi;
App.Brush = Brush;
