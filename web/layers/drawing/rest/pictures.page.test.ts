/*
 * Checks on a real canvas when the compressed drawings of layers get unpacked: for the viewer, for
 * other pictures, and ahead of time for a coming scene. The setup gives every test seven resting
 * drawings, which one seek to second 2 makes visible together. The tests then either render and
 * read pixels back, or emit an app event that starts the planning of memory and ask which pictures
 * are unpacked. Worker results arrive asynchronously, so tests that depend on them poll, while the
 * others check without waiting. Engine, project and unpacked pictures are shared by all tests.
 */
import "../../../model";
import "../../../engine";
import "../..";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { newBitmap, penOf } from "../../../core/bitmap";
import { packBitmap } from "../../../core/packed-bitmap";
import type { Layer } from "../../../core/records";
import { bitmapInMemory, layToRest, packedOf } from "../../../core/resting";
import { defaultComp } from "../../../model/comp";
import { isUnpacked, picturesInMemory } from "./pictures";

const { Draw, Engine, History, Project, Renderer } = App;
// Two drawings of this size are unpacked for a frame at once, three by workers, the others later.
const [W, H] = [2000, 1000];
/**
 * Must exceed the five drawings that the first frame and the workers handle, so that some are
 * still missing: 7 − 2 − 3 = 2.
 */
const COUNT = 7;

let layers: Layer[];

/** Adds resting drawings that are all visible from the second 2 on. Drawing `i` is a stripe from x = 100 × i. */
beforeEach(() => {
  Object.assign(App.UI, { toast: vi.fn() });
  // There is only room for the drawings that are needed.
  Object.defineProperty(navigator, "deviceMemory", { value: 0.0001, configurable: true });
  // The white background gives unpainted pixels a red value of 255, which `seen` tells from black
  // paint with 0.
  const comp = { ...defaultComp(), id: "C1", width: W, height: H, fps: 10, duration: 6, bg: "#ffffff" };
  App.project.replace([{ comp, layers: [] }], "C1");
  App.state.time = 0;
  Engine.ctx = Engine.canvas.getContext("2d", { alpha: false })!;
  Engine.syncSize();
  layers = Array.from({ length: COUNT }, (_, i) => {
    const layer = Project.addLayer("drawing", { start: 2, dur: 2, select: false });
    const bitmap = newBitmap(W, H);
    penOf(bitmap).fillRect(100 * i, 0, 50, H);
    // A large painted part, so that the whole drawing must be unpacked.
    penOf(bitmap).clearRect(100 * i, 10, 50, H - 20);
    // This line spans the full width, and the stripe's remaining ends touch the top and bottom
    // edges. The painted box is therefore the full 2000 × 1000 pixels, though little is painted.
    penOf(bitmap).fillRect(0, H - 1, W, 1);
    penOf(bitmap).fillRect(100 * i, 500, 50, 10);
    layToRest(layer.rt, packBitmap(bitmap));
    return layer;
  });
});
// The setup defines `deviceMemory` on the `navigator` object itself, so deleting it uncovers the
// browser's own value again.
afterEach(() => {
  Engine.playing = false;
  Reflect.deleteProperty(navigator, "deviceMemory");
});

const canvas2d = () =>
  Object.assign(document.createElement("canvas"), { width: W, height: H }).getContext("2d")!;

/** Returns which drawings are visible on the canvas. */
function seen(ctx: CanvasRenderingContext2D = Engine.ctx): number[] {
  // Samples the small block of each stripe. For drawing 3 that is the pixel (325, 505), inside x
  // 300 to 350 and y 500 to 510, where no other drawing has paint.
  return layers.flatMap((_, i) => (ctx.getImageData(100 * i + 25, 505, 1, 1).data[0] === 0 ? [i] : []));
}
const ALL = Array.from({ length: COUNT }, (_, i) => i);

test("after a jump, the viewer shows the drawings as they come; other pictures are complete at once", async () => {
  Engine.seek(2);
  Engine.render();
  expect(seen().length).toBeLessThan(COUNT);
  expect(Engine.isWhole).toBe(false);
  const film = canvas2d();
  Renderer.within({ purpose: "film" }, () => Renderer.render(film, 2));
  expect(seen(film)).toEqual(ALL);
});

// The point (1990, 20) lies inside all painted boxes but on no paint, so the hit test can't stop
// early at a drawing that is already unpacked.
test.each([
  ["a click on the picture", () => Renderer.hitTest(1990, 20, 2)],
  ["another picture", () => Renderer.within({ purpose: "film" }, () => Renderer.render(canvas2d(), 2))],
])("the viewer asks for a new frame at once if %s has unpacked the missing drawings", (_, unpack) => {
  // Nothing is awaited in this test, so no worker message can arrive in between and supply the
  // drawings instead.
  Engine.seek(2);
  Engine.render();
  unpack();
  expect(Engine._dirty).toBeTruthy();
  Engine.render();
  expect(seen()).toEqual(ALL);
});

test("the viewer asks for a new frame when the drawings have come", async () => {
  Engine.seek(2);
  Engine.render();
  await vi.waitFor(() => {
    // Renders only on request. If the arriving drawings didn't mark the viewer as dirty, this
    // would time out.
    if (Engine._dirty) Engine.render();
    expect(seen()).toEqual(ALL);
  });
  expect(Engine.isWhole).toBe(true);
});

test("a cut during playback shows all drawings at once", () => {
  Engine.playing = true;
  App.state.time = 2;
  Engine.render();
  expect(seen()).toEqual(ALL);
});

test("a stroke on a drawing that is still coming stays, on the right picture", async () => {
  Engine.seek(2);
  Engine.render();
  const late = layers.findIndex((_, i) => !seen().includes(i));
  const edit = Draw.begin(layers[late]!);
  edit.ctx.fillRect(1500, 505, 50, 10);
  Draw.grow(edit, 1525, 510, 30);
  Draw.end(edit, "Nét cọ");
  await vi.waitFor(() => {
    if (Engine._dirty) Engine.render();
    expect(seen()).toEqual(ALL);
  });
  // The stripes end at x = 650, so black at x = 1525 can only come from the stroke.
  expect(Engine.ctx.getImageData(1525, 508, 1, 1).data[0]).toBe(0);
  expect(bitmapInMemory(layers[late]!.rt)).toBeDefined();
});

test("the next scene is prepared with its mattes, although there is hardly any room", async () => {
  const [matte, matted] = layers;
  matte!.visible = false;
  matted!.matte = { src: matte!.id, mode: "alpha" };
  App.emit("time:changed", { t: 0, playing: false });
  const isReady = ({ rt }: Layer) => isUnpacked({ packed: packedOf(rt)!, isWhole: false });
  // All seven start at the same cut, and `secondsOfScene` checks the memory limit only for
  // drawings that come after it. The count includes the hidden matte.
  await vi.waitFor(() => expect(layers.filter(isReady).length).toBe(COUNT));
});

test("of a cartoon with a new drawing in each frame, only a few are prepared if there is hardly any room", async () => {
  // The starts run from 2 to 2.6. The second drawing is within half a second of the cut, but is
  // left out because of the memory limit.
  for (const [i, layer] of layers.entries()) Object.assign(layer, { start: 2 + i / 10, dur: 0.1 });
  App.emit("time:changed", { t: 0, playing: false });
  const isReady = ({ rt }: Layer) => isUnpacked({ packed: packedOf(rt)!, isWhole: false });
  await vi.waitFor(() => expect(isReady(layers[0]!)).toBe(true));
  // Longer than the pause of 400 ms before `tidy`, so that further drawings would have had time to
  // appear.
  await new Promise((done) => setTimeout(done, 1000));
  expect(layers.filter(isReady)).toEqual([layers[0]]);
});

test("while the last scene is playing, the first one is prepared for the next round", async () => {
  const [first, second, ...last] = layers;
  Object.assign(first!, { start: 0 });
  for (const layer of last) layer.start = 4;
  Engine.playing = true;
  App.state.time = 5;
  App.emit("time:changed", { t: 5, playing: true });
  const isReady = ({ rt }: Layer) => isUnpacked({ packed: packedOf(rt)!, isWhole: false });
  await vi.waitFor(() => expect(isReady(first!)).toBe(true));
  // At second 5 of 6, the first drawing is 1 second away across the loop, and the second one 3
  // seconds.
  expect(isReady(second!)).toBe(false);
});

test("a closed project leaves no pictures in memory, not even those that were drawn last", async () => {
  Renderer.within({ purpose: "film" }, () => Renderer.render(Engine.ctx, 2));
  // Not an exact count, because pictures from an earlier test may still be in memory.
  expect(picturesInMemory().length).toBeGreaterThanOrEqual(COUNT);
  History.clear();
  App.project.replace([{ comp: { ...defaultComp(), id: "C2" }, layers: [] }], "C2");
  App.emit("project:changed", { reset: true, structure: true });
  // Pictures used within the last second are kept for now, so they disappear only in a later call
  // of `tidy`.
  await vi.waitFor(() => {
    Engine.render();
    expect(picturesInMemory().length).toBe(0);
  });
});
