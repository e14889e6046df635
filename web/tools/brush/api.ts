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

/** Brush and eraser share one engine. Each has its own parameters. */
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
  /** Number of bitmap pixels per composition pixel. */
  unit?: number;
  color?: string;
  /** Seed for the stroke's random numbers. */
  seed?: number;
  /** End of the previous stroke on the same layer. A click with Ctrl draws a line from there. */
  lineFrom?: Point | null;
  alphaLock?: boolean;
  /** The area that can be painted, in whole pixels. By default the whole bitmap. */
  room?: Box;
  /**
   * Called whenever another part of the stroke was painted into the preview, with the area of this part. The caller
   * can save the bitmap's old pixels in this area for undo while the user is still drawing.
   */
  touch?(box: Box): void;
  /** Receives the finished stroke in pieces that don't overlap. By default the stroke is drawn into the bitmap. */
  paint?(box: Box, pieces: Iterable<PaintPiece>): void;
}

/** Keys and pen values at one sample of the pointer. */
export interface StrokeMods {
  /** Whether Ctrl is pressed, which draws a straight line. */
  ctrl?: boolean;
  /**
   * Whether Shift is pressed. Freehand strokes are then smoothed more, and the angle of straight lines snaps to
   * steps.
   */
  shift?: boolean;
  /**
   * Factor for the width of the stroke, calculated from the pen's pressure. 0 or undefined if the pen reported no
   * pressure.
   */
  pressure?: number;
  penUp?: boolean;
  /** How far the pen is tilted, from 0 to 1. `az` is the direction in radians. */
  tilt?: number;
  az?: number;
}

/**
 * A stroke of the brush or the eraser, from press to release. All positions are in pixels of the bitmap, and all
 * times are in milliseconds.
 */
export interface Stroke extends LiveStroke {
  readonly p: BrushParams;
  readonly color: string;
  readonly sizePx: number;
  readonly erase: boolean;
  readonly mode: "free" | "line";
  /** Points of the smoothed freehand path. */
  readonly free: readonly PathPoint[];
  /** Points of the path that is painted: the freehand path, or the two ends of a straight line. */
  readonly pts: readonly PathPoint[];
  /** Last point of the finished stroke. */
  readonly endPt: Point | null;
  /** Position of the brush tip, which lags behind the pointer as if on a string. */
  readonly brush: Point | null;
  readonly lastMods: StrokeMods;
  down(x: number, y: number, t: number, mods?: StrokeMods): void;
  move(x: number, y: number, t: number, mods?: StrokeMods): void;
  /** Ends the stroke and draws it into the bitmap. Returns the changed area, or null if nothing was painted. */
  up(x: number, y: number, t: number, mods?: StrokeMods): Box | null;
  /** Ends the stroke without changing the bitmap. */
  cancel(): void;
  /**
   * Moves a lagging brush tip towards the resting pointer by the fraction `k` of the distance. Returns whether the
   * preview has changed.
   */
  settle(k?: number): boolean;
  /** Returns how strongly the path is smoothed. `mods`: the keys that the user holds. Shift can make it smoother. */
  _effSmooth(mods: StrokeMods): number;
  /** Returns the area of the preview that has changed since the previous call. */
  take(): Box | null;
}

/** A feature that assists with the brush or the eraser. Assistants are asked in order before the tool paints. */
export interface BrushAssistant extends Ordered {
  /**
   * Called when the user presses the pointer with the brush or eraser. To handle the drag instead of the brush,
   * return an object that receives the drag's events. Return nothing to let the brush paint.
   */
  press?(event: ToolEvent, kind: BrushKind): PressOwner | null | undefined;
  /**
   * Called when the brush begins a stroke. To take over the drag if the user holds the pointer still, for example to
   * pick a colour, return a `HoldTakeover`. Return nothing to let the brush paint.
   */
  hold?(event: ToolEvent, kind: BrushKind): HoldTakeover | null | undefined;
  /**
   * Draws additional marks over the picture, such as a colour picker. Returns true to hide the brush's own cursor.
   */
  draw?(ctx: CanvasRenderingContext2D, viewer: ViewerApi, kind: BrushKind): boolean;
}

/** Lets a feature take over a drag with the brush if the user first holds the pointer still. */
export interface HoldTakeover {
  /** Milliseconds for which the pointer must be held still. */
  ms: number;
  /** Pixels of the viewer by which the pointer may move while it still counts as held still. */
  maxMove: number;
  /**
   * Called when the pointer was held still long enough. The stroke painted so far is removed without an undo step,
   * and the returned object receives the rest of the drag.
   */
  take(): PressOwner;
}

export interface BrushApi {
  DEFAULTS: Readonly<BrushParams>;
  LIMITS: Readonly<Record<NumericParam, readonly [min: number, max: number]>>;
  SHIFT_SMOOTH_DEF: number;
  /** The keys of the tool options that store the brush's size, opacity, smoothing and hardness. */
  OPT: Readonly<Record<BrushKind, Readonly<Record<"size" | "opacity" | "smooth" | "hardness", string>>>>;
  presets: OrderedList<BrushPreset>;
  cur: Record<BrushKind, BrushParams>;
  /** Id of the preset that was applied last. "default" means the default parameters. */
  activeId: Record<BrushKind, string>;
  /** Whether the parameters were changed since the preset was applied. */
  dirty: Record<BrushKind, boolean>;

  /** Whether the pen's pressure and tilt affect strokes. The touch settings write these fields. */
  usePressure: boolean;
  pressureOpacity: boolean;
  useTilt: boolean;
  /** Pressure changes the size unless this is exactly false. */
  _sizeByPressure?: boolean;
  pressureCfg: PressureCurve;

  norm(params?: unknown): BrushParams;
  compOp(blend: string): GlobalCompositeOperation;
  clone(params: BrushParams): BrushParams;
  /** Returns the current parameters of the brush or the eraser. */
  get(kind: BrushKind): BrushParams;
  set<K extends keyof BrushParams>(kind: BrushKind, key: K, value: BrushParams[K]): void;
  apply(kind: BrushKind, params?: unknown, id?: string): void;
  reset(kind: BrushKind): void;
  kindOfTool(): BrushKind;
  /** Converts the pressure that the pen reports into a size factor. */
  mapPressure(raw: number, curve?: PressureCurve): number;
  /**
   * How much strokes are smoothed while the Shift key is held, as set by the user (0 to 100). `shiftEff` converts
   * this setting into the strength that is applied.
   */
  shiftSmooth(): number;
  shiftEff(level: number): number;
  setShiftSmooth(level: unknown): void;

  /** Returns the picture of a brush tip that is given as an image. The first call starts loading the picture. */
  tipImage(data: string): TipImage;
  tipReady(data: string): boolean;

  stroke(bitmap: Bitmap, params: unknown, options?: StrokeOptions): Stroke;
  /** Paints a complete stroke through the given points. */
  renderPoints(
    bitmap: Bitmap,
    points: readonly { x: number; y: number; t?: number }[],
    params: unknown,
    options?: StrokeOptions & { mods?: StrokeMods },
  ): { box: Box | null; stroke: Stroke };
  /** Replaces the canvas's content by a sample stroke with the given brush parameters. */
  previewStroke(
    canvas: HTMLCanvasElement | Bitmap,
    params: unknown,
    options?: { color?: string; under?: string },
  ): void;

  /** End of the last stroke, in pixels of the layer's bitmap. */
  lastEnd: { layerId: string; x: number; y: number } | null;
  makeTool(kind: BrushKind): Partial<ToolDef>;
  optionsFor(kind: BrushKind): SchemaItem[];
}

/** Features that may handle presses with the brush or the eraser. */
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
    /** Emitted when the user has finished a stroke. `box` is the changed area, or null if nothing has changed. */
    "brush:stroke": { kind: BrushKind; box: Box | null; layerId: string; stroke: Stroke };
  }
}

/** The brush engine and its two tools. The files of this folder fill this object. */
export const Brush = {} as BrushApi;
App.Brush = Brush;
