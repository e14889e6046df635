/*
 * Checks the box of one drag with and without Shift and Ctrl.
 */
import { expect, test } from "vitest";
import "../../../../core/util";
import { boxFrom } from "./box";

// Shift uses the longer side, 30, so y becomes 100 - 30 = 70.
test.each([
  [false, false, [100, 100, 130, 90]],
  [true, false, [100, 100, 130, 70]],
  [false, true, [70, 110, 130, 90]],
  [true, true, [70, 130, 130, 70]],
])("a box with Shift: %s and Ctrl: %s", (shift, ctrl, box) => {
  expect(boxFrom([100, 100], [130, 90], { shift, ctrl })).toEqual(box);
});
