import "../../ui";
import "../../model";
import "../../engine";
import "../../shell";
import "../../layers";
import "../../panels";
import "../../plugins/effects/distort";
import "../../plugins/effects/grade";
import "../../plugins/paint/growth";
import "../../plugins/rig/puppet";
import "../../plugins/shapes/masks";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import { cropOf, penOf } from "../../core/bitmap";
import type { ToolEvent } from "../../core/defs";
import type { Layer } from "../../core/records";
import { UI } from "../../ui/api";

const { Brush, Engine, History, Project, Renderer } = App;
const [W, H] = [900, 600];
UI.toast = vi.fn();

/**
 * Adds a drawing with detail everywhere. Parts that are a pixel off or scaled differently become visible this way.
 */
function detailed(name: string, fields: Partial<Layer> = {}): Layer {
  const layer = Project.addLayer("drawing");
  Object.assign(layer, { name }, fields);
  const pen = penOf(layer.rt.canvas!);
  for (let i = 0; i < 900; i++) {
    pen.fillStyle = `hsl(${i * 137} 70% ${20 + (i % 60)}% / 0.6)`;
    pen.fillRect((i * 331) % W, (i * 197) % H, 21, 13);
  }
  return layer;
}

/** Crops the layer's bitmap, so that the stroke leaves it on all sides. */
function cropBitmap(layer: Layer): void {
  layer.rt.canvas = cropOf(layer.rt.canvas!, 300, 200, 300, 200);
  Object.assign(layer.data, { w: 300, h: 200 });
}

const at = (i: number): ToolEvent =>
  ({
    x: W / 2 + 260 * Math.sin(i / 9),
    y: H / 2 + 160 * Math.sin(i / 6),
    sx: 0,
    sy: 0,
    button: 0,
    pressure: 0.5,
    raw: { timeStamp: i * 5 },
  }) as never;

/**
 * Largest difference that rounding causes. Layers that don't change are cached as one picture, which rounds their
 * colours once more.
 */
const MAX_ROUNDING_DIFFERENCE = 3;

const pixels = (ctx: CanvasRenderingContext2D) => ctx.getImageData(0, 0, W, H).data;

/**
 * Returns how many colour values of the displayed picture differ from those of a newly drawn one by more than
 * `tolerance`.
 */
function differingValues(tolerance: number): number {
  const canvas = new OffscreenCanvas(W, H);
  const ctx = canvas.getContext("2d", { alpha: false }) as never as CanvasRenderingContext2D;
  Renderer.within({ purpose: "show" }, () => Renderer.render(ctx, App.state.time));
  const [shown, anew] = [pixels(Engine.ctx), pixels(ctx)];
  return shown.filter((value, i) => Math.abs(value - anew[i]!) > tolerance).length;
}

beforeEach(() => {
  Project.newProject();
  Project.setComp({ width: W, height: H });
  Engine.start();
});

test.each<[string, Partial<Layer>, ((layer: Layer) => void)?]>([
  ["plain", {}],
  ["turned and made smaller", { rotation: 30, scale: [60, 60] }],
  ["turned and made much smaller", { rotation: -20, scale: [30, 22] }],
  [
    "made larger and mirrored, hung on another",
    { scale: [240, 180], flipH: true },
    (layer) => {
      layer.parent = detailed("Cha", { rotation: 15, scale: [80, 80] }).id;
    },
  ],
  ["half see-through", { opacity: 50 } as never],
  ["graded", { saturation: 60, contrast: 30 } as never],
  [
    "with soft masks",
    {},
    (layer) => {
      App.Masks!.addEllipse(layer, 0, 0, 700, 500).feather = 40;
      App.Masks!.addEllipse(layer, 100, 0, 200, 100).mode = "subtract";
    },
  ],
  [
    "a matte for the layer below",
    { visible: false },
    (layer) => {
      App.project.layers.at(-1)!.matte = { src: layer.id, mode: "luma" };
      layer.visible = true;
    },
  ],
  ["cut close around its picture and graded", { rotation: 10, contrast: 30 } as never, cropBitmap],
  [
    "cut close and masked",
    {},
    (layer) => {
      cropBitmap(layer);
      App.Masks!.addEllipse(layer, 0, 0, 700, 500).feather = 40;
    },
  ],
  ["distorted", { distort: [0.1, 0, 0, 0.1, 0, 0, 0, 0] } as never],
])("each frame of a stroke on a layer that is %s shows what a whole one would", async (_, fields, change) => {
  detailed("Dưới", { scale: [40, 40], rotation: 10 });
  const layer = detailed("Vẽ", fields);
  change?.(layer);
  detailed("Trên", { opacity: 40, scale: [50, 50] } as never);
  Project.addLayer("text");
  App.setSelection([layer.id]);
  Engine._dirty = true;
  Engine.render();
  const tool = Brush.makeTool("brush");
  Brush.apply("brush", { size: 24, opacity: 70 });
  App.state.fg = "#ff2200";
  const before = pixels(Engine.ctx);
  tool.onPointerDown!(at(0));
  tool.onPointerMove!(at(9));
  Engine.render();
  tool.onCancel!("cancel");
  Engine.render();
  expect(pixels(Engine.ctx).filter((value, i) => Math.abs(value - before[i]!) > 40).length).toBeLessThan(10);
  tool.onPointerDown!(at(0));
  for (let i = 1; i <= 28; i++) {
    tool.onPointerMove!(at(i));
    if (i % 4 === 0) Engine.render();
  }
  // Parts of a scaled picture are smoothed slightly differently than the whole. A part that is a pixel off would
  // cause ten times as many differences.
  expect(differingValues(4)).toBeLessThan(10_000);
  expect(differingValues(40)).toBeLessThan(10);
  expect(pixels(Engine.ctx).filter((value, i) => Math.abs(value - before[i]!) > 30).length).toBeGreaterThan(
    900,
  );
  tool.onPointerUp!(at(29));
  Engine.render();
  expect(differingValues(40)).toBeLessThan(10);
  await vi.waitFor(() => expect(differingValues(MAX_ROUNDING_DIFFERENCE)).toBe(0));
  const after = pixels(Engine.ctx);
  for (const [move, picture] of [
    ["undo", before],
    ["redo", after],
    ["undo", before],
  ] as const) {
    History[move]();
    Engine.render();
    expect(
      pixels(Engine.ctx).every((value, i) => Math.abs(value - picture[i]!) <= MAX_ROUNDING_DIFFERENCE),
    ).toBe(true);
  }
});

test("so does each frame while a composition is edited inside another one", () => {
  const { Inplace } = App;
  const hostId = App.project.comp.id;
  const childId = Project.createComp();
  detailed("Nền", { scale: [70, 70] });
  const host = Project.addLayer("comp", { compId: childId });
  Object.assign(host, { rotation: 20, scale: [60, 60], pos: [400, 280] });
  expect(Inplace.enter(hostId, [host.id])).toBe(true);
  const layer = detailed("Vẽ", { rotation: 10 });
  App.setSelection([layer.id]);
  Engine._dirty = true;
  Engine.render();
  const before = pixels(Engine.ctx);
  // A nested composition that is cached as one picture has differently smoothed edges. These differences are counted
  // before the stroke begins.
  const edges = differingValues(40);
  Brush.apply("brush", { size: 24 });
  App.state.fg = "#ff2200";
  const tool = Brush.makeTool("brush");
  tool.onPointerDown!(at(0));
  for (let i = 1; i <= 28; i++) {
    tool.onPointerMove!(at(i));
    if (i % 4 === 0) Engine.render();
  }
  expect(differingValues(40)).toBeLessThan(edges + 10);
  expect(pixels(Engine.ctx).filter((value, i) => Math.abs(value - before[i]!) > 30).length).toBeGreaterThan(
    900,
  );
  tool.onPointerUp!(at(29));
  Engine.render();
  expect(differingValues(40)).toBeLessThan(edges + 10);
});
