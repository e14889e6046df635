import { afterEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { Renderer } from "./api";
import { box, type Fields, layerOf, paint, scene } from "./test-kit";

/** Colours of the test picture. Each fills eight columns, and the last eight columns stay empty. */
const SWATCHES = ["#ffffff", "#000000", "#808080", "rgba(255, 255, 255, 0.5)"];

App.registerLayerType({
  id: "swatches",
  getSize: () => ({ w: 40, h: 20 }),
  draw(ctx) {
    SWATCHES.forEach((color, i) => {
      ctx.fillStyle = color;
      ctx.fillRect(-20 + 8 * i, -10, 8, 20);
    });
  },
});

afterEach(() => vi.restoreAllMocks());

function matted(mode: string | undefined, source: Fields = {}): Layer {
  const layer = box("a", {}, { matte: { src: "m", mode: mode! } });
  scene(layerOf("swatches", "m", { visible: false, ...source }), layer);
  return layer;
}

const alphas = (t = 0) => [4, 12, 20, 28, 36].map((x) => paint(t)(x, 10)[3]);

test.each([
  [undefined, [255, 255, 255, 128, 0]],
  ["alpha", [255, 255, 255, 128, 0]],
  ["alphaInv", [0, 0, 0, 127, 255]],
  ["luma", [255, 0, 128, 128, 0]],
  ["lumaInv", [0, 255, 127, 127, 255]],
])("a hidden source cuts by %s", (mode, expected) => {
  matted(mode);
  expect(alphas()).toEqual(expected);
});

test.each([
  ["alpha", 0],
  ["luma", 0],
  ["alphaInv", 255],
  ["lumaInv", 255],
])("while the source is not there, %s leaves alpha %s", (mode, alpha) => {
  matted(mode, { start: 1 });
  expect(alphas()).toEqual(Array(5).fill(alpha));
});

test("the row's matte at the time goes before the clip's own", () => {
  const layer = matted("alpha");
  layer.row = "R1";
  App.project.layers.push(box("r", { w: 4, h: 4 }, { row: "R2", visible: false }));
  App.project.comp.rows = { R1: { matte: { row: "R2", mode: "alpha" } } };
  expect([paint()(20, 10)[3], paint()(4, 10)[3]]).toEqual([255, 0]);
});

test("sources have mattes of their own, and loops end", () => {
  const matte = (src: string) => ({ visible: false, matte: { src, mode: "alpha" } });
  const chain = [box("b", { w: 20 }, matte("c")), box("c", { h: 10 }, { visible: false })];
  scene(box("a", {}, { matte: { src: "b", mode: "alpha" } }), ...chain);
  expect([paint()(20, 10)[3], paint()(20, 2)[3], paint()(2, 10)[3]]).toEqual([255, 0, 0]);
  chain[1]!.matte = { src: "b", mode: "alpha" };
  expect(paint()(20, 10)[3]).toBe(255);
  expect(Renderer._mdepth).toBe(0);
});

test("opacity counts once, and the preview scale holds", () => {
  matted("alpha").opacity = 50;
  const at = paint(0, { transparent: true, scale: 0.5 });
  expect([at(2, 5)[3], at(19, 5)[3], at(22, 5)[3]]).toEqual([128, 0, 0]);
});

test("frames after the first create no canvas, and the pool gives its bytes back", () => {
  matted("luma");
  const target = document.createElement("canvas").getContext("2d")!;
  Renderer.render(target, 0);
  const create = vi.spyOn(document, "createElement");
  for (let frame = 1; frame < 10; frame++) Renderer.render(target, frame / 30);
  expect(create).not.toHaveBeenCalled();
  expect(Renderer.memory()).toBeGreaterThanOrEqual(2 * 4 * target.canvas.width * target.canvas.height);
  Renderer.release();
  expect(Renderer.memory()).toBeLessThan(200);
  expect(alphas()[0]).toBe(255);
});
