/** What a brush is made of. Nothing here knows the editor. */

export type Blend = "normal" | "erase" | "add" | "screen";

export interface BrushTip {
  type: "round" | "square" | "image";
  /** The picture of an image tip as a data address. */
  data?: string;
}

/** In composition pixels, degrees and percent. The order of the keys is part of the record: libraries compare texts. */
export interface BrushParams {
  size: number;
  /** Of the whole stroke; `flow` is that of each dab. */
  opacity: number;
  flow: number;
  hardness: number;
  /** Between dabs, percent of the size. */
  spacing: number;
  tip: BrushTip;
  angle: number;
  /** The tip turns with the stroke. */
  followDir: boolean;
  /** Height of the tip, percent of its width. */
  roundness: number;
  jitterSize: number;
  jitterAngle: number;
  scatter: number;
  grain: number;
  grainScale: number;
  /** Lengths over which the stroke gets thick and thin. */
  taperIn: number;
  taperOut: number;
  /** Thinner with speed. */
  velocity: number;
  smooth: number;
  blend: Blend;
  /** A soft tip gets white in the middle. */
  core: number;
  pressureFlow: number;
  pressureSize: number;
}

export type NumericParam = Exclude<keyof BrushParams, "tip" | "followDir" | "blend">;

/** Percent each: how soon a pen gives its full size, the smallest size, and how much the force is evened out. */
export interface PressureCurve {
  sens: number;
  min: number;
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

/** A brush comes from files of strangers: any other address would call their servers, and taint what it paints. */
const IMAGE_DATA = /^data:image\//i;

export const clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value));

const percent = (value: unknown, least = 0): number => clamp(Number(value) || 0, least, 100) / 100;

function normalTip(given: unknown): BrushTip {
  const { type, data } = (given ?? {}) as { type?: unknown; data?: unknown };
  const tip: BrushTip = { type: type === "square" || type === "image" ? type : "round" };
  if (typeof data === "string" && IMAGE_DATA.test(data)) tip.data = data;
  return tip.type === "image" && !tip.data ? { type: "round" } : tip;
}

/** A whole record of whatever is given, with each value inside its limits. */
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

/** The lower half of the level is where a hand feels the difference. */
export const shiftEff = (level: number): number => 85 * percent(level) ** 0.62;
