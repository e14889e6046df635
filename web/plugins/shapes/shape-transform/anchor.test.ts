/*
 * Checks that `moveGroupAnchor` leaves a group's path in place when position, rotation and scale
 * have keyframes. It records one corner at each keyframe time, moves the anchor at t = 1, and
 * compares the corner again.
 */
import { expect, test } from "vitest";
import "../../../core/util";
import "../../../model";
import { at } from "../../../core/geometry";
import { newLayer } from "../../../model/layer";
import { rect } from "../../../model/path/bezier";
import { Shape, type ShapeGroup } from "../shape-layer-api";
import "../shape-layer/accessor";
import { data } from "../shape-layer/data";
import { evaluation } from "../shape-layer/evaluate";
import type { GroupBox } from "../shape-transform-api";
import { moveGroupAnchor } from "./anchor";

// The test calls `groupList` and `groupMatrix` on `Shape`, so this must run before it.
Object.assign(Shape, data, evaluation);

const key = (t: number, v: number) => ({ id: `k${t}`, t, v, e: "linear" as const });

test("a group whose place, turn and size are animated keeps its path when its anchor is moved", () => {
  const layer = newLayer("L1", "shape", "Lớp hình", [0, 0]);
  const path = { id: "p", name: "p", path: rect(0, 0, 100, 50), g: "A" };
  Object.assign(layer.data, { groups: [{ id: "A", name: "A" } as ShapeGroup], paths: [path] });
  const group = Shape.groupList(layer).find(({ id }) => id === "A")!;
  const animate = (field: string, ...values: number[]) => {
    layer.keys[group.prop(field)] = values.map((v, t) => key(t, v));
  };
  animate("posX", 10, 200, 400);
  animate("rot", 0, 90, 45);
  animate("scaleX", 100, 50, -200);
  const cornerAt = (t: number) => at(Shape.groupMatrix(layer, group, t), [100, 50]);
  const before = [0, 1, 2].map(cornerAt);
  moveGroupAnchor({ layer, group, t: 1 } as GroupBox, { x: 50, y: 25 });
  // Only `posX` has keyframes, so x is corrected at all three times. `posY` gets one static value,
  // computed for t = 1, so y is compared only there.
  for (const [t, [x]] of before.entries()) expect(cornerAt(t)[0]).toBeCloseTo(x);
  expect(cornerAt(1)[1]).toBeCloseTo(before[1]![1]);
  // The anchor wasn't animated, so moving it must not create keyframes.
  expect(layer.keys[group.prop("anchorX")] ?? []).toEqual([]);
});
