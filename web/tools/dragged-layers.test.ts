import { beforeEach, expect, test } from "vitest";
import { App } from "../core/app";
import type { Layer } from "../core/records";
import "../model/test-kit";
import "../engine/renderer";
import { Renderer } from "../engine/renderer/api";
import { Anim } from "../model/anim/api";
import { Project } from "../model/project/api";
import { clip } from "../model/test-kit";
import { draggedLayers } from "./dragged-layers";

App.Renderer = Renderer;

beforeEach(() => {
  Project.newProject();
  App.state.autoKey = true;
});

/** Drags the layers to this angle at a time. */
function turn(layers: readonly Layer[], t: number, angle: number): void {
  App.state.time = t;
  for (const layer of draggedLayers(layers, "rotation")) Anim.setValue(layer, "rotation", angle, t);
}

const keyframes = (layer: Layer) => Anim.sorted(layer, "rotation").map(({ t, v }) => [t, v]);

test("with automatic keyframes, all selected clips move together, also those that follow each other", () => {
  const steps = [0, 1, 2].map((start) => clip({ start, dur: 1 }));
  turn([steps[0]!], 0, 5);
  turn(steps, 0, 10);
  turn(steps, 2.5, 60);
  for (const step of steps)
    expect(keyframes(step)).toEqual([
      [0, 10],
      [2.5, 60],
    ]);
});

test("a clip that isn't shown keeps an animation of its own", () => {
  const [shown, still, animated] = [0, 5, 7].map((start) => clip({ start, dur: 1 }));
  for (const t of [7, 8]) Anim.setKey(animated!, "rotation", t, t);
  const before = keyframes(animated!);
  turn([shown!, still!, animated!], 0, 10);
  expect([shown!, still!, animated!].map(keyframes)).toEqual([[[0, 10]], [[0, 10]], before]);
});

test("an animated parent that has ended is dragged if a layer on it is shown, and no child is torn off a parent that stays", () => {
  const parent = clip({ dur: 1 });
  for (const t of [0, 1]) Anim.setKey(parent, "rotation", t, t);
  const child = clip({ dur: 5, parent: parent.id });
  const later = clip({ start: 8, dur: 1 });
  App.state.time = 3;
  expect(draggedLayers([parent, child], "rotation")).toEqual([parent]);
  App.state.time = 8;
  expect(draggedLayers([parent, child, later], "rotation")).toEqual([later]);
});
