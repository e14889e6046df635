import { expect, test } from "vitest";
import { rowAt } from "./rows-at";

/** Two rows of 28 pixels. The first one is expanded, so its property rows lie between the two. */
const rows = [
  { id: "R1", top: 100, bottom: 128 },
  { id: "R2", top: 200, bottom: 228 },
];

test.each([
  [50, 0, "above R1 100"],
  [105, 0, "above R1 100"],
  [106, 0, "on R1"],
  [180, 0, "on R1"],
  [205, 0, "above R2 200"],
  [225, 0, "on R2"],
  [225, 4, "above null 228"],
  [400, 0, "above null 228"],
])("at %s with a margin of %s: %s", (y, margin, expected) => {
  const hit = rowAt(rows, y, 228, margin);
  expect(hit.kind === "on" ? `on ${hit.row}` : `above ${hit.above} ${hit.y}`).toBe(expected);
});
