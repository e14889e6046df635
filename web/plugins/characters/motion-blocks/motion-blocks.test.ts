/*
 * Applies motions to a test character and compares the keyframes they produce, then changes
 * strength, speed and position and compares again. Most checks go through `shown`, which turns one
 * property of a layer into a list of times and values. The parts rest at a rotation of 10, so
 * expected angles are 10 plus or minus the swing. Layers are looked up again by id after undo,
 * redo or loading, because the old objects may no longer belong to the project.
 */
import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Keyframe, Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { Project } from "../../../model/project/api";
import { clip } from "../../../model/test-kit";
import { CharRig, type MotionOptions } from "../auto-rig-api";
import { MotionBlocks, MotionStrength } from "../motion-blocks-api";
import { apply, figure, partOf } from "./test-kit";

beforeEach(() => Project.newProject());

/**
 * Times are rounded to hundredths of a second, so that computed times can be compared with short
 * literals. Values are compared exactly.
 */
const shown = (layer: Layer, prop = "rotation") =>
  Anim.sorted(layer, prop).map(({ t, v }) => [Math.round(t * 100) / 100, v]);

test("each cycle of the ready-made motions ends where it began, and every one has a group", () => {
  const { MOTIONS = {}, MOTION_GROUPS = [] } = CharRig;
  const ids = Object.keys(MOTIONS);
  // Comparing the sorted lists fails both for a motion without a group and for one that is listed
  // in two groups.
  expect([ids.length, MOTION_GROUPS.flatMap(({ keys }) => keys).sort()]).toEqual([25, ids.sort()]);
  for (const { tracks } of Object.values(MOTIONS)) {
    for (const [part, kind, keys] of tracks) {
      expect(CharRig.PARTS).toContain(part);
      expect(typeof keys === "number").toBe(kind === "outHold");
      if (typeof keys === "number") continue;
      const [first, last] = [keys[0]!, keys.at(-1)!];
      // A cycle runs from 0 to 1 and returns to its first value, so repeated cycles join without a
      // jump.
      expect([first[0], last[0], last[1]]).toEqual([0, 1, first[1]]);
      expect(keys.every(([u], i) => !i || u > keys[i - 1]![0])).toBe(true);
    }
  }
});

test("a motion begins and ends in the pose of its beginning, and slows down on the way back", () => {
  const who = figure();
  const head = partOf(who, "dau");
  // The keyframe at 2 lies within the motion, which lasts from 0 to 4, and gets replaced. The one
  // at 6 lies behind it.
  Anim.setKey(head, "rotation", 2, 99);
  Anim.setKey(head, "rotation", 6, 5);
  apply(who, { motion: "idle" });
  // The existing keyframes determine the value at the beginning. Keyframes after the motion stay.
  expect(shown(head)).toEqual([
    [0, 99],
    [1.87, 100.5],
    [3.73, 99],
    [4, 99],
    [6, 5],
  ]);
  expect(Anim.interpOf(head.keys["rotation"]![2]!)).toBe("easeOut");
  History.undo();
  expect(shown(App.getLayer(head.id)!)).toEqual([
    [2, 99],
    [6, 5],
  ]);
});

test("a motion that begins in the middle of another raises the arm no higher, and both end at rest", () => {
  const who = figure();
  apply(who, { motion: "wave", loops: 1 });
  // At 0.6 the first wave holds the arm at 160. Adding another lift of 150 to this pose would give
  // 310, and taking it as the pose of rest would leave the arm raised at the end.
  apply(who, { motion: "wave", loops: 1, t0: 0.6 });
  apply(who, { motion: "wave", loops: 1, t0: 1.2 });
  const angles = shown(partOf(who, "tay_tren_R")).map(([, v]) => v);
  expect([Math.max(...(angles as number[])), angles.at(-1)]).toEqual([160, 10]);
});

test("an arm is lifted, held no higher than it is meant to be, and lowered", () => {
  const who = figure();
  // Twice the strength would lift the arm to 10 + 300 = 310, but the hold stays at 160.
  apply(who, { motion: "wave", loops: 1, amp: 200 });
  const arm = partOf(who, "tay_tren_R");
  expect(shown(arm)).toEqual([
    [0, 10],
    [0.37, 160],
    [1.17, 160],
    [1.5, 10],
  ]);
  const other = figure();
  apply(other, { motion: "wave", loops: 1, facing: "left" });
  // When the character looks to the left, the left arm is nearer to the viewer and swings to the left.
  expect(shown(partOf(other, "tay_tren_L"))[1]).toEqual([0.37, -140]);
  expect(partOf(other, "tay_tren_R").keys["rotation"] ?? []).toEqual([]);
  const asked = figure();
  apply(asked, { motion: "wave", loops: 1, arm: "L" });
  expect(shown(partOf(asked, "tay_tren_L"))[1]).toEqual([0.37, -140]);
});

test("seen from the side, a gesture goes where the figure looks; the other arm does not reach across a chest", () => {
  // Only `data` is filled in, hence the cast. `far: "R"` makes the left arm the one that performs
  // the gesture.
  const skel = { data: { view: "side", far: "R" } } as unknown as Layer;
  const aside = figure({ skel });
  apply(aside, { motion: "point", loops: 1 });
  // The track was recorded for the right arm, while `arm` asks for the left one, so the motion has
  // to be carried over to the other side.
  const recorded: MotionOptions = {
    def: { label: "Giơ tay", period: 1, tracks: [["tay_tren_R", "rotation", [[0.5, 90]]]], closed: true },
    duration: 1,
    armAware: true,
    arm: "L",
    savedFacing: "right",
    facing: "right",
  };
  const front = figure();
  apply(front, recorded);
  const sideways = figure({ skel });
  apply(sideways, { ...recorded, facing: "left", savedFacing: "left" });
  const raised = [aside, front, sideways].map((who) => shown(partOf(who, "tay_tren_L"))[1]![1]);
  // From the front, the swing of 90 is mirrored for the left arm: 10 - 90 = -80. From the side, it
  // keeps its sign: 10 + 90 = 100. Pointing also swings in the positive direction there.
  expect(raised).toEqual([125, -80, 100]);
});

test("two tracks on one property keep both directions; tracks that are none are left out", () => {
  const who = figure();
  apply(who, { motion: "runAway", duration: 0.7 });
  const places = shown(partOf(who, "hong"), "pos");
  // `pos` holds both coordinates in one value, so the horizontal and vertical movement must meet
  // in the same keyframe instead of one overwriting the other.
  expect(places[1]).toEqual([0.13, [80, 185]]);
  // Each entry is malformed in another way: no keyframes, no track, a list where `outHold` needs a
  // number, a value that is text, and a part name that every plain object inherits as a property.
  const bad = [
    ["than", "rotation", null],
    null,
    ["dau", "outHold", [[0, 1]]],
    ["than", "posY", [[0, "x"]]],
    ["constructor", "rotation", [[0, 1]]],
  ] as never[];
  const def = { label: "Hỏng", period: 1, tracks: [...bad, ["dau", "rotation", [[0.5, 5]]] as never] };
  // Just the valid head track at the end of the list counts, so a single layer gets keyframes.
  expect(apply(who, { def })).toEqual({ layers: 1, keys: 6 });
});

test("a motion applied at 0 % stands still and comes back; changes by hand grow in proportion", () => {
  const who = figure();
  const arm = partOf(who, "tay_tren_R");
  const owner = partOf(who, "hong");
  // Even at 0 % all four keyframes are created, so that there is something to scale when the
  // strength is raised later.
  apply(who, { motion: "wave", loops: 1, amp: 0 });
  const [still, block] = [shown(arm).map(([, v]) => v), owner.mblk![0]!];
  expect([still, block, History.undoStack.length]).toMatchObject([
    [10, 10, 10, 10],
    { name: "Vẫy tay", k: 0 },
    1,
  ]);
  // Raising the strength afterwards gives the same lift of 160 as applying the wave at 200 % from
  // the start.
  MotionBlocks.setAmp(block.id, 200);
  expect([shown(arm)[1], shown(partOf(who, "tay_duoi_R"))[1]]).toEqual([
    [0.37, 160],
    [0.37, 40],
  ]);
  MotionBlocks.setAmp(block.id, 100);
  MotionStrength.set(owner, 50);
  // At 50 % this keyframe would be 85. Setting it to 60 leaves an offset of 50 from rest, which
  // doubles at 100 %: 10 + 100 = 110. The untouched keyframe returns to 160.
  arm.keys["rotation"]![1]!.v = 60;
  MotionStrength.set(owner, 100);
  expect(shown(arm).map(([, v]) => v)).toEqual([10, 110, 160, 10]);
  History.undo();
  expect([App.getLayer(owner.id)!.mblk, shown(App.getLayer(arm.id)!)]).toEqual([undefined, []]);
  History.redo();
  expect(MotionBlocks.all()).toHaveLength(1);
});

test("the bar moves, stretches and regroups its keyframes, and goes with them", () => {
  const who = figure();
  const head = partOf(who, "dau");
  apply(who, { motion: "idle", t0: 2 });
  const { id } = MotionBlocks.all()[0]!.blk;
  const times = () => shown(head).map(([t]) => t);
  // The motion starts at 2, so it can move back by 2 at most. `shift` returns the distance it
  // really moved.
  expect([MotionBlocks.shift(id, -10), times()]).toEqual([-2, [0, 1.87, 3.73, 4]]);
  MotionBlocks.setSpeed(id, 2);
  expect(times()).toEqual([0, 0.93, 1.87, 2]);
  const last = head.keys["rotation"]!.at(-1)!;
  // Moves the last keyframe by hand from 2 to 3. Closing the bar takes this as the new end, so
  // going from double to normal speed puts it at 3 × 2 = 6.
  last.t = 3;
  MotionBlocks.setOpen(id, false);
  MotionBlocks.setSpeed(id, 1);
  expect(times().at(-1)).toBe(6);
  // The deletion has to be an edit, because motions without keyframes are dropped when an edit is
  // committed.
  App.edit("Xóa keyframe", () => {
    for (const layer of App.project.layers) layer.keys = {};
  });
  expect(MotionBlocks.all()).toEqual([]);
});

test("a character in a composition of its own gets the time it needs, and shows its motions around it", () => {
  const compId = Project.createComp({ duration: 3 });
  const who = Project.withComp(compId, () => figure());
  const host = clip({ type: "comp", start: 8, dur: 2, srcOffset: 1, data: { compId } });
  // Time 9 is 9 - 8 + 1 = 2 inside the character's composition. The walk therefore ends at 6
  // there, the clip must last 6 - 1 = 5, and the film 8 + 5 = 13.
  App.state.time = 9;
  apply({ ...who, cl: host }, { motion: "walk", duration: 4, t0: undefined });
  const { comp, layers } = Project.getCompData(compId)!;
  expect([comp.duration, layers[0]!.start, host.dur, App.project.comp.duration]).toEqual([6, 0, 5, 13]);
  const [item] = MotionBlocks.forRow(host);
  // `off` is the difference between time around the clip and time inside it: 9 - 2 = 7.
  expect([item!.t0, item!.t1, item!.off, MotionBlocks.forRow(layers[1]!)[0]!.t0]).toEqual([9, 13, 7, 2]);
  const two = { ...who, cl: host };
  // `t0` counts in the character's composition. The nod from 3 to 4 overlaps the walk from 2 to 6
  // and needs a second tier.
  apply(two, { motion: "nod", duration: 1, t0: 3 });
  expect(MotionBlocks.forRow(host).map(({ tier }) => tier)).toEqual([0, 1]);
  // No layer stores a motion with this id, so the keyframe alone must not make `find` return one.
  const stray: Keyframe = { id: "k", t: 0, v: 1, mb: "mb-gone" };
  layers[0]!.keys["opacity"] = [stray];
  expect(MotionBlocks.find("mb-gone")).toBeNull();
});

test("a motion goes along with its clips, also into another composition, and stays as strong as one likes", () => {
  const who = figure();
  const head = partOf(who, "dau");
  apply(who, { motion: "idle", t0: 2 });
  const { id } = MotionBlocks.all()[0]!.blk;
  const times = () => shown(head).map(([t]) => t);
  // Shifts the keyframes without telling the motion. The next speed change must start from where
  // they are now, at 5, and not from the 2 at which the motion was applied.
  for (const layer of who.layers) Anim.shiftKeys(layer, 3);
  MotionBlocks.setSpeed(id, 2);
  expect(times()).toEqual([5, 5.93, 6.87, 7]);
  for (const layer of who.layers) Anim.shiftKeys(layer, 1);
  expect([MotionBlocks.shift(id, -5), times()[0]]).toEqual([-5, 1]);
  for (const layer of who.layers) layer.start = 1;
  const host = Project.precompose(who.layers)!;
  expect(MotionBlocks.forRow(host).map(({ t0, t1, off }) => [t0, t1, off])).toEqual([[1, 3, 1]]);
  // All values change by 30, as if the head had got another parent without moving on the screen.
  for (const one of head.keys["rotation"]!) one.v = Number(one.v) + 30;
  // At 0 % the values fall back to the changed pose, 10 + 30 = 40, and not to the 10 from which
  // the motion began.
  MotionBlocks.setAmp(id, 0);
  expect(shown(head).map(([, v]) => v)).toEqual([40, 40, 40, 40]);
});

test("at any speed an even movement stays even, also in the saved project; its own speed gives back what there was", () => {
  const who = figure();
  // One keyframe per frame at 30 frames a second, each 8 further than the last.
  const even = Array.from({ length: 31 }, (_, i) => [i / 30, 8 * i] as const);
  const def = { label: "Quay", period: 1, tracks: [["dau", "rotation", even]], closed: true };
  apply(who, { def: def as unknown as MotionOptions["def"], duration: 1, t0: 1 });
  const { id } = MotionBlocks.all()[0]!.blk;
  const head = () => App.getLayer(partOf(who, "dau").id)!;
  const before = shown(head());
  const steps = (first: number, last: number) => {
    const frames = Array.from({ length: last - first }, (_, i) => first + i);
    const value = (frame: number) => Number(Anim.valueRaw(head(), "rotation", frame / 30));
    // Collects the different changes from one frame to the next. A set with a single number means
    // an even movement.
    return new Set(frames.map((frame) => Math.round(10 * (value(frame + 1) - value(frame))) / 10));
  };
  MotionBlocks.setSpeed(id, 1.5);
  // At 1.5 times the speed each frame covers 8 × 1.5 = 12. The keyframes are then two thirds of a
  // frame apart, so moving them onto whole frames would make the steps uneven. The checked range
  // stays clear of both ends of the motion.
  expect(steps(31, 48)).toEqual(new Set([12]));
  Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())));
  expect(steps(31, 48)).toEqual(new Set([12]));
  Anim.shiftKeys(head(), 1);
  expect(steps(61, 78)).toEqual(new Set([12]));
  Anim.shiftKeys(head(), -1);
  // At speed 4 all 31 keyframes share a quarter of a second. Returning to 1 must still give back
  // each original time and value.
  MotionBlocks.setSpeed(id, 4);
  MotionBlocks.setSpeed(id, 1);
  expect(shown(head())).toEqual(before);
});

test("a motion that is slowed down comes to rest: its clips, its composition and the film last longer", () => {
  const compId = Project.createComp({ duration: 10 });
  const who = Project.withComp(compId, () => figure());
  const cl = clip({ type: "comp", start: 1, dur: 10, data: { compId } });
  apply({ ...who, cl }, { motion: "nod", duration: 2, t0: 7 });
  const { id } = MotionBlocks.all()[0]!.blk;
  // At half speed the nod takes 4 seconds instead of 2 and ends at 7 + 4 = 11. The clip starts at
  // 1, so the film grows to 12.
  MotionBlocks.setSpeed(id, 0.5);
  const { comp, layers } = Project.getCompData(compId)!;
  expect([comp.duration, partOf(who, "dau").dur, layers[0]!.dur]).toEqual([11, 11, 11]);
  expect([cl.dur, App.project.comp.duration]).toEqual([11, 12]);
});

test("a limb that was drawn once and mirrored bends as its twin does, whatever else is mirrored", () => {
  // Returns how far the second keyframe of the upper arm and of the forearm lies from the resting
  // angle of 10.
  const bend = (fields: Partial<Layer>, rootFields: Partial<Layer> = {}) => {
    const who = figure();
    const [root, arm, forearm] = (["hong", "tay_tren_L", "tay_duoi_L"] as const).map((name) =>
      partOf(who, name),
    );
    Object.assign(root!, rootFields);
    // The chain from root to arm to forearm matters, because a part inherits the mirroring of its
    // parents.
    Object.assign(arm!, { parent: root!.id, ...fields });
    Object.assign(forearm!, { parent: arm!.id });
    apply(who, { motion: "run", loops: 1, t0: 0, facing: "right" });
    return [arm!, forearm!].map((one) => Number(one.keys["rotation"]![1]!.v) - 10);
  };
  const [arm, forearm] = bend({});
  // The forearm lies inside the mirrored arm, where the same angle would bend it the other way, so
  // its sign must be reversed. The arm keeps its own swing.
  expect(bend({ flipH: true })).toEqual([arm, -forearm!]);
  expect(bend({ scale: [100, -100] })).toEqual([arm, -forearm!]);
  // If the whole character is mirrored, its movements are mirrored as well.
  expect(bend({ flipH: true }, { flipH: true })).toEqual([-arm!, forearm]);
});
