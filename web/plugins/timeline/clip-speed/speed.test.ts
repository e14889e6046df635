import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { clip, toast } from "../../../model/test-kit";
import { VideoSpeed } from "../clip-speed-api";
import { edits } from "./edits";

// Needed because `apply` reaches the other two methods through `VideoSpeed`.
Object.assign(VideoSpeed, edits);
Object.assign(App.Engine, { pause: vi.fn(), syncMedia: vi.fn() });
App.Renderer.request = vi.fn();
App.UI.toast = toast;
// Each film has a file of 10 seconds, on which the expected lengths and offsets below depend.
App.registerLayerType({ id: "video", label: "Phim", mediaKind: "video", mediaDuration: () => 10 });

beforeEach(() => Project.newProject());

const film = (fields: Partial<Layer>) => clip({ type: "video", row: "R1", start: 0, ...fields });

test("a faster clip uses the same stretch of its file, and its row follows, locked clips too", () => {
  const layer = film({ dur: 10, fadeOut: 7 });
  const next = film({ start: 11, dur: 1, locked: true });
  const other = clip({ row: "R2", start: 11 });
  for (const each of [layer, next]) App.Anim.setKey(each, "opacity", 11, 1);
  VideoSpeed.apply([layer], 2);
  // 10 seconds at 2x last 5, so the fade of 7 is cut to 5. The next clip moves from 11 to 6, while
  // the clip on row R2 stays.
  expect([layer.dur, layer.fadeOut, next.start, other.start]).toEqual([5, 5, 6, 11]);
  // The key of the moved clip goes along with it. The key of the changed clip keeps its time,
  // although the clip now ends earlier.
  expect([layer, next].map(({ keys }) => keys.opacity![0]!.t)).toEqual([11, 6]);
  expect(App.History.undoStack.map(({ label }) => label)).toEqual(["Tốc độ clip 2x"]);
  VideoSpeed.apply([layer], 1);
  expect([layer.dur, "speed" in layer, next.start]).toEqual([10, false, 11]);
});

test("at any speed, the held values of later clips stay on their frames", () => {
  const layer = film({ dur: 97 / 30 });
  const next = film({ start: 97 / 30, dur: 1 });
  for (let frame = 0; frame < 30; frame++) App.Anim.setKey(next, "opacity", next.start + frame / 30, frame);
  for (let speed = 4; speed >= 0.25; speed -= 0.01) {
    VideoSpeed.setSpeed(layer, speed);
    const first = App.util.frameOf(next.start);
    // Compares exactly, so even a tiny drift of a key away from its frame fails the test.
    expect(next.keys.opacity!.map(({ t }) => t)).toEqual(next.keys.opacity!.map((_, i) => (first + i) / 30));
  }
});

test.each([
  ["as far as the file reaches", { srcOffset: 8, dur: 4 }, 0.5, 4],
  ["whole frames", { dur: 1 }, 0.7, 43 / 30],
  ["within the limits", { dur: 4 }, 9, 1],
])("%s", (_, fields, speed, expected) => {
  const layer = film(fields);
  edits.setSpeed(layer, speed);
  expect(layer.dur).toBeCloseTo(expected, 9);
});

test("a reversed clip shows the same stretch, and back again; sound is not reversed", () => {
  const layer = film({ srcOffset: 2, dur: 4 });
  const sound = clip({ type: "audio", srcOffset: 2 });
  VideoSpeed.apply([layer, sound], null, true);
  // The clip shows seconds 2 to 6 of 10, so 4 seconds lie after it and become the new offset.
  // Turning back gives 10 - (4 + 4) = 2.
  expect([layer.srcOffset, layer.reverse, sound.reverse]).toEqual([4, true, undefined]);
  VideoSpeed.apply([layer], null, false);
  expect([layer.srcOffset, "reverse" in layer]).toEqual([2, false]);
});

test("the sound of a reversed film can be turned round, so that it is heard", () => {
  const sound = clip({ type: "audio", srcOffset: 4, dur: 4, reverse: true });
  VideoSpeed.apply([sound], null, false);
  // The field must be gone, not just false.
  expect("reverse" in sound).toBe(false);
});
