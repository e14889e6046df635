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

test("a clip that isn't shown keeps its animation, and turns as a whole if it has none", () => {
  const [shown, later, turned, animated] = [0, 5, 6, 7].map((start, i) => picture(`R${i}`, start));
  Anim.setKey(turned!, "rotation", 6, 90);
  for (const t of [7, 8]) Anim.setKey(animated!, "rotation", t, t);
  const ownKeyframes = keyframes(animated!);
  turn([shown!, later!, turned!, animated!], 0, 10);
  expect([shown!, later!, turned!, animated!].map(keyframes)).toEqual([
    [[0, 10]],
    [[0, 10]],
    [[6, 10]],
    ownKeyframes,
  ]);
});
