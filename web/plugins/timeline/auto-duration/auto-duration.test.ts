/*
 * Checks how a composition's duration follows its last clip, and how backgrounds, which are solid
 * clips from the very start, become longer or shorter with it. Edits go through `App.edit` and are
 * checked right after it, while direct changes need the `project:changed` event and the timers.
 * The later tests nest a scene in a clip, cut that clip with `Project.split`, move or delete the
 * parts and then look at the layers in the part's own composition. Every test starts with a new
 * project and fake timers.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { setSpan } from "../../../model/project/test-kit";
import { clip, toast } from "../../../model/test-kit";
import "../../../ui/icons";
import { AutoFit } from "../auto-duration-api";
import ".";

App.Renderer.request = vi.fn();
App.UI.toast = toast;

// The fake clock is installed before the project is created, so that delayed work runs only when a
// test calls `vi.runAllTimers`.
beforeEach(() => {
  vi.useFakeTimers();
  Project.newProject();
});

const duration = () => App.project.comp.duration;
/**
 * `fields` comes last, so a test can override the type, the start and the length of 10 s.
 */
const background = (fields: Partial<Layer> = {}) => clip({ type: "solid", start: 0, dur: 10, ...fields });

// The number is the expected duration. A solid clip counts as content if it starts late, so 1 + 5
// gives 6. A clip of 0.05 s shows the lower limit of 0.1 s.
test.each<[string, () => unknown, number]>([
  ["content that ends later", () => clip({ start: 8, dur: 4 }), 12],
  ["a background alone", () => background(), 10],
  ["a background that starts late is content", () => background({ start: 1, dur: 5 }), 6],
  ["a film from end to end is content", () => clip({ type: "video", start: 0, dur: 10.5 }), 10.5],
  ["nearly nothing", () => clip({ start: 0, dur: 0.05 }), 0.1],
])("%s", (_, add, expected) => {
  App.edit("Thêm", add);
  expect(duration()).toBeCloseTo(expected, 9);
});

test("the duration changes in the step of the edit, and backgrounds with it", () => {
  App.edit("Thêm", () => [background(), clip({ start: 0, dur: 4 }), clip({ start: 5, dur: 5 })]);
  // The duration, the background's length and the number of undo steps. The last value shows that
  // following the content adds no step of its own.
  const state = () => [duration(), App.project.layers[0]!.dur, App.History.undoStack.length];
  // Without the clip from 5 to 10, the content ends at 4, and the background must shrink from 10
  // to 4 in the same step.
  App.edit("Xóa", () => Project.removeLayers([App.project.layers[2]!.id]));
  expect(state()).toEqual([4, 4, 2]);
  App.History.undo();
  // Runs delayed work too, so that a late adjustment which spoils the undone state would be
  // noticed.
  vi.runAllTimers();
  expect(state()).toEqual([10, 10, 1]);
  App.History.redo();
  expect(state()).toEqual([4, 4, 2]);
});

test("a background that held the end alone keeps its length; once content leads, it follows both ways", () => {
  const title = App.edit("Tựa", () => background({ dur: 4 }));
  expect(duration()).toBe(4);
  // The text ends at 2, before the background's end at 4. The background must not be shortened to
  // the text, neither by the edit nor by the delayed adjustment after the event.
  const text = App.edit("Chữ", () => clip({ start: 0, dur: 2 }));
  App.emit("project:changed", {});
  vi.runAllTimers();
  const state = () => [duration(), title.dur];
  expect(state()).toEqual([4, 4]);
  const trim = (dur: number) => App.edit("Cắt", () => void (text.dur = dur));
  // At 6 the text ends after the background and takes the lead. From then on the background
  // follows it, also down to 3, which is less than its first length.
  const after = [6, 3].map((dur) => {
    trim(dur);
    return state();
  });
  expect(after).toEqual([
    [6, 6],
    [3, 3],
  ]);
});

test("changes outside of edits are followed a moment later, without a step; while an edit runs nothing happens", () => {
  const layer = App.edit("Thêm", () => clip({ start: 0, dur: 10 }));
  // While this step is open, the event and the timers must leave the duration at 10, although the
  // layer already lasts 12.
  const drag = App.History.begin("Kéo");
  layer.dur = 12;
  App.emit("project:changed", {});
  vi.runAllTimers();
  expect(duration()).toBe(10);
  drag.cancel();
  App.emit("project:changed", {});
  vi.runAllTimers();
  // The layer has kept its 12 s after `cancel`, and the next event makes the duration follow. The
  // only undo step is the one that added the clip.
  expect([duration(), App.History.undoStack.length]).toEqual([12, 1]);
});

test("a nested composition follows its own content; switched off, a duration stays", () => {
  const id = Project.createComp();
  const inner = Project.getCompData(id)!;
  App.edit("Trong", () => Project.withComp(id, () => clip({ start: 0, dur: 3 })));
  // The open composition is still empty and keeps its 10 s, while the inner one shrinks to its
  // clip.
  expect([duration(), inner.comp.duration]).toEqual([10, 3]);
  AutoFit.set(false);
  App.edit("Thêm", () => clip({ start: 0, dur: 2 }));
  expect(duration()).toBe(10);
  // Switching it on again adjusts the duration at once, without another edit.
  AutoFit.set(true);
  expect(duration()).toBe(2);
});

test("in a part of a cut scene, the background lasts until the cut, also without the clips that ended with it there", () => {
  const id = Project.createComp();
  // Returns the third clip, which lasts from 2 to 7 and therefore crosses the cut at 4.
  const chair = App.edit("Cảnh", () =>
    Project.withComp(id, () => [background(), clip({ start: 1, dur: 2 }), clip({ start: 2, dur: 5 })][2]!),
  );
  const host = App.edit("Thêm", () => clip({ type: "comp", start: 0, dur: 10, data: { compId: id } }));
  App.edit("Cắt", () => Project.split(host, 4));
  App.edit("Xóa", () => Project.withComp(id, () => Project.removeLayers([chair.id])));
  const { comp, layers } = Project.getCompData(id)!;
  // The remaining clip ends at 3, but the scene and its background must still reach the cut at 4.
  expect([comp.duration, layers.map(({ dur }) => dur)]).toEqual([4, [4, 2]]);
});

// The two texts are expected with the cut at 7 and at 9; the scene is first cut at 4. A background
// that starts at 7 is missing while the cut is at 7, and appears when the cut is at 9.
test.each<[string, [name: string, start: number, end: number][], string[]]>([
  [
    "one follows another exactly at the cut",
    [
      ["ngày", 0, 4],
      ["đêm", 4, 10],
    ],
    ["ngày 0-4, đêm 4-10", "ngày 0-4, đêm 4-10"],
  ],
  [
    "one follows another where the cut is moved to",
    [
      ["ngày", 0, 7],
      ["đêm", 7, 10],
    ],
    ["ngày 0-7", "ngày 0-7, đêm 7-10"],
  ],
  ["one lasts from beginning to end", [["ngày", 0, 10]], ["ngày 0-7", "ngày 0-9"]],
])("if a cut is moved, backgrounds end where they did before: %s", (_, backgrounds, expected) => {
  const id = Project.createComp();
  App.edit("Cảnh", () =>
    Project.withComp(id, () => {
      // Two content clips that both end at 10 keep the scene's length independent of the
      // backgrounds. One of them starts only after the first cut.
      for (const start of [0, 5]) clip({ start, dur: 10 - start });
      for (const [name, start, end] of backgrounds) background({ name, start, dur: end - start });
    }),
  );
  const host = App.edit("Thêm", () => clip({ type: "comp", start: 0, dur: 10, data: { compId: id } }));
  const second = App.edit("Cắt", () => Project.split(host, 4))!;
  const films = [7, 9].map((cut) => {
    App.edit("Dời", () => {
      // Start and offset move together, so the second part shows each moment of the scene at the
      // same time as before. The first part gets its new end in the same edit, so no gap is left
      // between them.
      Object.assign(second, { start: cut, srcOffset: cut, dur: 10 - cut });
      host.dur = cut;
    });
    const found = Project.getCompData(id)!.layers.filter(({ type }) => type === "solid");
    return found.map(({ name, start, dur }) => `${name} ${start}-${start + dur}`).join(", ");
  });
  expect(films).toEqual(expected);
});

// The number is the length of the clip added after the cut, where the part lasts 4 s. The flag
// tells whether the background was added before the cut.
test.each([
  ["before the cut", 2, true],
  ["to the part", 2, false],
  ["to the part, which got a clip that lasts longer than it", 4.6, false],
  ["before the cut, and the part got a clip that lasts longer than it", 4.6, true],
])("a background goes on when a part of a cut scene becomes longer: added %s", (_, clipDuration, isOld) => {
  const id = Project.createComp();
  // The background gets the length that the scene has at this moment, so the result depends on
  // whether this runs before or after the cut.
  const addBackground = () =>
    App.edit("Nền", () =>
      Project.withComp(id, () => background({ dur: Project.getCompData(id)!.comp.duration })),
    );
  const inScene = (work: () => unknown) => App.edit("Cảnh", () => Project.withComp(id, work));
  inScene(() => clip({ dur: 10 }));
  let sky = isOld ? addBackground() : undefined;
  const host = App.edit("Thêm", () => clip({ type: "comp", start: 0, dur: 10, data: { compId: id } }));
  const second = App.edit("Cắt", () => Project.split(host, 4))!;
  sky ??= addBackground();
  inScene(() => clip({ dur: clipDuration }));
  // Frees the place behind the first part, which is then extended from 4 to 8.
  App.edit("Xóa", () => Project.removeLayers([second.id]));
  App.edit("Kéo", () => void (host.dur = 8));
  // More than 8 is fine too, because the part shows no more than 8 s of the scene.
  expect(sky.dur).toBeGreaterThanOrEqual(8);
});

test("in each part of a cut scene, the background follows longer clips", () => {
  const id = Project.createComp();
  App.edit("Cảnh", () => Project.withComp(id, () => [clip({ dur: 10 }), background()]));
  const host = App.edit("Thêm", () => clip({ type: "comp", start: 0, dur: 10, data: { compId: id } }));
  const second = App.edit("Cắt", () => Project.split(host, 2))!;
  const backgroundsIn = (part: Layer) => {
    const all = Project.getCompData(part.data.compId as string)!.layers.filter(
      ({ type }) => type === "solid",
    );
    return all.map(({ start, dur }) => `${start}-${start + dur}`);
  };
  for (const [part, dur] of [
    [host, 4],
    [second, 12],
  ] as const)
    App.edit("Lời", () => Project.withComp(part.data.compId as string, () => clip({ dur })));
  // The second part has its own composition, in which times still count from the start of the
  // scene. Its background therefore starts at 2 and follows the new clip to 12.
  expect([backgroundsIn(host), backgroundsIn(second)]).toEqual([["0-4"], ["2-12"]]);
});

test("a background that took the place of the next one, which the user has deleted, goes on when a cut is moved", () => {
  const id = Project.createComp();
  const inScene = (work: () => unknown) => App.edit("Cảnh", () => Project.withComp(id, work));
  inScene(() => [clip({ dur: 10 }), background({ name: "ngày", dur: 5 }), background({ start: 5, dur: 5 })]);
  const host = App.edit("Thêm", () => clip({ type: "comp", start: 0, dur: 10, data: { compId: id } }));
  const second = App.edit("Cắt", () => Project.split(host, 7))!;
  const [, day, night] = Project.getCompData(id)!.layers as [Layer, Layer, Layer];
  // The cut at 7 lies within the second background, from 5 on. Deleting that one and extending the
  // first from 5 to 7 makes the first reach the cut.
  inScene(() => {
    Project.removeLayers([night.id]);
    day.dur = 7;
  });
  App.edit("Xóa", () => Project.removeLayers([second.id]));
  App.edit("Kéo", () => void (host.dur = 9));
  expect(day.dur).toBeGreaterThanOrEqual(9);
});

test("the background of a part of a cut scene goes on until the part's end, also if all other clips end earlier", () => {
  const id = Project.createComp();
  const inScene = <T>(work: () => T): T => App.edit("Cảnh", () => Project.withComp(id, work));
  const [sky, figure] = inScene(() => [background(), clip({ dur: 10 })] as const);
  const host = App.edit("Thêm", () => clip({ type: "comp", start: 0, dur: 10, data: { compId: id } }));
  const second = App.edit("Cắt", () => Project.split(host, 4))!;
  // Now the figure ends at 3, before the cut at 4. The next clip lasts until 4.6 and so goes
  // beyond the cut.
  inScene(() => void (figure.dur = 3));
  inScene(() => clip({ start: 2, dur: 2.6 }));
  App.edit("Xóa", () => Project.removeLayers([second.id]));
  App.edit("Kéo", () => void (host.dur = 6));
  // Exactly the part's new end: neither 4.6, where the last clip ends, nor the 10 s that the
  // background had at first.
  expect(sky.dur).toBe(6);
});

test("backgrounds in the parts of a cut scene are as before after a long clip was added and deleted", () => {
  const id = Project.createComp();
  const inScene = (part: string, work: () => unknown) => App.edit("Cảnh", () => Project.withComp(part, work));
  inScene(id, () => [clip({ dur: 10 }), background({ dur: 5 }), background()]);
  const host = App.edit("Thêm", () => clip({ type: "comp", start: 0, dur: 10, data: { compId: id } }));
  const second = App.edit("Cắt", () => Project.split(host, 4))!;
  for (const part of [host, second].map(({ data }) => data.compId as string)) {
    const { layers } = Project.getCompData(part)!;
    // Stores plain numbers, because the layers themselves may change when the song is added and
    // deleted.
    const before = layers.map(({ start, dur }) => [start, dur]);
    let song: Layer;
    inScene(part, () => void (song = clip({ dur: 14 })));
    inScene(part, () => Project.removeLayers([song.id]));
    expect(Project.getCompData(part)!.layers.map(({ start, dur }) => [start, dur])).toEqual(before);
  }
});

// `from` is the start of the tested part, `change` the end of its first background, and `cutAgain`
// the time of one more cut. The last number is the expected end of that background. The long clip
// lasts from 1 to 5, so a change at 3 gives 5, but a change at 5.5 stays.
test.each([
  ["until the long clip ends, if another one followed it there", { change: 3 }, 5],
  ["until the long clip ends, if another one followed it at the cut", { change: 2 }, 5],
  ["until the long clip ends, also in a middle part", { from: 1, change: 3 }, 5],
  ["until it ended before the cut, if that is later", { change: 5.5 }, 5.5],
  ["until the scene's end, also if the part was cut again", { change: 10, cutAgain: 1.5 }, 6],
])("a background that a long clip has extended lasts, when the cut is moved, %s", (_, cuts, end) => {
  const { from = 0, change, cutAgain } = cuts as { from?: number; change: number; cutAgain?: number };
  const id = Project.createComp();
  App.edit("Cảnh", () =>
    Project.withComp(id, () => {
      clip({ dur: 10 });
      background({ name: "ngày", dur: change });
      if (change < 10) background({ start: change, dur: 10 - change });
    }),
  );
  const scene = App.edit("Thêm", () => clip({ type: "comp", start: 0, dur: 10, data: { compId: id } }));
  const cut = (part: Layer, time: number) => App.edit("Cắt", () => Project.split(part, time))!;
  // With `from` at 1, the scene is cut there first and the test goes on with the second piece,
  // which the cut at 2 turns into a middle part.
  const part = from ? cut(scene, from) : scene;
  const last = cut(part, 2);
  App.edit("Lời", () => Project.withComp(part.data.compId as string, () => clip({ start: 1, dur: 4 })));
  const middle = cutAgain && cut(part, cutAgain);
  App.edit("Dời", () => {
    // The later parts make room before the earlier ones grow, so that no two parts overlap in
    // between.
    setSpan(last, middle ? 8 : 6, 10);
    if (middle) setSpan(middle, 6, 8);
    setSpan(part, from, 6);
  });
  const { layers } = Project.getCompData(part.data.compId as string)!;
  const day = layers.find(({ name }) => name === "ngày")!;
  // The part ends at 6, so a background that goes on beyond it counts as ending there.
  expect(Math.min(Project.layerEnd(day), 6)).toBe(end);
});

test.each([
  ["its last part", 5, 8],
  ["its only part, after the other one was deleted", 0, 6],
])("a scene that a new ending has made longer keeps this length when %s is cut again", (_, from, again) => {
  const id = Project.createComp();
  App.edit("Cảnh", () => Project.withComp(id, () => [clip({ dur: 10 }), background()]));
  const scene = App.edit("Thêm", () => clip({ type: "comp", start: 0, dur: 10, data: { compId: id } }));
  const cut = (part: Layer, time: number) => App.edit("Cắt", () => Project.split(part, time))!;
  const second = cut(scene, 5);
  const part = from ? second : scene;
  if (!from) App.edit("Xóa", () => Project.removeLayers([second.id]));
  const { comp, layers } = Project.getCompData(part.data.compId as string)!;
  // The new ending lasts from 4 to 13, which is 3 s beyond the scene's old end. The part is then
  // extended to 13 as well.
  App.edit("Kết", () => Project.withComp(comp.id, () => clip({ start: 4, dur: 9 })));
  App.edit("Kéo", () => setSpan(part, from, 13));
  const last = cut(part, again);
  App.edit("Dời", () => {
    setSpan(last, 12, 13);
    setSpan(part, from, 12);
  });
  // The scene's stored length must be the new 13, not the first 10, after the part was cut again.
  expect(comp.cut!.duration).toBe(13);
  expect(Project.layerEnd(layers.find(({ type }) => type === "solid")!)).toBeGreaterThanOrEqual(12);
});

test("a background that a longer clip has extended fades out at its old end again", () => {
  const id = Project.createComp();
  const sky = App.edit("Cảnh", () =>
    Project.withComp(id, () => [clip({ dur: 10 }), background({ fadeOut: 2 })][1]!),
  );
  const scene = App.edit("Thêm", () => clip({ type: "comp", start: 0, dur: 10, data: { compId: id } }));
  const second = App.edit("Cắt", () => Project.split(scene, 5))!;
  // This clip ends at 6, one second after the cut, and so extends the background within the part.
  App.edit("Lời", () => Project.withComp(id, () => clip({ start: 4, dur: 2 })));
  App.edit("Xóa", () => Project.removeLayers([second.id]));
  App.edit("Kéo", () => void (scene.dur = 10));
  // With the full 10 s back, the fade must again take the last 2 s, from 8 to 10.
  expect(sky).toMatchObject({ dur: 10, fadeOut: 2 });
});

test("a background that the user has replaced in a part also goes on after this part was cut again", () => {
  const id = Project.createComp();
  const [old] = App.edit("Cảnh", () => Project.withComp(id, () => [background(), clip({ dur: 10 })]));
  const scene = App.edit("Thêm", () => clip({ type: "comp", start: 0, dur: 10, data: { compId: id } }));
  const last = App.edit("Cắt", () => Project.split(scene, 6))!;
  App.edit("Nền", () =>
    Project.withComp(id, () => {
      // The new background ends at the cut at 6 and was never part of the uncut scene, so it has
      // no earlier end after the cut.
      Project.removeLayers([old!.id]);
      background({ name: "mới", dur: 6 });
    }),
  );
  const middle = App.edit("Cắt", () => Project.split(scene, 3))!;
  App.edit("Dời", () => {
    setSpan(last, 6.6, 10);
    setSpan(middle, 3, 6.6);
  });
  const { layers } = Project.getCompData(middle.data.compId as string)!;
  // The second cut has given the middle part its own composition, so the background is looked up
  // there by its name.
  expect(Project.layerEnd(layers.find(({ name }) => name === "mới")!)).toBeGreaterThanOrEqual(6.6);
});

test("a flash at the end of a part and skies that follow each other stay as long as they are when a cut is moved", () => {
  const id = Project.createComp();
  const inScene = (work: () => unknown) => App.edit("Cảnh", () => Project.withComp(id, work));
  inScene(() => {
    let sky: Layer | null = background();
    // `split` returns the later piece, which is cut next. This gives skies from 0 to 3, 3 to 5, 5
    // to 7 and 7 to 10.
    for (const change of [3, 5, 7]) sky = sky && Project.split(sky, change);
  });
  const scene = App.edit("Thêm", () => clip({ type: "comp", start: 0, dur: 10, data: { compId: id } }));
  const second = App.edit("Cắt", () => Project.split(scene, 5))!;
  // The flash ends exactly at the cut, as a background could, but it must not be stretched when
  // the cut moves to 6 and 9.
  inScene(() => background({ start: 4.5, dur: 0.5 }));
  for (const cut of [6, 9])
    App.edit("Dời", () => {
      setSpan(second, cut, 10);
      setSpan(scene, 0, cut);
    });
  const { layers } = Project.getCompData(id)!;
  // Sorted, because the test is about the times of the layers and not about their order.
  const spans = layers.map((layer) => `${layer.start}-${Project.layerEnd(layer)}`).sort();
  expect(spans).toEqual(["0-3", "3-5", "4.5-5", "5-7", "7-10"]);
});
