import "../../ui";
import "../../model";
import "../../engine";
import "../../shell";
import "../../layers";
import "../../panels";
import "../../plugins/animation/expressions";
import "../../plugins/effects/distort";
import "../../plugins/effects/grade";
import "../../plugins/shapes/masks";
import "..";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import { penOf } from "../../core/bitmap";
import type { ToolEvent } from "../../core/defs";
import type { Layer } from "../../core/records";
import { UI } from "../../ui/api";
import { type Drag, handleDrag, moveDrag } from "./drags";

const { Engine, History, Project, Renderer } = App;
const [W, H] = [900, 600];
UI.toast = vi.fn();

function detailed(name: string, fields: object = {}): Layer {
  const layer = Project.addLayer("drawing");
  Object.assign(layer, { name }, fields);
  const pen = penOf(layer.rt.canvas!);
  for (let i = 0; i < 300; i++) {
    pen.fillStyle = `hsl(${i * 137 + name.length * 40} 70% ${20 + (i % 60)}% / 0.6)`;
    pen.fillRect(100 + ((i * 331) % 500), 80 + ((i * 197) % 400), 21, 13);
  }
  return layer;
}

const at = (x: number, y: number): ToolEvent =>
  ({ x: W / 2 + x, y: H / 2 + y, sx: 0, sy: 0, button: 0 }) as never;

const pixels = (ctx: CanvasRenderingContext2D) =>
  ctx.getImageData(0, 0, ctx.canvas.width, ctx.canvas.height).data;

/** Largest difference that rounding causes. Cached pictures have their colours rounded once more. */
const MAX_ROUNDING_DIFFERENCE = 5;

/**
 * Returns how many colour values of the displayed picture differ from those of a newly drawn one by more than
 * `tolerance`.
 */
function differingValues(tolerance = MAX_ROUNDING_DIFFERENCE): number {
  // A cloned canvas has the same size, but no picture.
  const canvas = Engine.canvas.cloneNode() as HTMLCanvasElement;
  const ctx = canvas.getContext("2d", { alpha: false })!;
  Renderer.within({ purpose: "whole" }, () => Renderer.render(ctx, App.state.time));
  const [shown, anew] = [pixels(Engine.ctx), pixels(ctx)];
  return shown.filter((value, i) => Math.abs(value - anew[i]!) > tolerance).length;
}

/** Drags through these places and draws a frame after each. */
function pull(drag: Drag, ...places: [x: number, y: number][]): void {
  for (const [x, y] of places) {
    drag.move(at(x, y));
    Engine.render();
  }
}

/** Creates a composition with a drawing. Returns a layer of the open composition that shows it. */
function nested(change?: (inner: Layer) => void): Layer {
  const { openId } = App.project;
  const compId = Project.createComp();
  Project.openComp(compId);
  const inner = detailed("Trong");
  change?.(inner);
  Project.openComp(openId);
  return Project.addLayer("comp", { compId });
}

beforeEach(() => {
  Project.newProject();
  Project.setComp({ width: W, height: H, name: "Cảnh" });
  Engine.start();
});

test.each<[string, (moved: Layer) => void]>([
  ["drawings", () => {}],
  ["a layer that hangs on it", (moved) => void (detailed("Con", { scale: [50, 50] }).parent = moved.id)],
  [
    "a layer whose expression reads its place",
    (moved) => {
      detailed("Theo", {
        expr: { pos: { on: true, text: `thisComp.layer("${moved.name}").transform.position` } },
      });
    },
  ],
  [
    "a layer that it cuts out",
    (moved) => {
      detailed("Cắt").matte = { src: moved.id, mode: "luma" };
      moved.visible = true;
    },
  ],
  [
    "one that grades all below",
    () => void Object.assign(Project.addLayer("adjustment"), { saturation: 30, contrast: 20 }),
  ],
  [
    "bent, graded and masked ones",
    () => {
      detailed("Cong", { distort: [0.1, 0, 0, 0.1, 0, 0, 0, 0] });
      detailed("Màu", { saturation: 30 });
      App.Masks!.addEllipse(detailed("Mặt nạ"), 0, 0, 300, 200).feather = 30;
    },
  ],
  [
    "a text and a half transparent solid",
    () => {
      Project.addLayer("text");
      Object.assign(Project.addLayer("solid"), { opacity: 30, scale: [50, 50] });
    },
  ],
  ["a nested composition", () => void nested()],
  [
    "a turned one that cuts its layers at its frame",
    () =>
      void Object.assign(
        nested((inner) => void (inner.pos = [W, 300])),
        { rotation: 20, scale: [80, 80] },
      ),
  ],
  [
    "a nested composition whose expression looks out",
    (moved) => {
      const text = `comp("Cảnh").layer("${moved.name}").transform.position`;
      nested((inner) => void (inner.expr = { pos: { on: true, text } }));
    },
  ],
])("a layer that moves among %s shows what a whole frame would, and so does undo", async (_, surround) => {
  detailed("Dưới", { scale: [90, 90], rotation: 10 });
  detailed("Nền");
  const moved = detailed("Dời");
  surround(moved);
  detailed("Trên");
  detailed("Trên cùng", { opacity: 60 });
  App.setSelection([moved.id]);
  Engine._dirty = true;
  Engine.render();
  const before = pixels(Engine.ctx);
  const drag = moveDrag(at(0, 0), [moved]);
  for (const place of [
    [10, 5],
    [40, -20],
    [44, -22],
    [-100, 60],
  ] as const) {
    pull(drag, [...place]);
    expect(differingValues()).toBe(0);
  }
  drag.end();
  Engine.render();
  expect(differingValues()).toBe(0);
  const after = pixels(Engine.ctx);
  expect(after.filter((value, i) => Math.abs(value - before[i]!) > 30).length).toBeGreaterThan(900);
  History.undo();
  Engine.render();
  expect(
    pixels(Engine.ctx).every((value, i) => Math.abs(value - before[i]!) <= MAX_ROUNDING_DIFFERENCE),
  ).toBe(true);
});

test("turned and scaled layers are drawn more roughly under the hand, and whole when it lets go", () => {
  detailed("Dưới");
  const layers = [detailed("Một"), detailed("Giữa"), detailed("Hai", { pos: [400.4, 280.7] })];
  detailed("Trên");
  App.setSelection([layers[0]!.id, layers[2]!.id]);
  for (const mode of ["rot", "scale"] as const) {
    const drag = handleDrag(at(200, 0), { layer: layers[0]!, mode });
    pull(drag, [200, 10], [190, 60], [150, 120]);
    // During the drag, layers are drawn with less quality. A layer that is a pixel off would cause ten times as many
    // differences.
    expect(differingValues(60)).toBeLessThan(9000);
    drag.end();
    Engine.render();
    expect(differingValues()).toBe(0);
  }
});

test("of large compositions, too, the frames under the hand show all in its place", () => {
  Project.setComp({ width: 2600, height: 1600 });
  detailed("Dưới");
  const moved = detailed("Dời", { saturation: 40 });
  detailed("Trên");
  App.setSelection([moved.id]);
  const drag = handleDrag(at(900, 0), { layer: moved, mode: "rot" });
  pull(drag, [900, 10], [890, 60]);
  expect(differingValues(60)).toBeLessThan(40_000);
  drag.end();
  Engine.render();
  expect(differingValues()).toBe(0);
});

test("what changes beside a moving hand is seen at once", () => {
  const below = detailed("Dưới");
  const text = Project.addLayer("text");
  detailed("Trên", { scale: [50, 50] });
  const moved = detailed("Dời");
  App.setSelection([moved.id]);
  let drag = moveDrag(at(0, 0), [moved]);
  pull(drag, [10, 0], [20, 0], [30, 0]);
  penOf(below.rt.canvas!).fillRect(0, 0, 400, 300);
  App.Draw.pixelsChanged(below);
  pull(drag, [40, 0]);
  expect(differingValues()).toBe(0);
  History.undo();
  Engine.render();
  expect(differingValues()).toBe(0);
  drag.end("interrupt");
  drag = moveDrag(at(0, 0), [App.getLayer(moved.id)!]);
  pull(drag, [10, 0], [20, 0]);
  Object.assign(App.getLayer(text.id)!.data, { color: "#ff0000" });
  History.announce({});
  pull(drag, [30, 0], [40, 0]);
  expect(differingValues()).toBe(0);
  drag.end("cancel");
  Engine.render();
  expect(differingValues()).toBe(0);
});

test("layers move as well in a composition that is edited inside another one", () => {
  const hostId = App.project.comp.id;
  detailed("Nền");
  const host = nested();
  Object.assign(host, { rotation: 20, scale: [60, 60] });
  detailed("Trên");
  expect(App.Inplace.enter(hostId, [host.id])).toBe(true);
  const moved = detailed("Dời");
  Engine.render();
  const drag = moveDrag(at(0, 0), [moved]);
  pull(drag, [10, 5], [40, -20], [-60, 30]);
  expect(differingValues(60)).toBeLessThan(9000);
  drag.end();
  Engine.render();
  expect(differingValues()).toBe(0);
});

test("whoever drags a layer that an expression holds is told why nothing moves, and only then", () => {
  const layer = detailed("Vẽ");
  layer.expr = { rotation: { on: true, text: "30" }, scale: { on: true, text: "value * 2" } };
  App.setSelection([layer.id]);
  const said = (mode: "rot" | "scale") => {
    vi.mocked(UI.toast).mockClear();
    const drag = handleDrag(at(100, 0), { layer, mode });
    pull(drag, [100, 100]);
    drag.end();
    return vi.mocked(UI.toast).mock.calls.map(([text]) => text);
  };
  expect(said("rot")).toEqual(["“Vẽ” không xoay theo tay kéo: góc xoay của lớp do biểu thức quyết định"]);
  expect(said("scale")).toEqual([]);
});
