import { expect, test } from "vitest";
import type { ProjectJSON } from "../../../model/project/api";
import { DocumentText } from "./document";

const layer = (id: string, more: object = {}) => ({
  id,
  name: `Lớp "${id}"`,
  keys: { pos: [] },
  data: {},
  ...more,
});

/** Returns a new document that contains every kind of value a document can hold. */
const project = (more: object = {}, first: object = {}) =>
  ({
    format: "Selvaro",
    comp: { id: "C1", rows: { R1: {} } },
    media: [{ id: "m1", name: "ảnh.png", thumb: undefined }, { id: "L1" }],
    rootId: "C1",
    layers: [layer("L1", first), layer("L2", { volume: Number.NaN, pos: [1, undefined, -0] })],
    views: undefined,
    brushes: [null, { id: 1 }],
    comps: [
      { comp: { id: "C2" }, layers: [layer("L1"), layer("L1", { x: 1 })] },
      { comp: { id: "C3" }, layers: [] },
    ],
    ...more,
  }) as unknown as ProjectJSON;

test.each([
  ["as it is", project()],
  ["unchanged", project()],
  ["with a changed layer", project({}, { data: { text: "\u2028đổi" } })],
  ["with a field less", project({}, { keys: undefined })],
  ["with layers that changed places", project({ layers: project().layers.toReversed() })],
  ["without compositions and media", project({ comps: [], media: [] })],
  ["as it was", project()],
])("a document %s is written exactly as JSON", (_, json) => {
  expect(String(new DocumentText(json))).toBe(JSON.stringify(json));
  expect(new DocumentText(json).length).toBe(JSON.stringify(json).length);
});

test("what has not changed stays the same text, also when it was let go", () => {
  const copy = (first?: object): ProjectJSON => JSON.parse(JSON.stringify(project({ comps: [] }, first)));
  const records = (json: ProjectJSON) =>
    new DocumentText(json).parts.filter((part) => typeof part !== "string");
  const before = records(copy());
  for (const text of before) text.letGo();
  const after = records(copy({ opacity: 5 }));
  expect(after.map((text) => before.includes(text))).toEqual([true, true, false, true]);
  expect(String(new DocumentText(copy()))).toBe(JSON.stringify(copy()));
});
