import type { Pair } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import type { RigData } from "../auto-rig-api";
import { chainOf } from "./chain";

export type Scaled = Pick<Layer, "id" | "parent" | "scale" | "flipH" | "flipV">;

export const times = (a: Pair, b: Pair): Pair => [a[0] * b[0], a[1] * b[1]];
/** What is squeezed to nothing has no size to compare with. */
export const over = (a: Pair, b: Pair): Pair => [a[0] / (b[0] || 1), a[1] / (b[1] || 1)];

/** The layer's own scale; negative where it is mirrored, in whichever way. */
export const localScale = ({ scale = [100, 100], flipH, flipV }: Partial<Scaled>): Pair => [
  ((flipH ? -1 : 1) * scale[0]) / 100,
  ((flipV ? -1 : 1) * scale[1]) / 100,
];

/** The layer's scale with that of all it hangs on. */
export const chainScale = (layer: Scaled, layers: readonly Scaled[]): Pair =>
  chainOf(layer, layers).map(localScale).reduce(times);

/** How high the character stands now, along both axes: its root may have been scaled or mirrored since it was rigged. */
export function heightNow(
  rig: RigData | undefined,
  root: Scaled | undefined,
  layers: readonly Scaled[],
): Pair | null {
  if (!rig?.height) return null;
  const now: Pair = root ? chainScale(root, layers) : [1, 1];
  // Characters that were rigged by earlier versions keep no scale.
  const then = rig.scale ?? (now.map(Math.abs) as Pair);
  return times([rig.height, rig.height], over(now, then));
}
