/*
 * Checks on rendered frames that pixel selection works for drawings that are bent, turned, masked
 * or animated. Each test puts one filled drawing into a fresh composition, selects a rectangle
 * given in composition coordinates, and compares the frame before and after the pixels are
 * cleared, copied or cut. The imports without names run their modules for the side effects.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../shell/keyboard";
import "../../../panels/viewer";
import "../../animation/expressions";
import "../../effects/distort";
import "../../effects/grade";
import "../../rig/puppet";
import "../../shapes/masks";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { penOf } from "../../../core/bitmap";
import type { Layer } from "../../../core/records";
import { PixelSel } from "../selection-api";
import ".";

const { Project, Renderer } = App;
App.UI.toast = vi.fn();
App.Viewer.drawOverlay = () => {};

const [W, H] = [200, 160];

beforeEach(() => {
  Project.newProject();
  Project.setComp({ width: W, height: H });
  App.state.time = 0;
});

/**
 * Adds an opaque 120 by 90 drawing at the middle of the composition. `fields` is assigned last, so
 * a test can override the position too.
 */
function drawing(fields: Partial<Layer>): Layer {
  const layer = Project.addLayer("drawing");
  const canvas = layer.rt.canvas!;
  [canvas.width, canvas.height] = [120, 90];
  Object.assign(layer.data, { w: 120, h: 90 });
  penOf(canvas).fillRect(0, 0, 120, 90);
  return Object.assign(layer, { pos: [100, 80] }, fields);
}

/**
 * Returns the frame at time `t` as four bytes per pixel: red, green, blue and alpha.
 */
const picture = (t = 0): number[] => {
  const ctx = new OffscreenCanvas(W, H).getContext("2d", { willReadFrequently: true })!;
  Renderer.render(ctx as never, t, { transparent: true });
  return Array.from(ctx.getImageData(0, 0, W, H).data);
};
/**
 * Keeps only the alpha bytes, at the indexes 3, 7, 11 and so on, so that index `i` now stands for
 * one pixel.
 */
const seen = () => picture().filter((_, i) => i % 4 === 3);

/**
 * Each tuple holds a pin's place at rest and then the place it is pulled to. Ids count from `p0`,
 * so `p2` is the third pin.
 */
const pins = (...places: [x: number, y: number, toX: number, toY: number][]) => ({
  pins: places.map(([x, y, ...pos], i) => ({ id: `p${i}`, n: i + 1, rest: [x, y], pos })),
  density: 12,
  expand: 3,
  stiffness: 2,
  nextN: 9,
});

const bent = pins([-50, 0, -50, 0], [0, 0, 0, -8], [50, 0, 40, 35]);

test.each<[string, Record<string, unknown>]>([
  ["by pins", { puppet: bent }],
  ["by its corners", { distort: [0.2, 0.1, 0, 0, 0.1, 0, 0, -0.3] }],
  [
    "by both, turned, mirrored and smaller",
    {
      puppet: bent,
      distort: [0.2, 0.1, 0, 0, 0.1, 0, 0, -0.2],
      rotation: 30,
      flipH: true,
      scale: [70, 60],
    },
  ],
])("what the frame holds of a drawing that is bent %s is selected", (_, fields) => {
  const layer = drawing(fields as never);
  const whole = seen();
  const [x0, y0, x1, y1] = [90, 60, 130, 100];
  // A negative `beside` shrinks the rectangle and a positive one widens it. With -3, x runs from
  // 93 to 126, and with 3 from 87 to 132. The band between the two isn't checked, which leaves
  // room for soft edges.
  const isIn = (i: number, beside: number) => {
    const [x, y] = [i % W, Math.floor(i / W)];
    return x >= x0 - beside && x < x1 + beside && y >= y0 - beside && y < y1 + beside;
  };
  const frame = [
    { x: x0, y: y0 },
    { x: x1, y: y1 },
  ];
  expect(PixelSel.shapeSelect("rect", frame)).toBe(true);
  PixelSel.clearPixels();
  const left = seen();
  // Without this check, an empty frame would pass the next one. The shrunken rectangle has 34 × 34
  // = 1156 pixels, and more than 500 of them must show the drawing.
  expect(whole.filter((alpha, i) => isIn(i, -3) && alpha).length).toBeGreaterThan(500);
  expect(left.filter((alpha, i) => isIn(i, -3) && alpha > 40)).toEqual([]);
  expect(left.filter((alpha, i) => !isIn(i, 3) && Math.abs(alpha - whole[i]!) > 40)).toEqual([]);
  App.History.undo();
  PixelSel.shapeSelect("rect", frame);
  PixelSel.toLayer(false);
  // With the source hidden, the frame shows only the new layer. It must match the drawing inside
  // the rectangle and be nearly empty outside.
  App.getLayer(layer.id)!.visible = false;
  const piece = seen();
  expect(piece.filter((alpha, i) => isIn(i, -3) && Math.abs(alpha - whole[i]!) > 40)).toEqual([]);
  expect(piece.filter((alpha, i) => !isIn(i, 3) && alpha > 40)).toEqual([]);
});

/**
 * Four corners as pairs of x and y. The path below has six numbers per vertex, so the first one
 * becomes -40, -30, 0, 0, 0, 0.
 */
const corners = [-40, -30, 30, -30, 30, 35, -40, 35];
const mask = {
  id: "m1",
  path: [0, 2, 4, 6].flatMap((i) => [corners[i]!, corners[i + 1]!, 0, 0, 0, 0]),
  closed: true,
  mode: "add",
  inverted: false,
  feather: 0,
  opacity: 100,
  expansion: 0,
};
/**
 * The pins rest where those of `bent` do, but none is pulled away, so only the expression on `p2`
 * bends the drawing.
 */
const still = pins([-50, 0, -50, 0], [0, 0, 0, 0], [50, 0, 50, 0]);

test.each<[string, Record<string, unknown>]>([
  ["fades", { expr: { opacity: { on: true, text: "100 - time * 20" } } }],
  ["swings around a moving anchor", { rotation: 20, expr: { anchor: { on: true, text: "[time * 8, 5]" } } }],
  ["bends later", { puppet: still, expr: { "pin:p2": { on: true, text: "[50, time * 12]" } } }],
  ["is squeezed later", { expr: { distort: { on: true, text: "[0, 0, 0, 0, 0, 0, 0, -time / 10]" } } }],
  ["appears behind a mask", { masks: [mask], expr: { "mask:m1:opacity": { on: true, text: "time * 30" } } }],
  ["gets brighter", { exposure: 1, expr: { brightness: { on: true, text: "time * 30" } } }],
  ["fades in slowly", { fadeIn: 9 }],
])("pixels cut out of a drawing that %s look as before", (_, fields) => {
  drawing(structuredClone(fields) as never);
  const before = picture(3);
  // The cut happens at time 0 and is compared at time 3, so the new layer must carry the animation
  // along. That proves something only if the two frames differ: in the first case, opacity falls
  // from 100 to 40.
  expect(before).not.toEqual(picture(0));
  const frame = [
    { x: 50, y: 30 },
    { x: 100, y: 140 },
  ];
  expect(PixelSel.shapeSelect("rect", frame)).toBe(true);
  expect(PixelSel.toLayer(true)).not.toBeNull();
  // Where the two layers touch, their soft edges let some light through.
  expect(picture(3).filter((value, i) => Math.abs(value - before[i]!) > 100)).toEqual([]);
});
