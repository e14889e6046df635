import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Project } from "../../../model/project/api";

/** Smaller differences are the rounding of the matrices. */
const SAME = 1e-3;
const PLACE = ["pos", "scale", "rotation", "anchor"];

/**
 * Hangs a layer that lies on a part on it. Who has animated both has made them move together: the layer would move
 * twice, and stays as it is.
 */
export function hangAlong(layer: Layer, parent: Layer, t: number): void {
  const times = PLACE.flatMap((prop) => (layer.keys[prop] ?? []).map((key) => key.t));
  const now = Renderer.childMatrix(parent, t);
  const isStill = (time: number) =>
    Renderer.childMatrix(parent, time).every((value, i) => Math.abs(value - now[i]!) < SAME);
  if (times.every(isStill)) Project.setParent(layer, parent);
}
