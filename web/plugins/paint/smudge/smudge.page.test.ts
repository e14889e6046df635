/*
 * Checks smudging on two levels. The tests of even areas, mixing colours and empty surroundings
 * drive a `SmudgeStroke` directly on a bare bitmap, and its result reaches the bitmap only when
 * `lift` puts the pieces back. The others send pointer events to registered tools on a drawing in
 * a project. They compare the rendered picture and the layer's canvas before, during and after a
 * press, and through undo and redo, or check that a refused press leaves nothing behind.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../shell";
import "../../../layers";
import "../../../panels";
import "../../../tools/brush";
import "../fill";
import "../growth";
import "../raster-shapes";
import ".";
import { expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { type Bitmap, newBitmap, penOf } from "../../../core/bitmap";
import type { ToolEvent } from "../../../core/defs";
import { withBitmaps } from "../../../core/memory-test-kit";
import { packBitmap } from "../../../core/packed-bitmap";
import type { Layer } from "../../../core/records";
import { tools } from "../../../core/registry";
import { layToRest } from "../../../core/resting";
import { UI } from "../../../ui/api";
import { SmudgeStroke } from "./smear";

/**
 * In the tiles of 128 pixels that `WetPaint` uses, this width takes two columns and this height
 * fits into one row, so a stroke across the middle crosses a tile border at x = 128.
 */
const [W, H] = [200, 120];

/**
 * Each field fills the full height from `x` on. Columns that no field covers stay empty, which the
 * test about emptiness relies on.
 */
function painted(...fields: [color: string, x: number, w: number][]): Bitmap {
  const bitmap = newBitmap(W, H);
  const pen = penOf(bitmap);
  for (const [color, x, w] of fields) {
    pen.fillStyle = color;
    pen.fillRect(x, 0, w, H);
  }
  return bitmap;
}

const fingerOn = (bitmap: Bitmap, radius: number) =>
  new SmudgeStroke(bitmap, radius, { x0: 0, y0: 0, x1: W, y1: H });

/**
 * `putImageData` replaces pixels together with their alpha instead of blending them, so the bitmap
 * then holds just what the stroke computed.
 */
function lift(finger: SmudgeStroke): void {
  for (const { x, y, after } of finger.pieces()) penOf(finger.target).putImageData(after, x, y);
}

const pixels = (bitmap: Bitmap) => penOf(bitmap).getImageData(0, 0, W, H).data;
const at = (bitmap: Bitmap, x: number, y = 60) => [...penOf(bitmap).getImageData(x, y, 1, 1).data];

/**
 * The path swings between x = 30 and 170 and y = 30 and 90, so a radius of 25 stays inside the
 * bitmap. Each drag starts where the previous one ended; the first goes from (40.3, 60.7) to about
 * (113.9, 89.7). The positions are mostly fractions, so rounding errors would have many chances to
 * add up.
 */
function rub(bitmap: Bitmap, times: number): void {
  const finger = fingerOn(bitmap, 25);
  let last = { x: 40.3, y: 60.7 };
  finger.touch(last, 0.2);
  for (let i = 1; i <= times; i++) {
    const next = { x: 100 + 70 * Math.sin(i / 5), y: 60 + 30 * Math.cos(i / 7) };
    finger.drag(last, next, 0.55);
    last = next;
  }
  lift(finger);
}

test.each(["rgb(29, 43, 83)", "rgba(200, 120, 40, 0.5)", "rgba(9, 250, 3, 0.1)"])(
  "an even area of %s stays as it is, however often it is smudged",
  (color) => {
    const bitmap = painted([color, 0, W]);
    // The reference is read back from the canvas and not taken from the colour string, because a
    // canvas already rounds the colours of translucent pixels when it stores them.
    const before = pixels(bitmap);
    rub(bitmap, 60);
    expect(pixels(bitmap).every((byte, i) => byte === before[i])).toBe(true);
  },
);

test("colours mix where they meet, and none comes from elsewhere", () => {
  const bitmap = painted(["rgb(200, 40, 40)", 0, 100], ["rgb(40, 40, 200)", 100, 100]);
  rub(bitmap, 40);
  const all = pixels(bitmap);
  // Red and blue add up to 240 in both fields (200 + 40 and 40 + 200), hence in any mix of them,
  // and green is 40 in both. One unit either way is left for rounding. Only indexes of red values
  // are tested, each together with the green and blue after it.
  const isMixed = (_: number, i: number) =>
    i % 4 !== 0 || (all[i]! + all[i + 2]! >= 239 && all[i]! + all[i + 2]! <= 241 && all[i + 1] === 40);
  expect(all.every(isMixed)).toBe(true);
  // Without this count the test would also pass if the stroke did nothing, since untouched pixels
  // satisfy `isMixed` too.
  expect(all.filter((value, i) => i % 4 === 0 && value > 60 && value < 180).length).toBeGreaterThan(500);
});

test("paint is drawn out into what is empty, as its own colour, and emptiness takes none away", () => {
  const bitmap = painted(["rgb(29, 43, 83)", 0, 100]);
  const finger = fingerOn(bitmap, 20);
  // The paint ends at x = 100, so whatever is found at x = 115 afterwards was carried there.
  finger.drag({ x: 80, y: 60 }, { x: 130, y: 60 }, 0.9);
  lift(finger);
  const [r, g, b, alpha] = at(bitmap, 115);
  expect(alpha).toBeGreaterThan(60);
  // A colour with a low alpha is stored coarsely, so it may be off by two. A mix with transparent
  // black would be much darker.
  expect([r! - 29, g! - 43, b! - 83].every((off) => Math.abs(off) <= 2)).toBe(true);
  // Now the finger starts in emptiness and ends on the paint. The pixel at x = 70 must stay fully
  // opaque.
  finger.drag({ x: 180, y: 60 }, { x: 60, y: 60 }, 0.9);
  lift(finger);
  expect(at(bitmap, 70)).toEqual([29, 43, 83, 255]);
});

const { Engine, History, Project } = App;
const now = () => App.project.layers.at(-1)!;
const shown = () => Engine.ctx.getImageData(0, 0, W, H).data;
/**
 * Counts channel values, not pixels: one pixel can add up to four. Differences up to `by` are
 * ignored.
 */
const differing = (a: Uint8ClampedArray, b: Uint8ClampedArray, by = 2) =>
  a.filter((value, i) => Math.abs(value - b[i]!) > by).length;

// The last case centres the drawing at x = 20, so it ends at x = 120 while the finger goes on to
// 130. The bitmap therefore has to grow, which `grows` states.
test.each<[string, Partial<Layer>, grows?: boolean]>([
  ["as large as the picture", {}],
  ["turned", { rotation: 180 }],
  ["with a locked alpha", { alphaLock: true }],
  ["moved aside", { pos: [20, 60] }, true],
])(
  "on a drawing %s, paint under the finger is seen as it stays; undo and redo are exact",
  (_, fields, grows) => {
    Project.newProject();
    Project.setComp({ width: W, height: H });
    Engine.start();
    const layer = Object.assign(Project.addLayer("drawing"), fields);
    const pen = penOf(layer.rt.canvas!);
    // The squares lie in the right half of the bitmap, overlap and are translucent, so the finger
    // meets both paint and empty places. For i = 3 the square starts at x = 100 + 111 % 90 = 121
    // and y = 87.
    for (let i = 0; i < 40; i++) {
      pen.fillStyle = `hsl(${i * 137} 70% 50% / 0.6)`;
      pen.fillRect(100 + ((i * 37) % 90), (i * 29) % H, 20, 20);
    }
    App.Draw.pixelsChanged(layer);
    App.setSelection([layer.id]);
    const draw = () => {
      Engine.render();
      return shown();
    };
    const [before, picture] = [pixels(layer.rt.canvas!), draw()];
    const finger = tools.get("smudge")!;
    const at = (x: number) => ({ button: 0, x, y: 60 + x / 9 }) as ToolEvent;
    // Leaves the press open, so that the caller can either cancel it or finish it. Rendering after
    // each move makes `shown` return the unfinished stroke.
    const smear = () => {
      finger.onPointerDown!(at(40));
      for (let x = 45; x < 130; x += 5) {
        finger.onPointerMove!(at(x));
        Engine.render();
      }
    };
    smear();
    // Until the release, the smear is only displayed; the layer's own pixels are still the old
    // ones.
    expect(pixels(layer.rt.canvas!)).toEqual(before);
    finger.onCancel!("cancel");
    expect(differing(draw(), picture)).toBe(0);
    smear();
    const last = shown();
    // Makes sure that the smear is clearly visible. Otherwise the comparison after the release
    // would prove nothing.
    expect(differing(last, picture, 20)).toBeGreaterThan(200);
    finger.onPointerUp!(at(130));
    Engine._dirty = true;
    expect(differing(draw(), last)).toBe(0);
    expect(now().rt.canvas!.width > W).toBe(Boolean(grows));
    const { canvas } = now().rt;
    // Reads the canvas at its own size, because `pixels` would cut off what has grown beyond W by
    // H.
    const after = penOf(canvas!).getImageData(0, 0, canvas!.width, canvas!.height).data;
    History.undo();
    expect(pixels(now().rt.canvas!)).toEqual(before);
    expect(differing(draw(), picture)).toBe(0);
    History.redo();
    const again = now().rt.canvas!;
    expect(penOf(again).getImageData(0, 0, again.width, again.height).data).toEqual(after);
  },
);

test.each(["brush", "rect", "fill", "smudge"])(
  "a press with the tool %s on a resting drawing is refused if there is no memory for its pixels",
  (id) => {
    Project.newProject();
    const layer = Project.addLayer("drawing");
    layToRest(layer.rt, packBitmap(painted(["red", 0, 50])));
    // Counted after the layer was added, so that only the press can change the numbers.
    const [steps, count] = [History.undoStack.length, App.project.layers.length];
    const event = { x: 20, y: 60, button: 0, raw: new PointerEvent("pointerdown") } as ToolEvent;
    UI.toast = vi.fn();
    // Only the press runs under the limit. The release follows outside it and must not complete a
    // stroke that never began.
    withBitmaps(0, () => tools.get(id)!.onPointerDown!(event));
    tools.get(id)!.onPointerUp?.(event);
    expect(UI.toast).toHaveBeenLastCalledWith(expect.stringContaining("Không đủ bộ nhớ"), "warn");
    expect([History.undoStack.length, App.project.layers.length]).toEqual([steps, count]);
  },
);
