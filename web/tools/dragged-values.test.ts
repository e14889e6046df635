import { beforeEach, expect, test } from "vitest";
import { App } from "../core/app";
import type { Layer } from "../core/records";
import { Anim } from "../model/anim/api";
import { Project } from "../model/project/api";
import { clip } from "../model/test-kit";
import { DraggedValues } from "./dragged-values";

beforeEach(() => {
  Project.newProject();
  App.state.autoKey = true;
});

const picture = (row: string, start: number, type = "drawing") => clip({ type, row, start, dur: 1 });

/** Drags the layers to this angle at a time. */
function turn(layers: readonly Layer[], t: number, angle: number): void {
  App.state.time = t;
  const values = new DraggedValues(layers, "rotation");
  for (const layer of values.layers) values.set(layer, angle);
}

const keyframes = (layer: Layer) => Anim.sorted(layer, "rotation").map(({ t, v }) => [t, v]);

test.each(["drawing", "image"])(
  "with automatic keyframes, all clips of a frame-by-frame row move together: %s",
  (type) => {
    const steps = [0, 1, 2].map((start) => picture("R1", start, type));
    turn([steps[0]!], 0, 5);
    turn(steps, 0, 10);
    turn(steps, 2.5, 60);
    for (const step of steps)
      expect(keyframes(step)).toEqual([
        [0, 10],
        [2.5, 60],
      ]);
  },
);

test("a clip that isn't shown gets no keyframe: without animation it turns as a whole, otherwise it stays", () => {
  const [shown, later, animated] = [picture("R1", 0), picture("R2", 5), picture("R1", 6)];
  Anim.setKey(animated!, "rotation", 5, 90);
  turn([shown!, later!, animated!], 0, 10);
  expect([shown!, later!, animated!].map(keyframes)).toEqual([[[0, 10]], [], [[5, 90]]]);
  expect([later!.rotation, animated!.rotation]).toEqual([10, 0]);
});
