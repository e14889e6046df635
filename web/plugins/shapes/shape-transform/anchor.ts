import { App } from "../../../core/app";
import type { Point } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import type { ShapeGroupEntry } from "../shape-layer-api";
import type { GroupBox } from "../shape-transform-api";

const AXES = ["X", "Y"] as const;

function field(layer: Layer, group: ShapeGroupEntry, name: string, t: number): number {
  const value = Anim.valueRaw(layer, group.prop(name), t);
  return typeof value === "number" ? value : App.Shape!.TF_DEF[name as "rot"];
}

/**
 * Converts a distance inside the group to the distance that is seen outside it, by applying the group's scale and
 * rotation at the time `t`.
 */
function distanceOutsideGroup(
  layer: Layer,
  group: ShapeGroupEntry,
  { x, y }: Point,
  t: number,
): Record<"X" | "Y", number> {
  const angle = (field(layer, group, "rot", t) * Math.PI) / 180;
  const [dx, dy] = [
    (x * field(layer, group, "scaleX", t)) / 100,
    (y * field(layer, group, "scaleY", t)) / 100,
  ];
  return {
    X: Math.cos(angle) * dx - Math.sin(angle) * dy,
    Y: Math.sin(angle) * dx + Math.cos(angle) * dy,
  };
}

/**
 * Moves the anchor of a shape group without moving its picture. Every keyframe of the position is corrected for the
 * group's rotation and scale at its time, so that the group moves as before. Only an animated anchor gets a keyframe.
 */
export function moveGroupAnchor({ layer, group, t }: GroupBox, { x, y }: Point): void {
  const anchor = { X: x, Y: y };
  const shift = {
    x: x - field(layer, group, "anchorX", t),
    y: y - field(layer, group, "anchorY", t),
  };
  const isAnimated = AXES.some((axis) => Anim.hasKeys(layer, group.prop(`anchor${axis}`)));
  for (const axis of AXES) {
    const [anchorProp, placeProp] = [group.prop(`anchor${axis}`), group.prop(`pos${axis}`)];
    const moved = (time: number) => distanceOutsideGroup(layer, group, shift, time)[axis];
    const place = field(layer, group, `pos${axis}`, t) + moved(t);
    if (isAnimated) {
      Anim.setValue(layer, anchorProp, anchor[axis], t);
      Anim.setValue(layer, placeProp, place, t);
      continue;
    }
    Anim.setStatic(layer, anchorProp, anchor[axis]);
    const keys = layer.keys[placeProp] ?? [];
    for (const key of keys) key.v = (key.v as number) + moved(key.t);
    if (!keys.length) Anim.setStatic(layer, placeProp, place);
  }
}
