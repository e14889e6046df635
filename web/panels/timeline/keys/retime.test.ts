import { expect, test } from "vitest";
import { App } from "../../../core/app";
import "../../../model/test-kit";
import { mergeKeys, pivotFor, retimed } from "./retime";

test.each([
  ["the last key stretches all", [0, 1, 2], 2, 4, true, [0, 2, 4]],
  ["the first key stretches towards the last", [1, 2, 3], 1, 2, true, [2, 2.5, 3]],
  ["a key in the middle moves all", [0, 1, 2], 1, 4, true, [3, 4, 5]],
  ["dragged over the other end: squeezed, never reversed", [0, 50, 100], 100, -20, true, [0, 1, 2]],
  ["the earliest key stops at 0", [0.5, 1], 1, 0, false, [0, 0.5]],
  ["back at the start nothing changes, off the frames too", [0.51, 1], 1, 1, false, [0.51, 1]],
])("%s", (_, times, anchor, to, scale, expected) => {
  expect(retimed(times, anchor, to, scale ? pivotFor(times, anchor) : null)).toEqual(expected);
});

test("keys at one time have nothing to stretch", () => expect(pivotFor([1, 1], 1)).toBeNull());

test("a dragged key replaces the ones that stayed on its frame, and no dragged one", () => {
  App.Project.newProject();
  const list = [1, 1, 1.004, 1.01, 2].map((t, i) => ({ id: `k${i}`, t, v: i }));
  const same = list;
  mergeKeys(list.slice(0, 2).map((key) => ({ key, t: 0, list })));
  expect(list.map(({ id }) => id)).toEqual(["k0", "k1", "k3", "k4"]);
  expect(list).toBe(same);
});
