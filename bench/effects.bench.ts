import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/plugins/effects/distort";
import "../web/plugins/effects/grade";
import { App } from "../web/core/app";
import type { Layer } from "../web/core/records";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";
import type { Bench } from "./bench";

const WIDTH = 1920;
const HEIGHT = 1080;

const canvas = document.createElement("canvas");
[canvas.width, canvas.height] = [WIDTH, HEIGHT];
const ctx = canvas.getContext("2d")!;

/** Pictures that fill the frame, each with these fields. */
function open(count: number, fields: Partial<Layer>): void {
  const source = document.createElement("canvas");
  [source.width, source.height] = [WIDTH, HEIGHT];
  const pen = source.getContext("2d")!;
  const fill = pen.createLinearGradient(0, 0, WIDTH, HEIGHT);
  fill.addColorStop(0, "orange");
  fill.addColorStop(1, "rgba(0, 80, 200, 0.7)");
  pen.fillStyle = fill;
  pen.fillRect(0, 0, WIDTH, HEIGHT);
  const layers = Array.from({ length: count }, (_, i) => {
    const layer = newLayer(`L${i}`, "drawing", `Ảnh ${i}`, [WIDTH / 2, HEIGHT / 2]);
    layer.data = { w: WIDTH, h: HEIGHT };
    layer.rt.canvas = source as never;
    layer.rt._ok = true;
    return Object.assign(layer, fields);
  });
  App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers }], "C1");
}

let t = 0;

/** Draws one frame to the end: reading a pixel waits for the drawing, which the browser puts off. */
function next(): void {
  App.Renderer.render(ctx, (t += 1 / 60) % 5);
  ctx.getImageData(0, 0, 1, 1);
}

const warp = Array.from({ length: 18 }, (_, i) => Math.sin(i) / 30);

export default [
  {
    name: "A frame of 3 graded layers",
    goal: 33,
    prepare: () => open(3, { contrast: 20, saturation: -30, hue: 15 }),
    run: next,
  },
  {
    name: "A frame of 5 bent layers",
    goal: 33,
    prepare: () => open(5, { distort: [0.05, 0.02, 0, 0, -0.05, 0, 0, 0], warp }),
    run: next,
  },
] satisfies Bench[];
