/*
 * Checks how a waving motion behaves when the clip that shows its figure is cut, moved, lengthened
 * or deleted. The tests draw a figure, cut it with `split`, write a motion with `wave` and sample
 * the arm with `seen`. Several play the same steps with and without cuts and compare the samples,
 * so the expected movement comes from the uncut figure. The shared state is the open project,
 * replaced before each test and again within the tests that play several variants.
 */
import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { Project } from "../../../model/project/api";
import { compIn, timeInside } from "../../../model/project/within";
import { clip } from "../../../model/test-kit";
import { CharRig, type PartName } from "../auto-rig-api";
import { MotionBlocks } from "../motion-blocks-api";
import "../auto-rig/refs";
import "../../timeline/layer-clipboard";
import { apply, figure } from "./test-kit";

beforeEach(() => Project.newProject());

/** Creates a character in a composition of its own, shown by a clip of 10 seconds. */
function hosted(): Layer {
  const compId = Project.createComp({ name: "An", duration: 10 });
  Project.withComp(compId, () => figure());
  const host = clip({ type: "comp", name: "An", dur: 10, data: { compId } });
  App.Tracks.normalizeAll();
  return host;
}

/**
 * Reads the project anew at each call and returns a sorted copy. So index 1 is the piece behind
 * the first cut, and `split` can change the layers while it iterates.
 */
const clips = () => App.project.layers.toSorted((a, b) => a.start - b.start);
const split = (t: number) => void App.edit("Cắt", () => clips().map((one) => Project.split(one, t)));

/**
 * Selection and playhead must be set before `findChar`, which gets no arguments. `options` is
 * spread last, so a test can replace the duration of 2 seconds.
 */
function wave(owner: Layer, t: number, options = {}): void {
  App.setSelection([owner.id]);
  App.state.time = t;
  apply(CharRig.findChar()!, { motion: "wave", arm: "R", t0: undefined, duration: 2, ...options });
}

const ARM = "tay_tren_R";
/** Returns the rotation of the arm at each tenth of a second, once for each clip that shows the arm at that time. */
const seen = () =>
  Array.from({ length: 110 }, (_, i) => {
    const t = i / 10;
    // The start counts and the end doesn't. With a cut at 3, the sample at 3.0 belongs to the
    // later piece alone instead of appearing twice.
    const shows = (one: Layer, at: number) => at >= one.start - 1e-6 && at < one.start + one.dur - 1e-6;
    const turned = (layers: readonly Layer[], at: number): number[] =>
      layers
        .filter((one) => shows(one, at))
        .flatMap((one) => {
          const inner = compIn(one);
          if (inner) return turned(inner.layers, timeInside([one], at));
          // Whole degrees hide the tiny differences that rounded keyframe times cause.
          return one.name.startsWith(ARM) ? Math.round(Number(Anim.valueRaw(one, "rotation", at))) : [];
        });
    // An empty list means that no arm is visible at this time, and two values mean that it is seen
    // twice. Comparing samples therefore also finds gaps and duplicates.
    return turned(App.project.layers, t);
  });

const bars = () => MotionBlocks.all().map(({ owner, blk }) => [clips().indexOf(owner), blk.name]);

test.each<[string, () => unknown]>([
  ["in a composition", hosted],
  ["among other layers", figure],
])("cut in front of a motion, a figure %s moves as if it were whole, and is seen once", (_, draw) => {
  const play = (cuts: readonly number[], t: number, cutFirst = true) => {
    Project.newProject();
    draw();
    App.Tracks.normalize();
    if (cutFirst) cuts.forEach(split);
    wave(clips()[0]!, t);
    if (!cutFirst) cuts.forEach(split);
    const rows = new Set(clips().map(({ row }) => row)).size;
    // All changes below use the id of this one record, so they must reach the pieces behind the
    // cuts through it.
    const { id } = MotionBlocks.all()[0]!.blk;
    const states = [seen()];
    // The order matters, because each change builds on the one before. A wave of 2 seconds from
    // 0.5 ends near 2.5, but at half speed near 4.5, so it crosses the cuts at 3 and 4 only after
    // it was slowed down.
    for (const change of [
      () => MotionBlocks.setSpeed(id, 0.5),
      () => MotionBlocks.setAmp(id, 50),
      () => MotionBlocks.shift(id, 1),
      () => MotionBlocks.setSpeed(id, 2),
      () => MotionBlocks.remove(id),
    ]) {
      App.edit("Sửa", change);
      states.push(seen());
    }
    expect([new Set(clips().map(({ row }) => row)).size, MotionBlocks.all()]).toEqual([rows, []]);
    return states;
  };
  for (const t of [2.7, 0.5]) {
    const whole = play([], t);
    expect(play([3], t)).toEqual(whole);
    expect(play([3, 4], t)).toEqual(whole);
    // This motion ended before the cut.
    if (t < 1) expect(play([3], t, false)).toEqual(whole);
  }
});

test.each([
  ["part of an arm", [ARM]],
  ["a whole arm", [ARM, "tay_duoi_R"]],
])(
  "if %s comes back when a cut is moved, its motion is still one, as strong as the user makes it",
  (_, names) => {
    const play = (isCut: boolean) => {
      Project.newProject();
      const { layers } = compIn(hosted())!;
      // These parts appear at 4, so the piece that ends at the cut at 3 has no use for them until
      // it is lengthened.
      for (const layer of layers) if (names.includes(layer.name)) Object.assign(layer, { start: 4, dur: 6 });
      wave(clips()[0]!, 5);
      // A cut never takes body parts of a rigged character.
      for (const { rig } of layers) for (const name of names) delete rig?.parts?.[name as PartName];
      const setStrength = (percent: number) =>
        App.edit("Sửa", () => MotionBlocks.all().map(({ blk }) => MotionBlocks.setAmp(blk.id, percent)));
      setStrength(150);
      if (isCut) {
        split(3);
        App.edit("Dời", () => {
          // Moves the cut from 3 to 8. `start` and `srcOffset` change together, so each moment of
          // the figure stays at its time and the samples remain comparable.
          Object.assign(clips()[1]!, { start: 8, srcOffset: 8, dur: 2 });
          clips()[0]!.dur = 8;
        });
        expect(MotionBlocks.all()).toHaveLength(2);
      }
      const states = [seen()];
      for (const percent of [50, 100]) {
        setStrength(percent);
        states.push(seen());
      }
      return states;
    };
    expect(play(true)).toEqual(play(false));
  },
);

test("behind a gap the movement goes on where it would be by then, and one step takes all of it back", () => {
  hosted();
  wave(clips()[0]!, 2.7, { duration: 4 });
  const whole = seen();
  // Takes back only the wave, so that the same figure can be cut and waved again.
  History.undo();
  split(3);
  const later = clips()[1]!;
  App.edit("Dời", () => Object.assign(later, { start: 5 }));
  const before = seen();
  wave(clips()[0]!, 2.7, { duration: 4 });
  // The last ten samples are left out: the moved clip now ends at 12, while the uncut one ended at
  // 10.
  expect(seen().slice(0, 100)).toEqual(whole.slice(0, 100));
  // The first piece grew from 3 to 5 seconds and fills the gap. The undo below must shorten it
  // again, too.
  expect(clips().map(({ start, dur }) => [start, dur])).toEqual([
    [0, 5],
    [5, 7],
  ]);
  History.undo();
  expect([seen(), MotionBlocks.all()]).toEqual([before, []]);
});

test("with the playhead behind the cut, the piece there moves and has the motion", () => {
  hosted();
  split(3);
  wave(clips()[0]!, 5);
  expect(bars()).toEqual([[1, "Vẫy tay"]]);
  // At 2 seconds the arm hangs at rest with 10 degrees, at 6 seconds it is raised to 160.
  expect([seen()[20], seen()[60]]).toEqual([[10], [160]]);
});

test("what went across a cut when it was made is a motion of each piece, and goes no further than that", () => {
  hosted();
  wave(clips()[0]!, 2, { duration: 3 });
  split(3);
  split(6);
  const before = seen();
  // Three seconds at speed 0.4 would take 7.5, far beyond both cuts, yet nothing from 3 seconds on
  // may change.
  App.edit("Chậm", () => MotionBlocks.setSpeed(clips()[0]!.mblk![0]!.id, 0.4));
  expect(seen().slice(30)).toEqual(before.slice(30));
  App.edit("Chậm", () => MotionBlocks.setSpeed(clips()[1]!.mblk![0]!.id, 0.5));
  expect([seen()[65], seen()[85]]).toEqual([[160], [10]]);
});

test.each<[string, () => unknown, () => void]>([
  ["that began in the middle of another", hosted, () => wave(clips()[0]!, 2.7)],
  [
    "of pasted layers, made stronger",
    figure,
    () => {
      App.state.time = 0;
      App.LayerClip.cut(clips());
      App.edit("Dán", () => App.LayerClip.paste());
      // Looked up after pasting, so that the id belongs to the pasted layers.
      const { id } = MotionBlocks.all()[0]!.blk;
      App.edit("Dời", () => MotionBlocks.shift(id, 2));
      App.edit("Mạnh", () => MotionBlocks.setAmp(id, 200));
    },
  ],
])("a motion %s goes on behind the cuts as it would without them", (_, draw, change) => {
  const play = (...cuts: number[]) => {
    Project.newProject();
    draw();
    App.Tracks.normalize();
    cuts.forEach(split);
    wave(clips()[0]!, 1.8);
    change();
    return seen();
  };
  expect(play(3, 4.5)).toEqual(play());
});

test("the strength of a motion reaches over a cut inside the figure", () => {
  const host = hosted();
  wave(host, 2, { duration: 4 });
  const { comp, layers } = compIn(host)!;
  const arm = layers.find(({ name }) => name.startsWith(ARM))!;
  App.edit("Cắt", () => Project.withComp(comp.id, () => Project.split(arm, 4)));
  const turns = () => seen().map(([turn]) => turn!);
  const before = turns();
  const { id } = MotionBlocks.all()[0]!.blk;
  App.edit("Sửa", () => MotionBlocks.setAmp(id, 50));
  const rest = before[0]!;
  // Looks behind the cut at 4 for a moment when the arm is clearly away from rest, because halving
  // would hardly show near the pose at rest.
  const late = before.findIndex((turn, i) => i > 40 && Math.abs(turn - rest) > 20);
  // A precision of -0.5 allows a difference of about 1.6 degrees, which covers the rounding in
  // `seen`. From a rest of 10, a turn to 160 should become about 85.
  expect(turns()[late]! - rest).toBeCloseTo((before[late]! - rest) / 2, -0.5);
});

test.each([false, true])(
  "a figure that comes back with its clip keeps its motion, if the other part was deleted: %s",
  (isDeleted) => {
    const figureClip = hosted();
    wave(figureClip, 5);
    const whole = seen();
    App.edit("Cảnh", () => {
      Object.assign(figureClip, { start: 4, srcOffset: 4, dur: 6 });
      Project.precompose([figureClip, clip({ name: "nhà", dur: 10 })], "Cảnh");
    });
    split(3);
    const [first, second] = clips() as [Layer, Layer];
    App.edit("Dời", () => {
      if (isDeleted) Project.removeLayers([second.id]);
      else Object.assign(second, { start: 8, srcOffset: 8, dur: 2 });
    });
    // Lengthens the first part over the time from 4 on, where the figure is, so the figure is
    // visible in it again.
    App.edit("Dời", () => void (first.dur = isDeleted ? 10 : 8));
    expect(seen().slice(40, 100)).toEqual(whole.slice(40, 100));
    const returned = compIn(first)!.layers.find(compIn)!;
    // Both parts may know the motion, but the row of the returned figure must show a single bar.
    const [motion, ...others] = MotionBlocks.forRow(returned);
    expect([motion?.blk.name, others]).toEqual(["Vẫy tay", []]);
    App.edit("Sửa", () => MotionBlocks.setAmp(motion!.blk.id, 50));
    expect(seen()[60]).not.toEqual(whole[60]);
  },
);

test("a figure whose hat is seen on both sides of a cut has its motion in both parts", () => {
  const figureClip = hosted();
  wave(figureClip, 5);
  App.edit("Cảnh", () => {
    // The hat lasts from 0 to 10 and has the figure as its parent, so the part before the cut
    // needs the figure although it appears only at 4.
    Object.assign(figureClip, { start: 4, srcOffset: 4, dur: 6 });
    Project.precompose([figureClip, clip({ name: "mũ", dur: 10, parent: figureClip.id })], "Cảnh");
  });
  const whole = seen();
  split(3);
  expect(seen()).toEqual(whole);
  const figures = clips().map((part) => compIn(part)!.layers.find(compIn)!);
  expect(figures.map((one) => MotionBlocks.forRow(one).map(({ blk }) => blk.name))).toEqual([
    ["Vẫy tay"],
    ["Vẫy tay"],
  ]);
});
