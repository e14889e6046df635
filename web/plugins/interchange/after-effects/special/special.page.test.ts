/*
 * Checks the After Effects export by what it looks like: a project is built in the editor,
 * exported, opened again with `openPackage` and drawn, and both results are compared pixel by
 * pixel. Most tests add layers with small helpers and then call `expectSame`, which compares 20
 * frames through `worstFrame`. The test with the film reads numbers out of the exported pictures
 * instead. The tests share the global `App`, so a new project is set up before each one.
 */
import "../../../../ui";
import "../../../../model";
import "../../../../engine";
import "../../../../layers";
import "../../../../panels/viewer";
import "../../../../exporters/video";
import "../../../characters/switch-layer";
import "../../../rig/puppet";
import "../../../rig/skeleton";
import "../../../shapes/masks";
import "../../../shapes/shape-layer";
import "../../../sound/amplitude";
import "../../../sound/mouth-swap";
import "..";
import { beforeEach, expect, test, vi } from "vitest";
import { numberIn } from "../../../../../tests/counter";
import counter from "../../../../../tests/media/counter.mp4?url";
import { App } from "../../../../core/app";
import { penOf } from "../../../../core/bitmap";
import type { Layer } from "../../../../core/records";
import { UI } from "../../../../ui/api";
import { openPackage } from "../script/test-film";

UI.toast = vi.fn();
const { FrameStep, Media, Project } = App;
const AEExport = App.AEExport!;
const [W, H, FPS] = [240, 160, 10];

// `worstFrame` finds the composition by the name "Phim" and compares 2 seconds of it, so name and
// duration must match. The black background equals the black that is painted there under the
// exported film.
beforeEach(() => {
  Project.newProject();
  Object.assign(App.project.comp, {
    name: "Phim",
    width: W,
    height: H,
    fps: FPS,
    duration: 2,
    bg: "#000000",
  });
});

function add(type: string, data: object = {}, fields: Partial<Layer> = {}): Layer {
  const layer = Object.assign(Project.makeBase(type), { pos: [120, 80], dur: 2, name: type }, fields);
  Object.assign(layer.data, data);
  Project.ensureRt(layer);
  App.project.layers.unshift(layer);
  return layer;
}

/**
 * The white mark in one corner breaks the symmetry. With a plain rectangle, a wrong flip or a turn
 * by 180 degrees would go unnoticed.
 */
function drawing(color: string, fields: Partial<Layer> = {}): Layer {
  const layer = add("drawing", { w: 80, h: 40 }, fields);
  const pen = penOf(layer.rt.canvas!);
  pen.fillStyle = color;
  pen.fillRect(0, 0, 80, 40);
  pen.fillStyle = "#ffffff";
  pen.fillRect(60, 0, 20, 10);
  return layer;
}

async function picture(color: string): Promise<string> {
  const canvas = new OffscreenCanvas(40, 20);
  const pen = canvas.getContext("2d")!;
  pen.fillStyle = color;
  pen.fillRect(0, 0, 40, 20);
  const file = new File([await canvas.convertToBlob()], `${color}.png`, { type: "image/png" });
  return (await Media.importFiles([file]))[0]!.id;
}

const keys = (...values: [t: number, v: number | number[]][]) =>
  values.map(([t, v]) => ({ id: `k${t}`, t, v, interp: "linear" as const }));

/**
 * Compares every frame of the editor with the exported project. Returns the number of clearly different pixels in the
 * worst frame.
 */
async function worstFrame(): Promise<{ points: number; painted: number; warnings: string[] }> {
  const result = await AEExport.build();
  const { film, drawComp } = await openPackage(result);
  const comp = film.comp("Phim");
  let [points, painted] = [0, 0];
  for (let frame = 0; frame < 2 * FPS; frame++) {
    const here = await FrameStep.frameOf(App.project.openId, frame / FPS);
    const there = new OffscreenCanvas(W, H).getContext("2d") as unknown as CanvasRenderingContext2D;
    there.fillRect(0, 0, W, H);
    drawComp(there, comp, frame / FPS);
    const [a, b] = [here!.getContext("2d")!, there].map((ctx) => ctx.getImageData(0, 0, W, H).data);
    let other = 0;
    for (let i = 0; i < a!.length; i += 4) {
      if (a![i]! + a![i + 1]! + a![i + 2]! > 60) painted++;
      // A pixel counts once if its red, green or blue differs by more than 60 of 255. Alpha is not
      // compared.
      if ([0, 1, 2].some((k) => Math.abs(a![i + k]! - b![i + k]!) > 60)) other++;
    }
    points = Math.max(points, other);
  }
  return { points, painted, warnings: film.warnings };
}

/** Number of pixels that may differ in a frame, because edges of shapes are smoothed in different ways. */
const MAX_EDGE_PIXELS = 80;

async function expectSame(): Promise<string[]> {
  const { points, painted, warnings } = await worstFrame();
  // Two black films would match perfectly, so something must be visible: more than 1000 pixels
  // summed over the 20 frames, or 50 per frame on average.
  expect(painted).toBeGreaterThan(1000);
  expect(points).toBeLessThan(MAX_EDGE_PIXELS);
  return warnings;
}

test("shapes stay shapes, with their groups in their order", async () => {
  const layer = add(
    "shape",
    {},
    { pos: [100, 70], rotation: 20, keys: { scale: keys([0, [100, 100]], [1.5, [60, 150]]) } },
  );
  const { Shape } = App;
  Object.assign(Shape!.ensure(layer), {
    fill: { on: true, color: "#ff0000", opacity: 100 },
    stroke: { on: false },
  });
  const square = (x: number, y: number, side: number) =>
    [
      [x, y],
      [x + side, y],
      [x + side, y + side],
      [x, y + side],
    ].flatMap((at) => [...at, 0, 0, 0, 0]);
  Shape!.addPath(layer, square(-40, -40, 60));
  const group = Shape!.addGroup(layer, { name: "Hình 1" });
  Shape!.addPath(layer, square(0, 0, 40), { group });
  const entry = Shape!.groupList(layer)[1]!;
  Object.assign(entry.fill, { on: true, color: "#0000ff" });
  Object.assign(entry.stroke, { on: true, color: "#00ff00", width: 8, join: "miter" });
  // The two axes have keys at different times, so the export has to merge them into keys at 0,
  // 0.5, 1 and 1.5. At 0.5, x is halfway through its move, at 20.
  layer.keys[entry.prop("posX")] = keys([0, 0], [1, 40]);
  layer.keys[entry.prop("posY")] = keys([0.5, 0], [1.5, -30]);
  Shape!.addPath(layer, [5, 5, 0, 0, 0, 0], { group });
  const warnings = await expectSame();
  expect(warnings).toContain('Lớp hình "shape": đường dẫn 1 đỉnh bị bỏ qua.');
});

test("a drawing that pins bend is the same in every frame; its place can still be edited", async () => {
  const layer = drawing("#ff0000", { rotation: -30, flipH: true, scale: [90, 120], opacity: 80 });
  const pin = (id: string, rest: [number, number]) => ({ id, n: 1, rest, pos: rest });
  const puppet = App.Puppet!.ensure(layer);
  puppet.pins.push(pin("a", [-30, 0]), pin("b", [30, 0]));
  // Pin b travels by 10 and 60 pixels, about 60.8 in a straight line, and so decides the margin in
  // `borderOf`. With an `expand` of 1, 60.8 * 1.15 + 8 + 16 gives 94 after rounding up.
  layer.keys["pin:b"] = keys([0, [30, 0]], [1.5, [40, 60]]);
  const [, warning] = [await expectSame(), (await AEExport.build()).warnings[0]];
  expect(warning).toContain("chuỗi PNG 20 khung");
});

test("masks and mattes cut the same out there, also of layers that are turned, bent or nested", async () => {
  const oval = [-30, 0, 0, -15, 0, 15, 10, 15, -20, 0, 20, 0, 35, -10, 0, 10, 0, -10];
  // Every sixth number is the x of a vertex, so `dx` shifts the vertices sideways and leaves their
  // y and handles as they are. With `dx` 12, the first vertex moves from -30 to -18.
  const mask = (id: string, mode: string, dx: number, inverted = false) => ({
    ...{ id, name: id, mode, inverted, closed: true, feather: 0, opacity: 100, expansion: 0 },
    path: oval.map((v, i) => (i % 6 ? v : v + dx)),
  });
  const masks = [
    mask("a", "add", 0),
    mask("b", "subtract", 12),
    mask("c", "add", -20, true),
  ] as Layer["masks"];
  drawing("#ff0000", { pos: [60, 40], rotation: 25, scale: [130, -90], masks });
  const bent = drawing("#00ff00", { pos: [170, 50], flipH: true, masks: masks!.slice(0, 2) });
  App.Puppet!.ensure(bent).pins.push({ id: "p", n: 1, rest: [0, 0], pos: [4, 2] });
  const inner = Project.createComp({ name: "Trong", width: 80, height: 60, fps: FPS, duration: 2 });
  Project.withComp(inner, () => void drawing("#ffff00", { pos: [40, 30], scale: [100, 150] }));
  // This layer is hidden itself but serves both hosts below as their matte. Its last key is at
  // 1.9, the time of the last compared frame, so the matte keeps moving until then.
  const source = drawing("#ff8800", { visible: false, pos: [60, 110], scale: [60, 90], rotation: 40 });
  source.keys["pos"] = keys([0, [50, 100]], [1.9, [75, 125]]);
  for (const [i, mode] of ["alpha", "lumaInv"].entries()) {
    const host = add(
      "comp",
      { compId: inner },
      { pos: [60 + i * 40, 115], masks: [mask("d", "subtract", 0)] as never },
    );
    host.matte = { src: source.id, mode };
  }
  await expectSame();
});

test("mouths and switched pictures change in the same frames", async () => {
  // One amplitude byte per frame, 20 for 2 seconds. The step of 83 makes them jump (0, 83, 166,
  // 249, 76), so that the mouth changes often.
  const values = btoa(String.fromCharCode(...Array.from({ length: 20 }, (_, i) => (i * 83) % 256)));
  const amp = add("amplitude", { fps: FPS, count: 20, values }).id;
  const [closed, mid, open] = await Promise.all(["red", "lime", "blue"].map(picture));
  const at = (mediaId: string, dx = 0) => ({ mediaId, dx, dy: 0, k: 1 });
  const mouth = { closed: at(closed!), mid: at(mid!, 3), open: at(open!, -3), amp, thr: 0.3, thr2: 0.6 };
  add("mouthswap", mouth, { pos: [60, 40], start: 0.3, dur: 1.2 });

  // The pictures last 1 second but the layers that show them 2, so the export has to extend both
  // the composition and its pictures. One picture has an opacity of 70, which must come back
  // instead of 100 whenever it is shown.
  const inner = Project.createComp({ name: "Hình", width: 80, height: 40, fps: FPS, duration: 1, swOf: "?" });
  Project.withComp(inner, () => {
    drawing("#ff00ff", { name: "dưới", pos: [40, 20], dur: 1 });
    drawing("#00ffff", { name: "trên", pos: [40, 20], dur: 1, opacity: 70 });
  });
  const switched = (pos: [number, number], ...changes: [number, number][]) =>
    add(
      "switch",
      { compId: inner, index: 0, items: [] },
      { pos, keys: { "switch:index": keys(...changes) } },
    );
  // At 0.3 seconds, this layer shows picture 0 and the next one picture 1. One composition can't
  // do both, so the export needs a copy for one of them.
  switched([60, 110], [0, 0], [0.7, 1], [1.3, 0]);
  // A second layer with the same pictures switches at other times.
  switched([180, 110], [0, 1], [1, 0]);
  await expectSame();
});

test("a bent film shows its own frames in any composition, and the viewer stays where it was", async () => {
  const file = new File([await (await fetch(counter)).blob()], "counter.mp4", { type: "video/mp4" });
  const [item] = await Media.importFiles([file]);
  const inner = Project.createComp({ name: "Trong", width: 320, height: 180, fps: FPS, duration: 2 });
  const film = Project.withComp(inner, () =>
    add("video", { mediaId: item!.id }, { srcOffset: 1, start: 0.5, dur: 0.5, speed: 2 }),
  );
  // The pin doesn't move, but a single pin is enough for the layer to be baked into pictures.
  App.Puppet!.ensure(film).pins.push({ id: "a", n: 1, rest: [0, 0], pos: [0, 0] });
  App.Engine.seek(0.3);
  const { files, stats } = await AEExport.build();
  const frames = files.filter(({ path }) => path.startsWith("media/puppet/"));
  const { width, height } = Media.get(item!.id)!;
  const numbers = await Promise.all(
    frames.map(async ({ blob }) => {
      const picture = await createImageBitmap(blob!);
      // The margin is the same on opposite sides, so half of the extra size leads to the film's
      // own picture.
      const [x, y] = [(picture.width - width) / 2, (picture.height - height) / 2];
      return numberIn(await createImageBitmap(picture, x, y, width, height));
    }),
  );
  // The layer lasts 0.5 seconds, which makes 5 frames. It starts 1 second into the film and runs
  // at double speed, so each frame advances the film by 0.2 seconds: the count begins at 30 and
  // grows in steps of 6.
  expect(numbers).toEqual([30, 36, 42, 48, 54]);
  expect([stats.puppetFrames, App.state.time]).toEqual([5, 0.3]);
});

test("what hangs on the bones of a skeleton moves with them, layers and groups of shapes", async () => {
  const s = App.Skeleton!.create();
  Object.assign(s, { pos: [120, 60], scale: [30, 30] });
  const arm = drawing("#ff0000", { pos: [120, 80], name: "tay" });
  const body = add("shape", {}, { pos: [60, 40], name: "thân" });
  const { Shape, Skeleton } = App;
  const square = [0, 0, 0, 0, 0, 0, 40, 0, 0, 0, 0, 0, 40, 40, 0, 0, 0, 0];
  Object.assign(Shape!.ensure(body).stroke, { on: false });
  Shape!.addPath(body, square);
  const group = Shape!.addGroup(body, { name: "tay trái" });
  Shape!.addPath(body, square, { group });
  expect([
    Skeleton!.attachRigid(arm, s, "upperArmL"),
    Skeleton!.attachGroup(body, group, s, "upperArmR"),
  ]).toEqual([true, true]);
  for (const bone of ["upperArmL", "upperArmR"])
    s.keys[`bone:${bone}`] = keys([0, 0], [0.5, 170], [1.5, 200]);
  // Makes sure that the arm really moves between 0 and 1 seconds. If the bones had no effect, both
  // films would stand still alike and the comparison would pass.
  const corners = [0, 1].map((t) => App.Renderer.corners(arm, t)[0]!.y);
  expect(Math.abs(corners[0]! - corners[1]!)).toBeGreaterThan(10);
  await expectSame();
});
