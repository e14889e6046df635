import { beforeEach, expect, test } from "vitest";
import { App } from "../../core/app";
import { clip } from "../../model/test-kit";
import { keySnapTimes, snapper, snapTargets } from "./snap";

const key = (id: string, t: number) => ({ id, t, v: 0 });

beforeEach(() => {
  App.project.replace([{ comp: { ...App.Project.defaultComp(), id: "C1", duration: 20 }, layers: [] }], "C1");
  App.state.time = 3;
  clip({ id: "a", start: 1, dur: 2, keys: { opacity: [key("k1", 1.5)] } });
  clip({ id: "b", start: 5, dur: 1.01, keys: { opacity: [key("k2", 5.5)] } });
});

test("targets stand on frames, and dragged clips and their keys are none", () => {
  expect(snapTargets(["a"])).toEqual([
    { t: 3, k: "playhead" },
    { t: 0, k: "comp" },
    { t: 20, k: "comp" },
    { t: 5, k: "clip" },
    { t: 6, k: "clip" },
    { t: 5.5, k: "key" },
  ]);
  expect(keySnapTimes(new Set(["k1"]))).toEqual([3, 0, 20, 5.5, 1, 5, 6]);
});

test.each([
  ["the nearer edge wins", [4.9, 5.94], { delta: 0.06, t: 6 }],
  ["equally near: the earlier target", [4.95, 3.05], { delta: -0.05, t: 3 }],
  ["one target between two edges: the earlier edge", [5.55, 5.45], { delta: -0.05, t: 5.5 }],
  ["as far as the reach is too far", [2.875], null],
])("%s", (_, edges, hit) => {
  const found = snapper(["a"])(edges, 64);
  expect(found && { delta: Math.round(found.delta * 1e6) / 1e6, t: found.t }).toEqual(hit);
});
