/*
 * Checks which clip and time a tool acts on when the playhead may be off the selected clip, and
 * where late results land. The first two tests pass times explicitly. The last moves the shared
 * playhead and goes through edits, undo and a project change in sequence, so its steps depend on
 * their order.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../core/app";
import { History } from "./history/api";
import { currentDestination, momentOf, shownClip } from "./moment";
import { markPieces } from "./pieces";
import { Project } from "./project/api";
import { clip } from "./test-kit";

const { state, project } = App;

beforeEach(() => {
  vi.restoreAllMocks();
  Project.newProject();
  History.clear();
});

test("the clip on show is the layer, another piece of it in any row, or another clip of its row", () => {
  const first = clip({ start: 1, dur: 1, row: "R1" });
  const piece = clip({ start: 3, dur: 1, row: "R2" });
  markPieces(first, piece);
  const next = clip({ start: 5, dur: 1, row: "R1" });
  // A clip's start belongs to it and its end doesn't, hence null at 2, 4 and 6. `piece` lies in
  // row R2, so only the cut connects it with `first`.
  const seen = [0, 1, 2, 3, 4, 5, 6].map((t) => shownClip(first, t));
  expect(seen).toEqual([null, first, null, piece, null, next, null]);
});

test("the moment of a clip is the playhead's, or the nearest frame at which one of the clips is shown", () => {
  const clips = [clip({ start: 1, dur: 1 }), clip({ start: 5, dur: 1 })];
  // The end is exclusive, so the last frame begins 1/30 s before it. Time 3 is nearer to this
  // frame, 4 is nearer to 5.
  const lastFrame = 2 - 1 / 30;
  expect([0, 1.234, 2, 3, 4, 5.5, 9].map((t) => momentOf(clips, t))).toEqual(
    [1, 1.234, lastFrame, lastFrame, 5, 5.5, 6 - 1 / 30].map((t) => expect.closeTo(t, 9)),
  );
});

test("what was begun here ends here, though another composition is open; in another project it ends nowhere", () => {
  const other = Project.createComp();
  const mine = clip({ start: 0 });
  state.time = 2;
  const place = currentDestination();
  state.time = 3;
  // The playhead is at 3 by now, but the layer must begin at 2, the time stored in `place`.
  place.edit("a", () => Project.addLayer("text", { name: "cùng bố cục" }));
  Project.openComp(other);
  const own = clip({ start: 0 });
  App.setSelection([own.id]);
  state.time = 1;
  const selected = vi.fn();
  const off = App.on("selection:changed", selected);
  const added = place.edit("b", () => Project.addLayer("text", { name: "bố cục khác" }));
  off();
  expect([project.openId, state.time, state.selection]).toEqual([other, 1, [own.id]]);
  // This event would deselect the user's keyframes.
  expect(selected).not.toHaveBeenCalled();
  expect(project.layers).toEqual([own]);
  const told = Project.getCompData("C1")!.layers;
  expect(told.map(({ name, start }) => [name, start])).toEqual([
    ["bố cục khác", 2],
    ["cùng bố cục", 2],
    [mine.name, 0],
  ]);
  expect(Project.compIdOf(added!)).toBe("C1");
  // One undo step covers the whole edit "b", including the edit nested in it for the closed
  // composition.
  History.undo();
  expect([project.openId, Project.getCompData("C1")!.layers.length]).toEqual([other, 2]);
  Project.newProject();
  expect([place.exists(), place.edit("c", () => Project.addLayer("text"))]).toEqual([false, null]);
});
