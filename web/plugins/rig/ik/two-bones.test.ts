import { expect, test } from "vitest";
import { solveTwoBones, type TwoBones } from "./two-bones";

const turn = (p: { x: number; y: number }, about: { x: number; y: number }, angle: number) => ({
  x: about.x + (p.x - about.x) * Math.cos(angle) - (p.y - about.y) * Math.sin(angle),
  y: about.y + (p.x - about.x) * Math.sin(angle) + (p.y - about.y) * Math.cos(angle),
});

function pose(bones: TwoBones) {
  const [first, second] = solveTwoBones(bones)!;
  const elbow = turn(bones.elbow, bones.shoulder, first);
  const wrist = turn(turn(bones.wrist, bones.shoulder, first), elbow, second);
  return { elbow, wrist };
}

const arm = { shoulder: { x: 0, y: 0 }, elbow: { x: 100, y: 0 }, wrist: { x: 180, y: 40 } };

test.each([
  ["within reach", { x: 60, y: 120 }, { x: 60, y: 120 }],
  ["too far: stretched towards it", { x: 0, y: 1000 }, { x: 0, y: 100 + Math.hypot(80, 40) }],
  ["too near: folded as far as the lengths allow", { x: 1, y: 0 }, { x: 100 - Math.hypot(80, 40), y: 0 }],
])("the wrist goes to a target %s", (_, target, reached) => {
  const { wrist } = pose({ ...arm, target });
  expect(Math.hypot(wrist.x - reached.x, wrist.y - reached.y)).toBeLessThan(0.2);
});

test("the elbow keeps its side, a straight arm bends the same way, and both can be flipped", () => {
  const target = { x: 120, y: 0 };
  const sideOf = (bones: TwoBones) => Math.sign(pose(bones).elbow.y);
  const bent = { ...arm, target };
  const other = { ...bent, wrist: { x: 180, y: -40 } };
  const straight = { ...bent, wrist: { x: 180, y: 0 } };
  expect([bent, other, straight].map(sideOf)).toEqual([-1, 1, 1]);
  expect([bent, other, straight].map((bones) => sideOf({ ...bones, flip: true }))).toEqual([1, -1, -1]);
});

test("no segment without length; a target on the shoulder still gives numbers", () => {
  expect(solveTwoBones({ ...arm, wrist: arm.elbow, target: { x: 5, y: 5 } })).toBeNull();
  expect(solveTwoBones({ ...arm, target: arm.shoulder })!.every(Number.isFinite)).toBe(true);
});
