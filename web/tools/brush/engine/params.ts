import { isPictureAddress } from "../../../core/picture-address";

/** The parameters of a brush. This file doesn't depend on the editor. */

export type Blend = "normal" | "erase" | "add" | "screen";

export interface BrushTip {
  type: "round" | "square" | "image";
  /** If the brush tip has the shape of an image: this image as a data URL. */
  data?: string;
}

/**
 * Lengths are in composition pixels, angles in degrees, all other values in percent. Don't change the order of the
 * fields, because libraries compare brushes by their JSON text.
 */
export interface BrushParams {
  size: number;
  /** Opacity of the whole stroke. `flow` is the opacity of a single dab. */
  opacity: number;
  flow: number;
  hardness: number;
  /** Distance between two dabs of a stroke, in percent of the brush size. */
  spacing: number;
  tip: BrushTip;
  angle: number;
  /** Whether the tip rotates with the direction of the stroke. */
  followDir: boolean;
  /** Height of the tip, in percent of its width. */
  roundness: number;
  jitterSize: number;
  jitterAngle: number;
  scatter: number;
  grain: number;
  grainScale: number;
  /** Lengths over which the stroke becomes thicker at its start and thinner at its end. */
  taperIn: number;
  taperOut: number;
  /** How much the stroke becomes thinner when the pointer moves faster. */
  velocity: number;
  smooth: number;
  blend: Blend;
  /**
   * For soft brushes that paint glowing lines: how much white is mixed into the colour in the middle of the line, in
   * percent.
   */
  core: number;
  pressureFlow: number;
  pressureSize: number;
}

export type NumericParam = Exclude<keyof BrushParams, "tip" | "followDir" | "blend">;

/** How the pen's pressure changes the width of a stroke. All values are in percent. */
export interface PressureCurve {
  /** Sensitivity. The higher it is, the less pressure is needed for the full width. */
  sens: number;
  /** Width of the stroke at the lightest pressure. */
  min: number;
  /** How strongly sudden changes of the pressure are smoothed. */
  smooth: number;
}

export const DEFAULTS: Readonly<BrushParams> = {
  size: 12,
  opacity: 100,
  flow: 100,
  hardness: 100,
  spacing: 8,
  tip: { type: "round" },
  angle: 0,
  followDir: false,
  roundness: 100,
  jitterSize: 0,
  jitterAngle: 0,
  scatter: 0,
  grain: 0,
  grainScale: 2,
  taperIn: 0,
  taperOut: 0,
  velocity: 0,
  smooth: 0,
  blend: "normal",
  core: 0,
  pressureFlow: 0,
  pressureSize: 100,
};

export const LIMITS: Readonly<Record<NumericParam, readonly [min: number, max: number]>> = {
  size: [0.5, 1000],
  opacity: [1, 100],
  flow: [1, 100],
  hardness: [0, 100],
  spacing: [1, 300],
  angle: [-360, 360],
  roundness: [5, 100],
  jitterSize: [0, 100],
  jitterAngle: [0, 180],
  scatter: [0, 500],
  grain: [0, 100],
  grainScale: [1, 8],
  taperIn: [0, 600],
  taperOut: [0, 600],
  velocity: [0, 100],
  smooth: [0, 100],
  core: [0, 100],
  pressureFlow: [0, 100],
  pressureSize: [0, 100],
};

const COMPOSITING: Record<Blend, GlobalCompositeOperation> = {
  normal: "source-over",
  erase: "destination-out",
  add: "lighter",
  screen: "screen",
};

export const clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value));

const percent = (value: unknown, least = 0): number => clamp(Number(value) || 0, least, 100) / 100;

function normalTip(given: unknown): BrushTip {
  const { type, data } = (given ?? {}) as { type?: unknown; data?: unknown };
  const tip: BrushTip = { type: type === "square" || type === "image" ? type : "round" };
  if (isPictureAddress(data)) tip.data = data;
  return tip.type === "image" && !tip.data ? { type: "round" } : tip;
}

/** Returns a complete set of parameters with every value inside its limits, whatever is given. */
export function norm(params?: unknown): BrushParams {
  const given = (params ?? {}) as Record<string, unknown>;
  const value = (key: keyof BrushParams): unknown => {
    const wanted = given[key] ?? DEFAULTS[key];
    if (key === "tip") return normalTip(wanted);
    if (key === "followDir") return Boolean(wanted);
    if (key === "blend") return Object.hasOwn(COMPOSITING, String(wanted)) ? wanted : "normal";
    const number = Number(wanted);
    return clamp(Number.isFinite(number) ? number : DEFAULTS[key], ...LIMITS[key]);
  };
  const keys = Object.keys(DEFAULTS) as (keyof BrushParams)[];
  return Object.fromEntries(keys.map((key) => [key, value(key)])) as unknown as BrushParams;
}

export const compOp = (blend: string): GlobalCompositeOperation =>
  Object.hasOwn(COMPOSITING, blend) ? COMPOSITING[blend as Blend] : "source-over";

export function mapPressure(raw: number, { sens, min }: PressureCurve): number {
  const s = percent(sens);
  const least = percent(min, 1);
  return least + (1 - least) * clamp(raw / (1 - 0.5 * s), 0, 1) ** (1.4 - 0.9 * s);
}

/**
 * Freehand strokes are smoothed more while the Shift key is held, and the user can set how much. Converts this
 * setting into the strength that is applied, both in percent. The curve is steeper for low settings, where users
 * notice differences most.
 */
export const shiftEff = (level: number): number => 85 * percent(level) ** 0.62;
