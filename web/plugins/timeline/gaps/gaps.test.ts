/*
 * Checks finding and closing gaps through the TimelineGaps API, including the messages to the
 * user. The import of "." matters only for its side effect: it fills the API object with its
 * members. Clips are placed as start and end pairs, and the results are read as start times in the
 * order of the project's layers.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { Project } from "../../../model/project/api";
import { clip, toast } from "../../../model/test-kit";
import { TimelineGaps } from "../gaps-api";
import ".";

// Closing a gap ends with calls to syncMedia and Renderer.request, which are replaced by mocks
// here.
Object.assign(App.Engine, { pause: vi.fn(), syncMedia: vi.fn() });
App.Renderer.request = vi.fn();
App.UI.toast = toast;

let mode = 0;
// Reads the variable at each call, so a test can switch to rippling all rows by setting it to 2.
App.Ripple = { mode: () => mode } as never;

beforeEach(() => {
  Project.newProject();
  toast.mockClear();
  mode = 0;
});

const put = (row: string, ...places: [number, number][]) =>
  places.map(([start, end]) => clip({ row, start, dur: end - start }));
const starts = () => App.project.layers.map(({ start }) => start);
const said = () => toast.mock.calls.map(([text]) => text);

test("gaps lie before clips, the leading one from 0 on; there is none after the last clip", () => {
  // The first clip starts so close to 0 that the space before it is within the tolerance and isn't
  // a gap.
  put("R1", [0.00005, 1], [2, 3], [3, 4]);
  put("R2", [5, 6]);
  expect(TimelineGaps.gaps("R1")).toEqual([{ t0: 1, t1: 2, lead: false }]);
  expect(TimelineGaps.gapAt("R2", 0)).toEqual({ t0: 0, t1: 5, lead: true });
  expect([TimelineGaps.gapAt("R1", 4.5), TimelineGaps.menu("R2", 7, 0, 0)]).toEqual([null, false]);
});

test("one gap closes on its row alone, as one step", () => {
  put("R1", [0, 1], [2, 3], [5, 6]);
  put("R2", [4, 5]);
  App.Tracks.normalize();
  expect(TimelineGaps.close("R1", TimelineGaps.gapAt("R1", 1.5))).toBe(true);
  expect(starts()).toEqual([0, 1, 4, 4]);
  App.History.undo();
  expect(starts()).toEqual([0, 2, 5, 4]);
});

test.each([
  [false, [1, 2, 3]],
  [true, [0, 1, 2]],
])("all gaps of a row close, the leading one when it is meant: %s", (withLead, expected) => {
  // Without the leading gap, closing 2–4 moves the last clip from 9 to 7, and closing 3–7 then
  // moves it to 3.
  put("R1", [1, 2], [4, 5], [9, 10]);
  expect(TimelineGaps.closeAll("R1", withLead)).toBe(withLead ? 3 : 2);
  expect(starts()).toEqual(expected);
});

test("on all rows a gap closes as far as the others let it, and the user hears why", () => {
  mode = 2;
  // The gap on R1 is 3 s long, but the second clip on R2 can move only 1 s before it meets the
  // first. Both followers therefore stop at 3, and a second attempt moves nothing.
  put("R1", [0, 1], [4, 5]);
  const [, follower] = put("R2", [0, 3], [4, 5]);
  const gap = () => TimelineGaps.gapAt("R1", 2);
  expect([TimelineGaps.close("R1", gap()), TimelineGaps.close("R1", gap())]).toEqual([true, false]);
  expect(starts()).toEqual([0, 3, 0, 3]);
  expect(said()).toEqual([
    expect.stringContaining("Chỉ lấp được một phần"),
    expect.stringContaining("Không lấp được"),
  ]);
  // One locked clip is enough to refuse an edit of R2, while the gap on R1 can now shrink further.
  follower!.locked = true;
  expect(TimelineGaps.closeAll("R1", false)).toBe(1);
  expect(TimelineGaps.closeAll("R2", false)).toBe(0);
  expect(said().at(-1)).toContain("Hàng đang khóa");
});
