/*
 * Checks insertFreeze on real project data: where the still and the pieces of the clip land, which
 * moment of the file the still shows, and what happens to keyframes, names and locked rows. Each
 * test starts with a new project and builds its clips with `film` and `clip`. Times are compared
 * as start and end pairs of row R1.
 */
import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { clip } from "../../../model/test-kit";
import { insertFreeze } from "./insert";

beforeEach(() => {
  Project.newProject();
  // A plain linear formula makes the expected file times easy to work out. For the default film
  // cut at 2 s, it gives 3 + (2 − 0) * 2 = 7.
  App.mediaTimeAt = (layer, t) => layer.srcOffset + (t - layer.start) * (layer.speed ?? 1);
});

const row = () =>
  App.project.layers.filter(({ row }) => row === "R1").map(({ start, dur }) => [start, start + dur]);
const film = (fields: Partial<Layer>) =>
  clip({ type: "video", row: "R1", srcOffset: 3, dur: 4, speed: 2, ...fields });

// Each case lists the time, the places on R1 afterwards and the file time of the still. At 30 fps,
// 0.01 s is less than half a frame, so the clip isn't cut. At the end, the still shows the frame
// before it: 3 + (4 − 1/30) * 2 = 11 − 2/30.
test.each([
  [
    "inside: the clip is cut",
    2,
    [
      [0, 2],
      [2, 4],
      [4, 6],
      [7, 8],
    ],
    7,
  ],
  [
    "on the first frame: the whole clip follows",
    0.01,
    [
      [0, 2],
      [2, 6],
      [7, 8],
    ],
    3,
  ],
  [
    "on the end: the last frame",
    4,
    [
      [0, 4],
      [4, 6],
      [7, 8],
    ],
    11 - 2 / 30,
  ],
] as const)("%s", (_, t, places, source) => {
  const layer = film({ start: 0 });
  clip({ type: "video", row: "R1", start: 5, dur: 1 });
  clip({ row: "R2", start: 5, dur: 1 });
  const still = App.edit("", () => insertFreeze(layer, t, 2));
  expect(row()).toEqual(places);
  expect(still.data.freezeAt).toBeCloseTo(source, 6);
  expect([still.srcOffset, still.speed, still.reverse]).toEqual([still.data.freezeAt, undefined, undefined]);
  // The clip on R2 stays at 5, because only the row of the frozen clip is shifted.
  expect(App.project.layers.at(-1)!.start).toBe(5);
});

test("the still has the animated values of its moment; the pieces keep their keyframes", () => {
  const layer = film({ start: 0, name: "Biển (dừng hình)", reverse: true });
  // The linear keys go from 0 to 90 in 3 s, so the value at 1 s is 30. The later piece moves right
  // by 1 s and its keys move with it, from 0 and 3 to 1 and 4.
  for (const t of [0, 3]) App.Anim.setInterp(App.Anim.setKey(layer, "opacity", t, t * 30), "linear");
  const still = App.edit("", () => insertFreeze(layer, 1, 1));
  expect([still.name, still.opacity, still.keys.opacity]).toEqual(["Biển (dừng hình)", 30, []]);
  const later = App.project.layers.find(({ start }) => start === 2)!;
  expect([layer, later].map(({ keys }) => keys.opacity!.map(({ t }) => t))).toEqual([
    [0, 3],
    [1, 4],
  ]);
  App.History.undo();
  expect(row()).toEqual([[0, 4]]);
});

test("on a row that is locked nothing moves: the rest of the clip gets a row above", () => {
  const layer = film({ start: 0, name: "Biển" });
  clip({ type: "video", row: "R1", start: 5, dur: 1, locked: true });
  App.edit("", () => insertFreeze(layer, 2, 2));
  const places = App.project.layers.map(
    ({ row, start, data }) => `${row} ${start}${data.freeze ? " still" : ""}`,
  );
  // The rest of the clip keeps its start at 2, where the still now lies, so it has to go to
  // another row.
  expect(places).toEqual(["R2 2", "R1 0", "R1 2 still", "R1 5"]);
});

test("lengths are whole frames, at least one", () => {
  const frames = (seconds: number) => Math.round(insertFreeze(film({ start: 0 }), 0, seconds).dur * 30);
  // 2.25 s is 67.5 frames and rounds up to 68; 0.001 s would round to 0 and is raised to 1.
  expect([frames(2.25), frames(0.001)]).toEqual([68, 1]);
});
