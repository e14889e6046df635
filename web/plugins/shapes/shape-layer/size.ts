/*
 * Measures the paths of one group and stretches them to a wanted length on one axis. Both use the
 * path values at a given time, so animated paths count as they look then. Positions are the paths'
 * own coordinates, before the group's transform.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { flat, verts } from "../../../model/path/bezier";
import { boundsOf, flatten, type PathBox } from "../../../model/path/polyline";
import { Shape } from "../shape-layer-api";
import { pathAt } from "./evaluate";

export type Axis = "x" | "y";

const pathsOf = (layer: Layer, id: string) =>
  Shape.groupList(layer).find((group) => group.id === id)?.paths ?? [];

/** Returns the bounding box of the group's paths in their own coordinates, or null if there are no points. */
export function groupBox(layer: Layer, id: string, t: number): PathBox | null {
  const points = pathsOf(layer, id).flatMap((path) => flatten(pathAt(layer, path, t), path.closed !== false));
  return boundsOf(points);
}

export const lengthOf = (box: PathBox, axis: Axis): number => box[`${axis}1`] - box[`${axis}0`];

/** Scales the group's paths around their centre. A line without extent on this axis stays unchanged. */
export function setGroupSize(layer: Layer, id: string, axis: Axis, length: number): void {
  const t = App.state.time;
  const box = groupBox(layer, id, t);
  const currentLength = box ? lengthOf(box, axis) : 0;
  // Without extent the factor would be infinite; the negated test also rejects NaN.
  if (!box || currentLength <= 1e-6 || !(length > 0)) return;
  const factor = length / currentLength;
  // One centre for the whole group keeps the paths' places relative to each other. With x from 10
  // to 30 and a length of 40, the factor is 2, the middle 20 and the result 0 to 40.
  const middle = (box[`${axis}0`] + box[`${axis}1`]) / 2;
  for (const path of pathsOf(layer, id)) {
    const value = pathAt(layer, path, t);
    // Handles are offsets from their point, so they are scaled but not shifted.
    const stretched = verts(value.length ? value : path.path).map((at) =>
      axis === "x"
        ? { ...at, x: middle + (at.x - middle) * factor, ix: at.ix * factor, ox: at.ox * factor }
        : { ...at, y: middle + (at.y - middle) * factor, iy: at.iy * factor, oy: at.oy * factor },
    );
    const prop = `mask:${path.id}:path`;
    // An animated path gets the new form at the current time, and other paths are changed in
    // place.
    if (Anim.hasKeys(layer, prop)) Anim.setValue(layer, prop, flat(stretched), t);
    else path.path = flat(stretched);
  }
}
