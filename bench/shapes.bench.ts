/*
 * Measures frames with vector shapes: masks on solid layers, and a shape layer whose many groups
 * turn at the same time. The layers are built once while the module loads, and the preparations
 * open them as projects. The frame helpers then draw one moment after another, so the turning
 * groups have a new angle in each frame.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/shell";
import "../web/layers";
import "../web/panels";
import "../web/plugins/shapes/masks";
import "../web/plugins/shapes/shape-layer";
import { App } from "../web/core/app";
import type { Layer } from "../web/core/records";
import { newLayer } from "../web/model/layer";
import type { Mask } from "../web/plugins/shapes/masks-api";
import type { Bench } from "./bench";
import { drawNextFrame, HEIGHT, open, WIDTH } from "./frame";

function layerOf(i: number, masks: number, fields: Partial<Mask>): Layer {
  const layer = newLayer(`L${i}`, "solid", `Nền ${i}`, [WIDTH / 2, HEIGHT / 2]);
  App.layerType(layer)!.create!(layer, {});
  for (let k = 0; k < masks; k++) {
    const mask = App.Masks!.addEllipse(layer, -500 + 500 * k, 0, 400, 500);
    // Overrides the values of the new mask, such as a feather of 40; an empty object leaves it as
    // it was created.
    Object.assign(mask, fields);
  }
  return layer;
}

// Opens an empty project before the list below creates its layers.
open([]);

/** Returns one shape layer with 50 rotating groups of two round paths each. */
function groups(): Layer {
  const layer = newLayer("S", "shape", "Lớp hình", [WIDTH / 2, HEIGHT / 2]);
  App.layerType(layer)!.create!(layer, {});
  const { Shape, Masks, Anim } = App;
  for (let i = 0; i < 50; i++) {
    const group = Shape!.addGroup(layer);
    for (const size of [60, 40]) {
      // Ten columns and five rows, 150 apart: group 23 is centred at (-300, 0). Both ellipses of a
      // group share that centre.
      const path = Masks!.G.ellipse(((i % 10) - 5) * 150, (Math.floor(i / 10) - 2) * 150, size, size);
      Shape!.addPath(layer, path, { group });
    }
    Anim.setKey(layer, `shape:g:${group}:rot`, 0, 0);
    // One full turn in five seconds, which is 72 degrees per second.
    Anim.setKey(layer, `shape:g:${group}:rot`, 5, 360);
  }
  return layer;
}

const scene =
  (...layers: Layer[]) =>
  () =>
    open(layers);

export default [
  {
    name: "A frame of one layer with three soft masks",
    goal: 1000 / 30,
    prepare: scene(layerOf(0, 3, { feather: 40 })),
    run: drawNextFrame,
  },
  {
    name: "A frame of five layers with a hard mask each",
    goal: 1000 / 30,
    prepare: scene(...[0, 1, 2, 3, 4].map((i) => layerOf(i, 1, {}))),
    run: drawNextFrame,
  },
  {
    name: "A frame of 50 turning groups of shapes",
    goal: 1000 / 30,
    prepare: scene(groups()),
    run: drawNextFrame,
  },
] satisfies Bench[];
