/*
 * Measures how long the renderer takes for solid layers with elliptical masks, once with three
 * feathered masks on one layer and once with a plain mask on each of five layers. The layers are
 * built while the module loads; a preparation just opens them as a new project. Both benchmarks
 * advance one shared clock and draw into one full HD canvas.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/shell";
import "../web/layers";
import "../web/panels";
import "../web/plugins/shapes/masks";
import { App } from "../web/core/app";
import type { Layer } from "../web/core/records";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";
import type { Mask } from "../web/plugins/shapes/masks/api";
import type { Bench } from "./bench";

const WIDTH = 1920;
const HEIGHT = 1080;

const canvas = document.createElement("canvas");
canvas.width = WIDTH;
canvas.height = HEIGHT;
const ctx = canvas.getContext("2d")!;

function layerOf(i: number, masks: number, fields: Partial<Mask>): Layer {
  const layer = newLayer(`L${i}`, "solid", `Nền ${i}`, [WIDTH / 2, HEIGHT / 2]);
  App.layerType(layer)!.create!(layer, {});
  for (let k = 0; k < masks; k++) {
    // The first coordinate is -500, 0 and 500 for k = 0, 1 and 2, so three masks lie side by side.
    const mask = App.Masks!.addEllipse(layer, -500 + 500 * k, 0, 400, 500);
    Object.assign(mask, fields);
  }
  return layer;
}

const open = (layers: Layer[]) =>
  App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers }], "C1");
open([]);

const scene =
  (...layers: Layer[]) =>
  () =>
    open(layers);

let t = 0;
function frame(): void {
  // Goes on by a thirtieth of a second and wraps at 5, so consecutive runs don't ask for the same
  // moment.
  t = (t + 1 / 30) % 5;
  App.Renderer.render(ctx, t);
  // Waits for the drawing, which the browser puts off.
  ctx.getImageData(0, 0, 1, 1);
}

export default [
  {
    name: "A frame of one layer with three soft masks",
    goal: 1000 / 30,
    prepare: scene(layerOf(0, 3, { feather: 40 })),
    run: frame,
  },
  {
    name: "A frame of five layers with a hard mask each",
    goal: 1000 / 30,
    prepare: scene(...[0, 1, 2, 3, 4].map((i) => layerOf(i, 1, {}))),
    run: frame,
  },
] satisfies Bench[];
