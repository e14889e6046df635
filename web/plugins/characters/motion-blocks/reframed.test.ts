/*
 * Checks that a motion's strength, timing and removal still work after an animated layer gets a
 * new parent or is detached from one. `move` records keyframes as a motion, and the tests compare
 * the layer's world matrices at five fixed times. They change the strength as well, because this
 * recalculates the keyframes from stored rest values and distances, which a change of parent has
 * to keep correct.
 */
import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import "../../../engine/renderer";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { Project } from "../../../model/project/api";
import { leaveCarriers } from "../../../model/project/leaving";
import { clip } from "../../../model/test-kit";
import { MotionBlocks, MotionStrength } from "../motion-blocks-api";
import ".";

App.Renderer = Renderer;
beforeEach(() => Project.newProject());

const TIMES = [0, 0.5, 1, 1.5, 2];
/**
 * Rounding hides small floating-point errors. Adding 0 turns -0 into 0, because `toEqual` treats
 * the two as different.
 */
const places = (layer: Layer, by = 0) =>
  TIMES.map((t) => Renderer.worldMatrix(layer, t + by).map((value) => Math.round(value * 10) / 10 + 0));

/** Sets keyframes like those of a ready-made motion. */
function move(owner: Layer, prop: string, ...values: [t: number, v: number | number[]][]): string {
  MotionStrength.capture({
    owner,
    run: () =>
      App.edit("Động tác", () => {
        for (const [t, v] of values) MotionStrength.collect(owner, prop, Anim.setKey(owner, prop, t, v));
      }),
  });
  // With two motions, the first in the list need not be the newest, so the second test finds the
  // other one by its id.
  return MotionBlocks.all()[0]!.blk.id;
}

test("a motion keeps its strength when its layer gets a parent that is scaled and mirrored", () => {
  const layer = clip({ dur: 10, pos: [10, 20] });
  const id = move(layer, "pos", [0, [10, 20]], [1, [50, 0]], [2, [10, 20]]);
  // At half strength, the middle keyframe is [10, 20] + 0.5 × [40, -20] = [30, 10].
  MotionBlocks.setAmp(id, 50);
  const half = places(layer);
  Project.setParent(layer, clip({ dur: 10, scale: [-50, 50], rotation: 30 }));
  expect(places(layer)).toEqual(half);
  // Going to 100 and back recalculates the keyframes, so the distances must already fit the
  // mirrored parent's coordinates.
  MotionBlocks.setAmp(id, 100);
  MotionBlocks.setAmp(id, 50);
  expect(places(layer)).toEqual(half);
  MotionBlocks.setAmp(id, 0);
  expect(new Set(places(layer).map(String)).size).toBe(1);
});

test("what a parent's motion did with a layer that is taken off goes on belonging to that motion", () => {
  const arm = clip({ dur: 10, pos: [100, 100] });
  const hand = clip({ dur: 10, pos: [0, 80], parent: arm.id });
  const id = move(arm, "rotation", [0, 0], [1, 60], [2, 0]);
  const before = places(hand);
  // No keyframe may be created between both motions. It would remain after the motions are deleted.
  App.state.time = 3;
  move(arm, "rotation", [5, 0], [6, -30], [7, 0]);
  leaveCarriers([hand]);
  MotionBlocks.remove(MotionBlocks.all().find(({ blk }) => blk.id !== id)!.blk.id);
  expect(places(hand)).toEqual(before);
  MotionBlocks.shift(id, 3);
  expect(places(hand, 3)).toEqual(before);
  MotionBlocks.setAmp(id, 0);
  // The arm isn't rotated at time 0, so `before[0]` is the hand's place without the motion.
  expect(places(hand, 3)).toEqual(TIMES.map(() => before[0]));
  MotionBlocks.setAmp(id, 100);
  expect(places(hand, 3)).toEqual(before);
  MotionBlocks.remove(id);
  expect([places(hand), hand.keys]).toMatchObject([TIMES.map(() => before[0]), { pos: [], rotation: [] }]);
});
