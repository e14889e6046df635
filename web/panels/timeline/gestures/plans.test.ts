/*
 * Checks the drag plans for moving and trimming by calling their `step` directly with fake pointer
 * events, without a rendered timeline. The clips live in a new project for each test, and the
 * expectations read their times back from there. Several tests step the same plan repeatedly,
 * because a step must depend only on the press and the current pointer, not on earlier steps.
 */
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { clip } from "../../../model/test-kit";
import type { RippleContext } from "../../../model/tracks/ripple";
import type { TimelineView } from "../api";
import type { DragPlan } from "./drag-edit";
import { moveClips } from "./move";
import { trimClip } from "./trim";
import { trimClips } from "./trim-many";

/** Fake timeline in which a second is 100 pixels wide. */
const tl = { pps: 100, api: { xToTime: (x: number) => x / 100 } } as unknown as TimelineView;
/**
 * The factor 100 matches `xToTime` above, so `at(0.4)` is x = 40 and reads as 0.4 s. The height
 * never changes, so no vertical movement is simulated.
 */
const at = (seconds: number, altKey = false) =>
  ({ clientX: seconds * 100, clientY: 0, altKey }) as PointerEvent;
const press = at(0);

/**
 * Drags by a number of seconds. Returns the guide line, and the start and end of each clip without rounding errors.
 */
function drag(plan: DragPlan, seconds: number, alt = false) {
  // The step changes the layers themselves, so it must run before they are read. The result lists
  // all clips of the project, not only the dragged ones.
  const { guide } = plan.step(at(seconds, alt));
  return { guide, clips: App.project.layers.map(({ start, dur }) => [start, start + dur].map(round)) };
}
const round = (t: number) => Math.round(t * 1e6) / 1e6;
const keyTimes = (layer: Layer) => layer.keys["opacity"]!.map(({ t }) => round(t));

/**
 * Media duration in seconds that every "film" clip reports. A test that needs a media limit sets
 * it before creating the clip.
 */
let length = 0;
App.registerLayerType({ id: "film", label: "Phim", mediaDuration: () => length });

beforeEach(() => {
  App.Project.newProject();
  App.state.time = 9;
  length = 0;
  App.Snap = { state: () => 1 } as never;
});
// `trimClip` asks `App.Ripple` when a plan is made, so a fake left behind would move clips in
// later tests.
afterEach(() => void (App.Ripple = undefined));

const opacity = (...times: number[]) => ({ opacity: times.map((t, i) => ({ id: `k${i}`, t, v: 0 })) });

describe("moving", () => {
  test("clips stop at their neighbours, and nothing is left after going back", () => {
    clip({ row: "R1", start: 0, dur: 1 });
    const b = clip({ row: "R1", start: 2, dur: 1.1, keys: opacity(2.5) });
    clip({ row: "R1", start: 5, dur: 1 });
    const before = App.Project.snapshot();
    const plan = moveClips(tl, press, b, [b]);
    // The free space runs from 1 to 5. The end at 3.1 can move right by 1.9, which also takes the
    // keyframe from 2.5 to 4.4. The start at 2 can move left by 1.
    expect(drag(plan, 9).clips[1]).toEqual([3.9, 5]);
    expect(keyTimes(b)).toEqual([4.4]);
    expect(drag(plan, -9).clips[1]).toEqual([1, 2.1]);
    // Alt switches snapping off here, so a pointer back at the press gives a shift of exactly 0.
    plan.step(at(0, true));
    expect(App.Project.snapshot().equals(before)).toBe(true);
    plan.step(at(0.4));
    plan.revert();
    expect(App.Project.snapshot().equals(before)).toBe(true);
  });

  test("a group keeps its distances and stops with its earliest clip", () => {
    const a = clip({ row: "R1", start: 1, dur: 1 });
    const b = clip({ row: "R2", start: 4, dur: 1 });
    const plan = moveClips(tl, press, b, [a, b]);
    expect(drag(plan, -3, true).clips).toEqual([
      [0, 1],
      [3, 4],
    ]);
  });

  test("an edge lands on the playhead unless Alt is held", () => {
    const a = clip({ row: "R1", start: 1, dur: 2 });
    const plan = moveClips(tl, press, a, [a]);
    // The wanted edges are 6.95 and 8.95. The second is 0.05 s from the playhead at 9, so the
    // whole clip shifts by 6 instead of 5.95.
    expect(drag(plan, 5.95)).toEqual({ guide: 9, clips: [[7, 9]] });
    expect(drag(plan, 5.9, true)).toEqual({ guide: null, clips: [[6.9, 8.9]] });
    App.Snap = { state: () => 0 } as never;
    expect(drag(plan, 5.95).guide).toBeNull();
    expect(drag(plan, 5.95, true).guide).toBe(9);
  });
});

describe("trimming", () => {
  test("stops at both ends of the medium, at the clip's speed; keys keep their time", () => {
    length = 10;
    const a = clip({ type: "film", start: 4, dur: 2, srcOffset: 1, speed: 2, keys: opacity(5) });
    // At double speed, the hidden first second of the file lasts 0.5 s, so the start stops at 4 -
    // 0.5 = 3.5. From there, the 10 s file lasts 5 s, so the end stops at 8.5.
    expect(drag(trimClip(tl, press, a, "in"), -3).clips).toEqual([[3.5, 6]]);
    expect(a.srcOffset).toBe(0);
    expect(drag(trimClip(tl, press, a, "out"), 9).clips).toEqual([[3.5, 8.5]]);
    expect(drag(trimClip(tl, press, a, "in"), 1, true).clips).toEqual([[4.5, 8.5]]);
    expect([a.srcOffset, ...keyTimes(a)]).toEqual([2, 5]);
  });

  test("a group is trimmed together, each clip as far as it can be", () => {
    const a = clip({ row: "R1", start: 0, dur: 1 });
    const b = clip({ row: "R2", start: 2, dur: 4 });
    // The first clip stops at the minimum length, one fifteenth of a second before its end at 1.
    // The second still gets the full second.
    expect(drag(trimClips(tl, press, b, [a, b], "in"), 1).clips).toEqual([
      [0.933333, 1],
      [3, 6],
    ]);
    expect(drag(trimClips(tl, press, b, [a, b], "out"), -5).clips[1]).toEqual([3, 3.066667]);
  });
});

describe("trimming while later clips follow", () => {
  /** Fakes a ripple edit that moves one later clip in the same row. */
  function fakeRipple(later: Layer, options: Partial<RippleContext>): void {
    // `apply` counts from this recorded start, so repeated calls don't add up and `apply(0)` puts
    // the clip back.
    const { start } = later;
    const apply = (delta: number) => void (later.start = start + delta);
    const context = { movers: [{ layer: later }], minDelta: -5, ownRow: true, closeOnly: false, apply };
    App.Ripple = { prepare: () => ({ ...context, ...options }) } as never;
  }

  // Columns: name, dragged side, seconds, ripple options, then the expected ranges of the trimmed
  // clip, which starts as 2 to 5, and of the later clip, first 5.5 to 6.5.
  test.each([
    ["longer: pushed", "out", 1, {}, [2, 6], [6.5, 7.5]],
    ["longer, only gaps close: stops at the next clip", "out", 2, { closeOnly: true }, [2, 5.5], [5.5, 6.5]],
    ["shorter, only gaps close: follows", "out", -1, { closeOnly: true }, [2, 4], [4.5, 5.5]],
    ["head cut: the clip stays, its content slides", "in", 1, {}, [2, 4], [4.5, 5.5]],
    ["head opened, only gaps close: an ordinary trim", "in", -1, { closeOnly: true }, [1, 5], [5.5, 6.5]],
    ["others leave no room", "in", 2, { minDelta: -0.5 }, [2, 4.5], [5, 6]],
  ] as const)("%s", (_, side, by, options, trimmed, later) => {
    const a = clip({ row: "R1", start: 2, dur: 3, keys: opacity(4) });
    fakeRipple(clip({ row: "R1", start: 5.5, dur: 1 }), options);
    const plan = trimClip(tl, press, a, side);
    // This extra step must leave no trace. In the "head opened" case it ripples, while the next
    // step is an ordinary trim that first has to undo this.
    plan.step(at(0.3, true));
    expect(drag(plan, by, true).clips).toEqual([trimmed, later]);
    // In a rippling head cut, the keyframe moves left as far as the clip's end does: with the end
    // at 4.5, it goes from 4 to 3.5.
    const slid = side === "in" && !("closeOnly" in options);
    expect(keyTimes(a)).toEqual([slid ? 4 - (5 - trimmed[1]) : 4]);
    plan.revert();
    expect([a.start, a.dur, a.srcOffset, ...keyTimes(a), App.project.layers[1]!.start]).toEqual([
      2, 3, 0, 4, 5.5,
    ]);
  });
});
