/*
 * Checks that a layout survives saving and reading, and that damaged or outdated layouts still
 * give a usable tree. `program` plays the role of the running program by translating between panel
 * ids and saved ids. `group` and `split` build saved nodes as plain objects, so that tests can put
 * invalid values into them.
 */
import { expect, test } from "vitest";
import { type PanelNames, readTree, saveNode } from "./saved";
import { newGroup, newSplit } from "./tree";

const SINGLE = ["project", "viewer", "tools"];

/** Describes a program with three panels, and one timeline for each of the given compositions. */
const program = (...comps: string[]): PanelNames => ({
  // Cuts off the composition: "timeline:C1" is saved as "timeline", and "viewer" stays as it is.
  savedId: (id) => id.split(":")[0]!,
  panelsOf(id) {
    if (id === "timeline") return comps.map((comp) => `timeline:${comp}`);
    return SINGLE.includes(id) ? [id] : [];
  },
});

const group = (tabs: unknown, more: object = {}) => ({
  t: "g",
  tabs,
  active: null,
  w: 1,
  slot: null,
  ...more,
});
const split = (...kids: unknown[]) => ({ t: "s", dir: "row", w: 1, kids });

const tabs = (saved: unknown, names: PanelNames) =>
  readTree(saved, names)
    .groups()
    .map((one) => one.tabs);

test("saving and reading gives the same arrangement", () => {
  const low = newGroup(["timeline:C1", "tools", "timeline:C2"], "bottom", 33);
  low.active = "tools";
  const names = program("C1", "C2");
  const root = newSplit("col", [newGroup(["project"], "left", 66), low], 2);
  const saved = saveNode(root, names);
  expect(saved).toMatchObject({ kids: [{}, { tabs: ["timeline", "tools"], active: "tools" }] });
  const read = readTree(JSON.parse(JSON.stringify(saved)), names);
  // Compares the saved forms, because the tab order within the group may change. Both timelines
  // are saved as one entry, which expands at its first position, so "tools" moves from second to
  // last.
  expect(saveNode(read.root!, names)).toEqual(saved);
  expect(read.groups()[1]!.tabs).toEqual(["timeline:C1", "timeline:C2", "tools"]);
});

test("several groups with timelines share them, none in two places", () => {
  const saved = split(group(["timeline"]), group(["viewer", "timeline"], { active: "timeline" }));
  // Timelines are dealt out in turn: A to the first group, B to the second, C to the first again.
  expect(tabs(saved, program("A", "B", "C"))).toEqual([
    ["timeline:A", "timeline:C"],
    ["viewer", "timeline:B"],
  ]);
  // The saved active id "timeline" stands for whichever timeline this group received.
  expect(readTree(saved, program("A", "B")).groups()[1]!.active).toBe("timeline:B");
  expect(tabs(saved, program("A"))).toEqual([["timeline:A"], ["viewer"]]);
});

// In the last case, the tabs "viewer" are a string instead of a list and count as none, while the
// number 3 is dropped from an otherwise readable list.
test.each<[string, unknown, string[][]]>([
  ["nothing", undefined, []],
  ["another kind of value", "layout", []],
  ["only panels that are gone", split(group(["gone"]), group([])), []],
  [
    "one panel in two groups",
    split(group(["viewer", "viewer"]), group(["viewer", "tools"])),
    [["viewer"], ["tools"]],
  ],
  ["broken nodes", split(null, { t: "x" }, { t: "s" }, group("viewer"), group([3, "tools"])), [["tools"]]],
])("reads %s", (_name, saved, expected) => {
  expect(tabs(saved, program())).toEqual(expected);
});

test("weights and slots that make no sense are replaced", () => {
  // Neither -3 nor "x" gives a positive finite number, so both weights become 1.
  const saved = split(
    group(["viewer"], { w: -3, slot: "middle" }),
    group(["tools"], { w: "x", slot: "left" }),
  );
  expect(readTree(saved, program()).groups()).toMatchObject([
    { w: 1, slot: null, active: "viewer" },
    { w: 1, slot: "left" },
  ]);
});
