import type { Pair } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import type { RigData } from "../auto-rig-api";
import { chainOf } from "./chain";

export type Scaled = Pick<Layer, "id" | "parent" | "scale" | "flipH" | "flipV">;

export const times = (a: Pair, b: Pair): Pair => [a[0] * b[0], a[1] * b[1]];
/** Divides two scales, separately for each axis. To avoid a division by 0, a scale of 0 counts as 1. */
export const divideScales = (a: Pair, b: Pair): Pair => [a[0] / (b[0] || 1), a[1] / (b[1] || 1)];

/** Returns the layer's own scale as factors. Negative factors mean that the layer is mirrored. */
export const localScale = ({ scale = [100, 100], flipH, flipV }: Partial<Scaled>): Pair => [
  ((flipH ? -1 : 1) * scale[0]) / 100,
  ((flipV ? -1 : 1) * scale[1]) / 100,
];

/** Returns the layer's scale multiplied by the scales of all its parents. */
export const chainScale = (layer: Scaled, layers: readonly Scaled[]): Pair =>
  chainOf(layer, layers).map(localScale).reduce(times);

/**
 * Returns the character's size for each axis: its original height in pixels, multiplied by its present horizontal
 * scale (first number) and by its present vertical scale (second number). Used to compare the sizes of two
 * characters.
 *
 * A number is negative if the character is mirrored on this axis.
 */
export function heightNow(
  rig: RigData | undefined,
  root: Scaled | undefined,
  layers: readonly Scaled[],
): Pair | null {
  if (!rig?.height) return null;
  const now: Pair = root ? chainScale(root, layers) : [1, 1];
  // Characters that were rigged by earlier versions have no stored scale.
  const scaleWhenMeasured = rig.scale ?? (now.map(Math.abs) as Pair);
  return times([rig.height, rig.height], divideScales(now, scaleWhenMeasured));
}
