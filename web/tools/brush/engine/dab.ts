import type { BrushParams } from "./params";
import { clamp } from "./params";
import type { Stop } from "./path";
import type { Random } from "./random";

/** How the tip is stamped once. */
export interface Dab {
  x: number;
  y: number;
  /** Its width, and its height as a part of that. */
  size: number;
  flat: number;
  /** Radians. */
  angle: number;
  alpha: number;
}

/** What a pen changes. */
export interface PenSwitches {
  usePressure: boolean;
  pressureOpacity: boolean;
  useTilt: boolean;
  _sizeByPressure?: boolean;
}

export interface Tilt {
  tl: number;
  az: number;
}

export interface DabContext {
  p: BrushParams;
  /** Bitmap pixels for each composition pixel. */
  unit: number;
  pen: PenSwitches;
}

const SMALLEST = 0.05;
const FASTEST = 2.5;
const UPRIGHT = 0.02;
const radians = (degrees: number) => (degrees * Math.PI) / 180;

/** The thickness along a taper: thin at its tip, round towards its full width. */
function ramp(x: number): number {
  const rest = 1 - clamp(x, 0, 1);
  return 0.03 + 0.97 * (1 - rest * rest);
}

/** The part of its size that a dab has at a place of the stroke. `total`: the whole length, once it is known. */
export function sizeFactor(
  { p, unit, pen }: DabContext,
  { arc, speed, pr }: Pick<Stop, "arc" | "speed" | "pr">,
  total: number,
): number {
  let factor = 1;
  if (p.taperIn > 0) factor = Math.min(factor, ramp(arc / (p.taperIn * unit)));
  if (p.taperOut > 0) factor = Math.min(factor, ramp((total - arc) / (p.taperOut * unit)));
  if (p.velocity > 0) factor *= 1 - (p.velocity / 100) * 0.75 * clamp(speed / FASTEST, 0, 1);
  if (pen.usePressure && pen._sizeByPressure !== false && pr > 0) {
    factor *= Math.max(0.05, 1 - (p.pressureSize / 100) * (1 - pr));
  }
  return Math.max(0.02, factor);
}

function flowOf({ p, pen }: DabContext, pr: number): number {
  let alpha = p.flow / 100;
  if (!pen.usePressure || pr <= 0 || pr >= 1) return alpha;
  if (pen.pressureOpacity) alpha *= 0.12 + 0.88 * pr;
  return alpha * (1 - (p.pressureFlow / 100) * (1 - pr * pr));
}

/** The dab at a place; null where it is too small to see. Draws of `random` come in one order: size, angle, x, y. */
export function dabAt(
  context: DabContext,
  { x, y, dir, pr }: Pick<Stop, "x" | "y" | "dir" | "pr">,
  factor: number,
  { tl, az }: Tilt,
  random: Random,
): Dab | null {
  const { p, unit, pen } = context;
  const either = (reach: number) => (2 * random.next() - 1) * reach;
  const tilt = pen.useTilt && tl > UPRIGHT ? tl : 0;
  let size = p.size * unit * factor * (1 + 0.9 * tilt);
  if (p.jitterSize > 0) size *= 1 - (p.jitterSize / 100) * random.next();
  let angle = radians(p.angle) + (p.followDir ? dir : 0);
  if (p.jitterAngle > 0) angle += either(radians(p.jitterAngle));
  const dab = { x, y };
  if (p.scatter > 0) {
    const reach = (p.scatter / 100) * p.size * unit;
    dab.x += either(reach);
    dab.y += either(reach);
  }
  if (size < SMALLEST) return null;
  // The flat side lies across the pen.
  if (tilt) angle = az + Math.PI / 2;
  const flat = (p.roundness / 100) * (1 - 0.7 * tilt);
  return { ...dab, size, flat, angle, alpha: flowOf(context, pr) };
}
