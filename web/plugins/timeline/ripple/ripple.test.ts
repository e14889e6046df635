/*
 * Checks ripple edits on timelines written as text: `rows` creates the clips, an edit runs, and
 * `shown` writes the result in the same notation. `Ripple` is put together here from its two
 * parts, with a fake toast and a fake magnetic setting. The ripple mode lives in its module and
 * isn't reset between tests, so a test that depends on it must set it first.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { clip } from "../../../model/test-kit";
import { Snap } from "../../../panels/timeline/snap-state";
import { UI } from "../../../ui/api";
import { Ripple } from "../ripple-api";
import { edits } from "./edits";
import { modes } from "./mode";

Object.assign(Ripple, modes, edits);
UI.toast = vi.fn();
let magnetic = false;
// `closeOnly` asks `Snap.magnetic` at each call, so changing the variable takes effect at once.
Object.assign(Snap, { magnetic: () => magnetic });

beforeEach(() => {
  Project.newProject();
  magnetic = false;
});

/** Adds the clips of each row from a text. "0-10, 12-15" means a clip from 0 to 10 s and another from 12 to 15 s. */
function rows(...lines: string[]): Layer[] {
  // The clips come back row by row and from left to right. The tests rely on this order when they
  // unpack the result or pick clips by index.
  return lines.flatMap((line, i) =>
    line.split(", ").map((place) => {
      const [start, end] = place.split("-").map(Number) as [number, number];
      return clip({ row: `R${i}`, start, dur: end - start });
    }),
  );
}
function key(layer: Layer, ...times: number[]): void {
  for (const t of times) App.Anim.setKey(layer, "pos", t, [t]);
}
const keysOf = (layer: Layer) => layer.keys.pos!.map(({ t }) => t);
const idsOf = (layers: readonly Layer[]) => layers.map(({ id }) => id);

/** Returns the clips of each row as a text, for example "0-10, 12-15". */
function shown(): string[] {
  // A row whose last clip was deleted is missing from the result. Clips appear in the order of the
  // project's layers and aren't sorted by time.
  const byRow = new Map<string, string[]>();
  for (const { row, start, dur } of App.project.layers) {
    byRow.set(row!, [...(byRow.get(row!) ?? []), `${start}-${start + dur}`]);
  }
  return [...byRow.values()].map((places) => places.join(", "));
}

describe("deleting closes the time of the clips", () => {
  // The numbers are indexes of the deleted clips, counted through all rows. In the third case, two
  // clips at 0-10 free the same 10 s, so 25-30 moves to 15-20 and not to 5-10. In the last case, 5
  // s are freed, but 6-7 can only move by 2 s before it meets 2-4, so 5-8 also moves by just 2 s.
  test.each<[string, 0 | 1 | 2, string[], number[], string[]]>([
    ["one row: the others stay", 1, ["0-5, 6-8, 9-10", "6-8"], [1], ["0-5, 7-8", "6-8"]],
    ["one row each, gaps stay", 1, ["0-5, 6-8", "0-2, 2-3"], [0, 2], ["1-3", "0-1"]],
    ["all rows: film and sound count once", 2, ["0-10, 25-30", "0-10", "12-14"], [0, 2], ["15-20", "2-4"]],
    ["all rows: separate stretches", 2, ["0-2, 3-5, 9-10", "8-9"], [0, 1], ["5-6", "4-5"]],
    ["all rows: as far as every row lets go", 2, ["0-5, 5-8", "2-4, 6-7"], [0], ["3-6", "2-4, 4-5"]],
  ])("%s", (_, mode, before, gone, after) => {
    Ripple.setMode(mode);
    const layers = rows(...before);
    expect(Ripple.rippleDelete(idsOf(gone.map((i) => layers[i]!)))).toBe(true);
    expect(shown()).toEqual(after);
  });

  test("locked rows stay, and the time of a locked clip stays open", () => {
    Ripple.setMode(2);
    // Each row has a locked clip, so neither closes up: 4-6 stays where it is although both clips
    // before it disappear. `b` is deleted in spite of its lock.
    const [a, b, , locked] = rows("0-2, 2-4, 4-6", "7-8, 8-9");
    locked!.locked = true;
    b!.locked = true;
    Ripple.rippleDelete(idsOf([a!, b!]));
    expect(shown()).toEqual(["4-6", "7-8, 8-9"]);
  });

  test("without ripple editing nothing is deleted; magnetic snapping closes the row", () => {
    Ripple.setMode(0);
    const [a] = rows("0-2, 2-4", "2-4");
    expect([Ripple.rippleDelete([a!.id]), Ripple.trimAt(a!, 1, "out"), Ripple.prepare(a!, 2)]).toEqual([
      false,
      false,
      null,
    ]);
    // Magnetic snapping makes `editMode` return 1, so only the row of the deleted clip closes and
    // 2-4 on the other row stays.
    magnetic = true;
    expect([Ripple.rippleDelete([a!.id]), Ripple.closeOnly()]).toEqual([true, true]);
    expect(shown()).toEqual(["0-2", "2-4"]);
  });
});

test("a clip that runs across stays; its later keyframes move, those in removed time go and come back", () => {
  const [edited, , music] = rows("0-5, 5-8", "0-20");
  key(music!, 1, 3.5, 4.5, 6, 9);
  const context = Ripple.prepare(edited!, 5, { mode: 2 })!;
  // Each `apply` counts from the state at `prepare`, not from the previous call. With -2, the time
  // from 3 to 5 s disappears: the keys at 3.5 and 4.5 go, and 6 and 9 become 4 and 7. With 0,
  // everything is back.
  const seen = [-2, -1, 2, 0].map((delta) => {
    context.apply(delta);
    return [App.project.layers[1]!.start, ...keysOf(music!)];
  });
  expect(seen).toEqual([
    [3, 1, 4, 7],
    [4, 1, 3.5, 5, 8],
    [7, 1, 3.5, 4.5, 8, 11],
    [5, 1, 3.5, 4.5, 6, 9],
  ]);
  expect(music!.start).toBe(0);
});

describe("trimming by key", () => {
  test("the head goes, the clip stays where it begins, its content and the later clips follow", () => {
    Ripple.setMode(1);
    const [a] = rows("2-10, 11-12");
    // The cut at 5 s removes 3 s of the timeline. At double speed this is 6 s of the source, so
    // `srcOffset` goes from 1 to 7. The key moves from 5 to 2, and only the fade at the cut side
    // is cleared.
    Object.assign(a!, { speed: 2, srcOffset: 1, fadeIn: 1, fadeOut: 1 });
    key(a!, 5);
    expect(Ripple.trimAt(a!, 5, "in")).toBe(true);
    expect([...shown(), a!.srcOffset, a!.fadeIn, a!.fadeOut, ...keysOf(a!)]).toEqual([
      "2-7, 8-9",
      7,
      0,
      1,
      2,
    ]);
  });

  // In "ends apart", the clips lose 6 and 8 s. Later clips first move by 6 s and then by the
  // remaining 2 s, so 25-30 ends up at 17-22. In "heads apart", they lose 4 and 1 s, and later
  // clips move by the smaller time only.
  test.each<[string, "in" | "out", string[], string[]]>([
    ["ends together", "out", ["0-10, 10-12", "0-10", "25-30"], ["0-4, 4-6", "0-4", "19-24"]],
    ["ends apart", "out", ["0-10, 10-14", "0-12, 12-14", "25-30"], ["0-4, 4-8", "0-4, 4-6", "17-22"]],
    ["heads together", "in", ["0-10, 10-12", "0-12", "25-30"], ["0-6, 6-8", "0-8", "21-26"]],
    ["heads apart", "in", ["0-10, 10-12", "3-12, 12-13", "25-30"], ["0-6, 9-11", "3-11, 11-12", "24-29"]],
  ])("film and sound on all rows, %s: later clips move once", (_, side, before, after) => {
    Ripple.setMode(2);
    // Only clips that begin before the cut are passed on. The others must follow by themselves.
    const layers = rows(...before).filter(({ start }) => start < 4);
    expect(Ripple.trimAllAt(layers, 4, side)).toEqual([]);
    expect(shown()).toEqual(after);
  });

  test("with no room on another row the clip keeps its length and its fade; with some it is cut by that", () => {
    Ripple.setMode(2);
    const [a, , b] = rows("0-10, 10-12", "0-10, 10-12");
    a!.fadeOut = 1;
    const toast = vi.fn();
    UI.toast = toast;
    App.project.comp.rows = { [b!.row!]: { name: "Phụ đề" } };
    // On the other row, 10-12 touches the clip before it and can't move. The cut therefore shrinks
    // from 5 s to 0, which leaves the length and the fade alone. The result is still true, because
    // false is for locked clips or ripple editing being off.
    expect([Ripple.trimAt(a!, 5, "out"), a!.fadeOut, ...shown()]).toEqual([
      true,
      1,
      "0-10, 10-12",
      "0-10, 10-12",
    ]);
    expect(toast.mock.lastCall![0]).toContain('Hàng "Phụ đề" giữ lại');
    // This opens a gap of 2 s on the other row, so `a` loses 2 of the wanted 5 s and ends at 8.
    b!.dur = 8;
    Ripple.trimAt(a!, 5, "out");
    expect([a!.fadeOut, ...shown()]).toEqual([0, "0-8, 8-10", "0-8, 8-10"]);
  });

  test("locked clips are left to the ordinary trim, others outside the playhead are not touched", () => {
    Ripple.setMode(1);
    const [a, b, c] = rows("0-10", "4.99-8", "0-10");
    a!.locked = true;
    // The result lists only the locked clips. `b` begins 0.01 s before the cut and isn't
    // shortened, but it isn't returned either.
    expect(Ripple.trimAllAt([a!, b!, c!], 5, "out")).toEqual([a]);
    expect(shown()).toEqual(["0-10", "4.99-8", "0-5"]);
  });
});

test("the mode goes round, stays within its limits and is announced", () => {
  const heard: number[] = [];
  const stop = App.on("ripple:changed", ({ mode }) => void heard.push(mode));
  // 7 is limited to 2, the highest mode, and the next step wraps round to 0.
  Ripple.setMode(7);
  expect([Ripple.mode(), Ripple.cycle(), Ripple.cycle(), Ripple.editMode()]).toEqual([2, 0, 1, 1]);
  stop();
  expect(heard).toEqual([2, 0, 1]);
});
