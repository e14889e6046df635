import { expect, test } from "vitest";
import { Anim } from "../anim/api";
import "../test-kit";
import { Project } from "./api";
import { timeAround, timeInside } from "./within";

const RATES = [1, 8, 12, 15, 23.976, 24, 25, 29.97, 30, 48, 50, 59.94, 60, 100, 120];
const STARTS = [0, 1, 7, 13, 100, 1001, 107_891];
const KEYS = [1, 2, 3, 5, 11, 29, 61, 97, 599, 3601];

/** Returns a layer whose value changes at a frame of its composition and stays constant until the next keyframe. */
function keyed(frame: number, fps: number) {
  const layer = Project.makeBase("solid");
  const key = (n: number, v: number) => ({ id: `k${n}`, t: n / Math.round(fps), v, interp: "hold" as const });
  layer.keys.opacity = [key(0, 0), key(frame, 1), key(frame + 1, 2)];
  return layer;
}

test.each(RATES)("at %s frames a second, a held value begins on its frame in a nested composition", (fps) => {
  Project.newProject();
  Project.setComp({ fps });
  const rate = Math.round(fps);
  const wrong: unknown[] = [];
  for (const innerFps of [fps, ...RATES]) {
    const inner = Math.round(innerFps);
    const compId = Project.createComp({ fps: innerFps });
    for (const start of STARTS) {
      const times = { start: start / rate, srcOffset: 3 / rate };
      const host = Object.assign(Project.makeBase("comp"), times, { data: { compId } });
      for (const frame of KEYS) {
        const layer = keyed(frame, innerFps);
        // First frame outside the nested composition that shows the new value. Whole numbers avoid rounding errors.
        const first = Math.ceil((frame * rate) / inner) + start - 3;
        const values = [first - 1, first].map((n) =>
          Anim.valueRaw(layer, "opacity", timeInside([host], n / rate)),
        );
        if (values[0] !== 0 || !values[1]) wrong.push([innerFps, start, frame, values]);
        const back = timeAround([host], timeInside([host], first / rate), fps);
        if (back !== first / rate) wrong.push([innerFps, start, frame, back]);
      }
    }
  }
  expect(wrong).toEqual([]);
});

test.each(RATES)("at %s frames a second, keyframes that move along stay on frames", (fps) => {
  Project.newProject();
  Project.setComp({ fps });
  const rate = Math.round(fps);
  const wrong: unknown[] = [];
  for (const from of STARTS) {
    for (const frame of KEYS) {
      const layer = keyed(frame + from, fps);
      // Each of these shifts is zero except for its rounding error. Repeated edits add up such errors.
      for (const to of STARTS) Anim.shiftKeys(layer, to / rate - from / rate + (from - to) / rate);
      Anim.shiftKeys(layer, 13 / rate - from / rate);
      if (layer.keys.opacity![1]!.t !== (frame + 13) / rate) wrong.push([from, frame]);
    }
  }
  expect(wrong).toEqual([]);
});
