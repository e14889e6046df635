/*
 * Runs the `reveal.*` commands on selected clips and compares the properties that the timeline
 * then lists. `press` turns a short key name into a command id, and `shown` turns the listed
 * properties into text. Quick presses build on each other, so fake timers put a second between
 * tests.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { clip } from "../../../model/test-kit";
import ".";

beforeAll(() => void vi.useFakeTimers());
beforeEach(() => {
  vi.advanceTimersByTime(1000);
  Project.newProject();
});

function selected(fields: Partial<Layer> = {}): Layer {
  const layer = clip({ type: "video", ...fields });
  App.setSelection([layer.id]);
  return layer;
}
const KEYS: Record<string, string> = { P: "pos", S: "scale", R: "rotation", T: "opacity", A: "anchor" };
const press = (key: string) =>
  App.runCommand(
    key === "U" ? "reveal.keyed" : key[0] === "+" ? `reveal.add.${KEYS[key[1]!]}` : `reveal.${KEYS[key]}`,
  );
/**
 * Null means that the clip is folded. An empty text means that it is expanded, but has nothing to
 * list.
 */
const shown = (layer: Layer) =>
  layer.expanded
    ? App.Anim.listProps(layer)
        .map(({ prop }) => prop)
        .join(" ")
    : null;

test.each([
  ["P", "pos"],
  ["P P", null],
  ["P S", "scale"],
  ["P +S", "pos scale"],
  ["P +S +S", "pos"],
  ["P +S +S +P", null],
  ["+S", "scale"],
  ["U", ""],
  ["U U", "volume"],
  ["U U U", ""],
])("%s shows %s", (keys, expected) => {
  const layer = selected({ volume: 80, expanded: true });
  keys.split(" ").forEach(press);
  expect(shown(layer)).toBe(expected);
});

test("U shows what is animated, and folds again later", () => {
  const layer = selected({ expr: { rotation: { on: true }, opacity: { on: false } } });
  App.Anim.setKey(layer, "scale", 0, [1, 1]);
  press("U");
  expect(shown(layer)).toBe("scale rotation");
  // Directly after the first press, a second U would list changed properties, as in "U U" above.
  // After 450 ms it folds the clip.
  vi.advanceTimersByTime(450);
  press("U");
  expect(shown(layer)).toBeNull();
});

test("a position off the middle is a change, rounding is not", () => {
  const [x, y] = selected().pos;
  // Half a millionth off the middle still counts as rounding, 0.001 counts as a change.
  const changed = [0, 0.0000005, 0.001].map((by) => {
    const layer = selected({ pos: [x + by, y] });
    App.runCommand("reveal.modified");
    return shown(layer);
  });
  expect(changed).toEqual(["", "", "pos"]);
});

test("several clips each follow their own state, masks are shown no more, and nothing is recorded", () => {
  const [a, b] = [selected(), selected()];
  press("P");
  // Only `b` was selected for the first P, so it already shows its position and the second P folds
  // it. `a` is in another state and switches to the position.
  a.rt.reveal = "path";
  App.setSelection([a.id, b.id]);
  press("P");
  expect([shown(a), shown(b)]).toEqual(["pos", null]);
  App.runCommand("reveal.all");
  expect([shown(a), shown(b)]).toEqual(Array(2).fill("anchor pos scale rotation opacity volume"));
  expect(App.History.undoStack).toEqual([]);
});
