import type { BrushParams } from "./params";
import { clamp } from "./params";
import type { DabPosition } from "./path";
import type { Random } from "./random";

/** A single imprint of the brush tip. A stroke consists of many. */
export interface Dab {
  x: number;
  y: number;
  /** Width of the dab in pixels. `flat` is the height as a fraction of the width. */
  size: number;
  flat: number;
  /** Rotation of the dab in radians. */
  angle: number;
  alpha: number;
}

/** Settings that tell which values of the pen affect strokes. */
export interface PenSwitches {
  /** Whether the pen's pressure affects strokes at all. */
  usePressure: boolean;
  /** Whether the pressure changes the opacity. */
  pressureOpacity: boolean;
  useTilt: boolean;
  /** Whether the pressure changes the size. Undefined means true. */
  _sizeByPressure?: boolean;
}

/** Tilt of the pen: `tl` is its strength from 0 (upright) to 1, `az` its direction in radians. */
export interface Tilt {
  tl: number;
  az: number;
}

export interface DabContext {
  p: BrushParams;
  /** Number of bitmap pixels per composition pixel. */
  unit: number;
  pen: PenSwitches;
}

const MIN_DAB_PX = 0.05;
const MAX_SPEED = 2.5;
const MIN_TILT = 0.02;
const radians = (degrees: number) => (degrees * Math.PI) / 180;

/** Returns the relative thickness along a tapered end: thin at the tip, and rounded towards the full thickness. */
function taperFactor(x: number): number {
  const rest = 1 - clamp(x, 0, 1);
  return 0.03 + 0.97 * (1 - rest * rest);
}

/**
 * Returns the factor for the size of a dab at a point of the stroke. `total` is the length of the whole stroke, or
 * infinite if it isn't known yet.
 */
export function sizeFactor(
  { p, unit, pen }: DabContext,
  { arc, speed, pr: pressure }: Pick<DabPosition, "arc" | "speed" | "pr">,
  total: number,
): number {
  let factor = 1;
  if (p.taperIn > 0) factor = Math.min(factor, taperFactor(arc / (p.taperIn * unit)));
  if (p.taperOut > 0) factor = Math.min(factor, taperFactor((total - arc) / (p.taperOut * unit)));
  if (p.velocity > 0) factor *= 1 - (p.velocity / 100) * 0.75 * clamp(speed / MAX_SPEED, 0, 1);
  if (pen.usePressure && pen._sizeByPressure !== false && pressure > 0) {
    factor *= Math.max(0.05, 1 - (p.pressureSize / 100) * (1 - pressure));
  }
  return Math.max(0.02, factor);
}

function flowOf({ p, pen }: DabContext, pressure: number): number {
  let alpha = p.flow / 100;
  if (!pen.usePressure || pressure <= 0 || pressure >= 1) return alpha;
  if (pen.pressureOpacity) alpha *= 0.12 + 0.88 * pressure;
  return alpha * (1 - (p.pressureFlow / 100) * (1 - pressure * pressure));
}

/**
 * Returns one imprint of the brush tip at a point of the stroke, or null if it is too small to see. `sizeScale` is a
 * factor for its size, for example because of the pen's pressure.
 *
 * Random numbers are always drawn in the order size, angle, x, y, so that a stroke can be repeated exactly.
 */
export function dabAt(
  context: DabContext,
  { x, y, dir, pr: pressure }: Pick<DabPosition, "x" | "y" | "dir" | "pr">,
  sizeScale: number,
  { tl: tiltAmount, az: tiltDirection }: Tilt,
  random: Random,
): Dab | null {
  const { p, unit, pen } = context;
  const randomOffset = (reach: number) => (2 * random.next() - 1) * reach;
  const tilt = pen.useTilt && tiltAmount > MIN_TILT ? tiltAmount : 0;
  let size = p.size * unit * sizeScale * (1 + 0.9 * tilt);
  if (p.jitterSize > 0) size *= 1 - (p.jitterSize / 100) * random.next();
  let angle = radians(p.angle) + (p.followDir ? dir : 0);
  if (p.jitterAngle > 0) angle += randomOffset(radians(p.jitterAngle));
  const dab = { x, y };
  if (p.scatter > 0) {
    const reach = (p.scatter / 100) * p.size * unit;
    dab.x += randomOffset(reach);
    dab.y += randomOffset(reach);
  }
  if (size < MIN_DAB_PX) return null;
  // The flat side of the tip is perpendicular to the pen's direction.
  if (tilt) angle = tiltDirection + Math.PI / 2;
  const flat = (p.roundness / 100) * (1 - 0.7 * tilt);
  return { ...dab, size, flat, angle, alpha: flowOf(context, pressure) };
}
