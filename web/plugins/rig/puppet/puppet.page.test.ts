import type { Pair } from "../../../core/geometry";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../panels/viewer";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { ToolEvent } from "../../../core/defs";
import { packBitmap } from "../../../core/packed-bitmap";
import type { Layer } from "../../../core/records";
import { layToRest } from "../../../core/resting";
import { UI } from "../../../ui/api";
import { Puppet } from "../puppet-api";
import { deletePin } from "./edits";

const { Anim, Project, Renderer, History } = App;
UI.toast = vi.fn();

/** Returns a red picture with a mark at its right end. */
async function picture(w: number, h: number): Promise<HTMLImageElement> {
  const canvas = new OffscreenCanvas(w, h);
  const pen = canvas.getContext("2d")!;
  pen.fillStyle = "red";
  pen.fillRect(0, 0, w, h);
  pen.fillStyle = "lime";
  pen.fillRect(w * 0.9, 0, w * 0.1, h);
  const image = new Image();
  image.src = URL.createObjectURL(await canvas.convertToBlob());
  await image.decode();
  return image;
}

async function add(w: number, h: number, fields: Partial<Layer> = {}): Promise<Layer> {
  const layer = Object.assign(Project.makeBase("image"), { pos: [100, 50], ...fields });
  layer.data = { w, h };
  layer.rt.img = await picture(w, h);
  vi.spyOn(App.layerType(layer)!, "getSize").mockImplementation(({ data }) => data as never);
  App.project.layers.push(layer);
  return layer;
}

function pin(layer: Layer, rest: Pair, pos: Pair = rest): void {
  const data = Puppet.ensure(layer);
  data.pins.push({ id: `p${data.nextN}`, n: data.nextN++, rest, pos });
}

function render(): (x: number, y: number) => number[] {
  const canvas = new OffscreenCanvas(200, 100) as unknown as HTMLCanvasElement;
  const ctx = canvas.getContext("2d", { willReadFrequently: true })!;
  Renderer.render(ctx, App.state.time, { transparent: true });
  return (x, y) => [...ctx.getImageData(x, y, 1, 1).data];
}

beforeEach(() => {
  Project.newProject();
  Project.setComp({ width: 200, height: 100 });
});

test.each([true, false])(
  "a moved pin carries the picture along, each pixel painted once; graphics processor: %s",
  async (gl) => {
    Puppet.useGL = gl;
    const layer = await add(100, 40, { opacity: 50 });
    pin(layer, [0, 0]);
    const before = render();
    expect([before(60, 50), before(60, 75)]).toEqual([
      [255, 0, 0, 128],
      [0, 0, 0, 0],
    ]);
    layer.puppet!.pins[0]!.pos = [20, 10];
    const after = render();
    expect(after(60, 50)).toEqual([0, 0, 0, 0]);
    const line = Array.from({ length: 60 }, (_, i) => after(80 + i, 60));
    for (const [r, , , a] of line) expect([r! > 250, Math.abs(a! - 128) < 3]).toEqual([true, true]);
    expect(after(167, 76)[1]).toBeGreaterThan(250);
    Puppet.useGL = true;
  },
);

test("pins of a damaged file go, and the whole ones still bend the picture", async () => {
  const [layer, other] = [await add(60, 20), await add(60, 20)];
  pin(layer, [0, 0], [5, 5]);
  Object.assign(layer.puppet!, { pins: [null, { id: "x" }, ...layer.puppet!.pins], density: "?" });
  other.puppet = "?" as never;
  Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())));
  const [first, second] = App.project.layers;
  expect(first!.puppet).toMatchObject({ pins: [{ id: "p1", pos: [5, 5] }], density: 24 });
  expect(second!.puppet).toBeUndefined();
});

test("a picture larger than the hidden canvas keeps its end", async () => {
  const layer = await add(6000, 40, { scale: [3, 100] });
  pin(layer, [0, 0], [100, 0]);
  expect(render()(190, 50)).toEqual([0, 255, 0, 255]);
});

test("a bent picture in a bent composition: the inner one does not disturb the outer", async () => {
  const inner = Project.createComp({ name: "Trong", width: 100, height: 40 });
  const picture = await add(100, 40, { pos: [50, 20] });
  App.project.layers.length = 0;
  Project.getCompData(inner)!.layers.push(picture);
  pin(picture, [0, 0], [0, 10]);
  pin(picture, [30, 0], [30, 10]);
  const host = Project.addLayer("comp", { compId: inner });
  host.pos = [100, 50];
  pin(host, [0, 0], [20, 0]);
  const at = render();
  expect([at(100, 33), at(100, 60), at(72, 60)].map(([r, , , a]) => [r, a])).toEqual([
    [0, 0],
    [255, 255],
    [255, 255],
  ]);
});

const press = (x: number, y: number, more: object = {}) =>
  ({ button: 0, x, y, sx: x, sy: y, shift: false, alt: false, viewer: App.Viewer, ...more }) as ToolEvent;

test("a pin is set and dragged in one step without a jump, keyed, and goes with all that drives it", async () => {
  Object.assign(App.Viewer, { compToScreen: (x: number, y: number) => ({ x, y }) });
  const layer = await add(100, 40, { rotation: 180, flipH: true });
  pin(layer, [-40, 0], [-40, 10]);
  pin(layer, [40, 0], [40, -10]);
  App.setSelection([layer.id]);
  App.setTool("puppet");
  const tool = App.getTool()!;
  tool.onPointerDown!(press(110, 52));
  const made = layer.puppet!.pins[2]!;
  const [x, y] = Puppet.restFor(layer, 0, ...made.pos);
  expect(Math.hypot(x - made.rest[0], y - made.rest[1])).toBeLessThan(0.01);
  tool.onPointerMove!(press(120, 45));
  tool.onPointerUp!(press(120, 45));
  const placed = Renderer.toComp(layer, 0, ...Puppet.pinNow(layer, made, 0));
  expect([placed.x, placed.y].map(Math.round)).toEqual([120, 45]);
  expect(History.undoStack.map((step) => step.label)).toEqual(["Ghim Puppet"]);

  App.state.time = 1;
  const prop = `pin:${made.id}`;
  expect(Puppet.keyAll()).toBe(3);
  expect(Anim.sorted(layer, prop).map(({ t }) => t)).toEqual([0, 1]);
  deletePin(layer, made);
  expect([prop in layer.keys, Anim.listProps(layer).some((row) => row.prop === prop)]).toEqual([
    false,
    false,
  ]);
  App.state.time = 0;
});

test("a stroke shows under the pen on a bent drawing, also where nothing was drawn yet", () => {
  const layer = Project.addLayer("drawing");
  Object.assign(layer, { pos: [100, 50] });
  const paint = (ctx: CanvasRenderingContext2D, x: number, y: number) => ctx.fillRect(x, y, 10, 10);
  const pen = layer.rt.canvas!.getContext("2d")! as unknown as CanvasRenderingContext2D;
  paint(pen, 150, 80);
  pin(layer, [0, 0], [30, 10]);
  const at = Puppet.toRest(layer, 0, -20, -10)!;
  expect([at.x, at.y].map(Math.round)).toEqual([-50, -20]);
  const stroke = {
    done: false,
    preview: (ctx: CanvasRenderingContext2D, x: number, y: number) => paint(ctx, x + 50, y + 30),
  };
  Object.assign(layer.rt, { stroke });
  expect(render()(85, 45)[3]).toBe(255);
  stroke.done = true;
  expect([render()(85, 45)[3], render()(185, 95)[3]]).toEqual([0, 255]);
});

test("behind a joint the limb keeps its lengths and its side, also out of reach", async () => {
  const layer = await add(100, 40);
  for (const place of [
    [-40, 0],
    [0, 0],
    [40, 0],
  ] as Pair[])
    pin(layer, place);
  const [root, joint, end] = layer.puppet!.pins as [never, never, never];
  Object.assign(joint, { joint: true, pos: [0, 1] });
  expect(Puppet.pinIK(layer, joint, [0, 5], 0)).toBe(false);
  const lengths = () => {
    const [a, b, c] = [root, joint, end].map((one) => Puppet.pinNow(layer, one, 0)) as [Pair, Pair, Pair];
    return [a, Math.hypot(a[0] - b[0], a[1] - b[1]), Math.hypot(b[0] - c[0], b[1] - c[1]), b[1] > 0];
  };
  for (const target of [
    [0, -30],
    [500, 0],
  ] as Pair[]) {
    expect(Puppet.pinIK(layer, end, target, 0)).toBe(true);
    expect(lengths()).toEqual([[-40, 0], expect.closeTo(40, 2), expect.closeTo(40, 2), true]);
  }
});

test("the mesh of a drawing outlives its bitmap, which is freed while the drawing rests", () => {
  const layer = Project.addLayer("drawing");
  const edit = App.Draw.begin(layer);
  edit.ctx.fillRect(50, 20, 100, 60);
  App.Draw.grow(edit, 100, 50, 60);
  App.Draw.end(edit, "Nét cọ");
  pin(layer, [0, 0], [20, 10]);
  const mesh = () => {
    const picture = App.layerType(layer)!.picture!(layer, 0)!;
    return Puppet.computeDeform(layer, 0, picture, Renderer.layerSize(layer, 0))!.mesh;
  };
  const before = mesh();
  layToRest(layer.rt, packBitmap(layer.rt.canvas!));
  expect(mesh()).toBe(before);
  App.Draw.pixelsChanged(layer);
  expect(mesh()).not.toBe(before);
});
