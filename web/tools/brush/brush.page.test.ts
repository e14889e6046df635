/*
 * Tests the brush engine on real canvases, comparing pixels instead of calls. Most cases paint the
 * same looped path with `begin`, look at the running stroke with `seen`, finish it with `end` and
 * compare the pictures. Strokes use a fixed seed unless a case sets its own, so that two runs can
 * be compared. Further cases cover straight lines, undo and redo through `Draw` and `History`, and
 * the pen's pressure and keys.
 */
import "../../model";
import "../../engine";
import "../../layers";
import ".";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import { type Bitmap, newBitmap, penOf } from "../../core/bitmap";
import type { ToolEvent } from "../../core/defs";
import type { Layer } from "../../core/records";
import { UI } from "../../ui/api";
import type { BrushParams, StrokeMods, StrokeOptions } from "./api";
import { PenReader, type Phase } from "./pen";

/**
 * The imports for side effects above must run first, because they fill the namespaces that are
 * taken from `App` here.
 */
const { Brush, Draw, History, Project } = App;
const [W, H] = [240, 160];
UI.toast = vi.fn();

/** Returns a bitmap whose upper half is painted, in part half-transparent. */
function ground(): Bitmap {
  const bitmap = newBitmap(W, H);
  const pen = penOf(bitmap);
  pen.fillStyle = "#306090";
  pen.fillRect(0, 0, W, H / 2);
  // Clearing first lets the next colour fall on empty pixels. In the upper half, columns 0 to 19
  // are empty, 20 to 59 half-transparent and the rest opaque.
  pen.clearRect(0, 0, 60, H);
  pen.fillStyle = "rgba(200, 60, 20, 0.4)";
  pen.fillRect(20, 0, 40, H / 2);
  return bitmap;
}

/**
 * Reads only the top left 240×160 pixels, also from larger bitmaps. The result is a copy that
 * later painting doesn't change.
 */
const pixels = (bitmap: Bitmap) => penOf(bitmap).getImageData(0, 0, W, H).data;
const alphaAt = (bitmap: Bitmap, x: number, y: number) => penOf(bitmap).getImageData(x, y, 1, 1).data[3]!;

/**
 * Draws the stroke's preview into an empty bitmap. The preview contains the picture below the
 * stroke too, so it can be compared directly with the finished bitmap.
 */
function seen(stroke: { preview(ctx: CanvasRenderingContext2D, x: number, y: number): void }): Bitmap {
  const view = newBitmap(W, H);
  stroke.preview(penOf(view) as never, 0, 0);
  return view;
}

/**
 * Returns the largest visible difference of two pictures. Colours are weighted by alpha, because the colour of an
 * almost transparent pixel is inexact.
 */
function visibleDifference(a: Uint8ClampedArray, b: Uint8ClampedArray): number {
  // `i | 3` is the index of the alpha byte of the same pixel: 7 for index 5. A colour value of 200
  // at alpha 51 counts as 40, while alpha itself counts fully.
  const ink = (all: Uint8ClampedArray, i: number) => (i % 4 === 3 ? all[i]! : (all[i]! * all[i | 3]!) / 255);
  return a.reduce((most, _, i) => Math.max(most, Math.round(Math.abs(ink(a, i) - ink(b, i)))), 0);
}

/** A pen path that crosses itself. */
const loop = Array.from({ length: 40 }, (_, i) => ({
  x: 30 + i * 4.5,
  y: 80 + 50 * Math.sin(i / 4),
}));

/**
 * Leaves the stroke open, so that a test can look at it or continue it. The first point is the
 * press and the others are moves 8 ms apart, the last one at 312 ms. Later samples need greater
 * times.
 */
function begin(bitmap: Bitmap, params: Partial<BrushParams>, options: StrokeOptions = {}, mods?: StrokeMods) {
  const stroke = Brush.stroke(bitmap, params, { color: "#ffcc00", seed: 3, ...options });
  for (const [i, { x, y }] of loop.entries()) stroke[i ? "move" : "down"](x, y, i * 8, mods);
  return stroke;
}

/**
 * Lets go at the last point of the path unless another one is given.
 */
const end = (stroke: ReturnType<typeof begin>, { x, y } = loop.at(-1)!, mods?: StrokeMods) =>
  stroke.up(x, y, 400, mods);

describe("what is seen while the pointer is down is what the bitmap gets", () => {
  test.each<[string, Partial<BrushParams>]>([
    ["half opacity over a crossing", { size: 24, opacity: 50 }],
    ["a rough paper", { size: 24, grain: 80, grainScale: 3, hardness: 30, flow: 40 }],
    ["dabs thrown about", { size: 10, scatter: 120, jitterSize: 60, jitterAngle: 90, roundness: 40 }],
    ["added light", { size: 30, blend: "add", core: 90, hardness: 0 }],
    ["a screen", { size: 30, blend: "screen", opacity: 60, hardness: 20 }],
    ["an eraser at half strength", { size: 30, blend: "erase", opacity: 50 }],
    ["a thin beginning", { size: 20, taperIn: 60 }],
    ["a smoothed hand", { size: 14, smooth: 60 }],
  ])("%s", (_, params) => {
    const bitmap = ground();
    const stroke = begin(bitmap, params);
    // The preview must be read before the stroke ends, as it is the expected picture.
    const before = seen(stroke);
    // Neither the samples nor the preview may have touched the bitmap yet.
    expect(visibleDifference(pixels(bitmap), pixels(ground()))).toBe(0);
    end(stroke);
    expect(visibleDifference(pixels(before), pixels(bitmap))).toBeLessThanOrEqual(1);
    // Without this check, a brush that paints nothing would pass the comparison above.
    expect(visibleDifference(pixels(bitmap), pixels(ground()))).toBeGreaterThan(60);
  });

  test.each<[string, Partial<BrushParams>]>([
    ["half opacity", { opacity: 50, jitterAngle: 90 }],
    ["many faint dabs", { flow: 12, spacing: 5 }],
    ["an eraser", { blend: "erase", opacity: 70 }],
  ])("a picture as its tip: %s", async (_, params) => {
    const picture = document.createElement("canvas");
    const ctx = picture.getContext("2d")!;
    // Scatters 60 squares over the canvas, which is 300×150 by default. The second one, for
    // example, lies at (31, 47).
    for (let i = 0; i < 60; i++) ctx.fillRect((i * 331) % 300, (i * 197) % 150, 20, 20);
    const data = picture.toDataURL();
    // The first call starts loading the picture. Painting has to wait until it is ready.
    Brush.tipImage(data);
    await vi.waitFor(() => expect(Brush.tipReady(data)).toBe(true));
    const bitmap = ground();
    const stroke = begin(bitmap, { size: 50, tip: { type: "image", data }, ...params });
    // Each preview must remove the provisional end of the stroke that the preview before has drawn.
    seen(stroke);
    // Goes back to an earlier point of the path, so the end shown by the first preview is no
    // longer right. The stroke is then released at this same point, which makes the second preview
    // comparable with the result.
    stroke.move(loop[9]!.x, loop[9]!.y, 330);
    const before = seen(stroke);
    end(stroke, loop[9]);
    expect(visibleDifference(pixels(before), pixels(bitmap))).toBeLessThanOrEqual(3);
    expect(visibleDifference(pixels(bitmap), pixels(ground()))).toBeGreaterThan(40);
  });

  test("a locked alpha", () => {
    Project.newProject();
    const layer = Project.addLayer("drawing");
    // The prepared picture has to be in place before `Draw.begin` opens the edit on the layer.
    layer.rt.canvas = ground();
    layer.alphaLock = true;
    const edit = Draw.begin(layer, { late: true });
    // With `paint`, the finished stroke goes through the edit piece by piece instead of directly
    // into the bitmap.
    const stroke = begin(
      edit.canvas,
      { size: 40 },
      { alphaLock: true, paint: (box, pieces) => Draw.paint(edit, box, pieces) },
    );
    const before = pixels(seen(stroke));
    end(stroke);
    Draw.end(edit, "Nét cọ");
    const after = pixels(layer.rt.canvas);
    expect(visibleDifference(before, after)).toBeLessThanOrEqual(1);
    const was = pixels(ground());
    // Every fourth byte is alpha and must equal the ground's. Colours may change.
    expect(after.every((v, i) => i % 4 !== 3 || v === was[i])).toBe(true);
  });
});

test.each<[string, Partial<BrushParams>]>([
  ["soft", { size: 60, hardness: 0, flow: 30 }],
  ["faint", { size: 60, hardness: 20, opacity: 7 }],
  ["rough", { size: 60, hardness: 0, grain: 70 }],
])("%s strokes in the colour that is there change nothing, however often", (_, params) => {
  const bitmap = newBitmap(W, H);
  const pen = penOf(bitmap);
  pen.fillStyle = "#1d2b53";
  pen.fillRect(0, 0, W, H);
  const before = pixels(bitmap);
  // Ten strokes with different seeds would add up even tiny rounding errors of the blending. The
  // tolerance is therefore zero.
  for (let i = 0; i < 10; i++) end(begin(bitmap, params, { color: "#1d2b53", seed: i }));
  expect(visibleDifference(pixels(bitmap), before)).toBe(0);
});

test.each<[string, Partial<BrushParams>]>([
  ["a soft brush", {}],
  ["paper", { grain: 40 }],
  ["a soft eraser", { blend: "erase", opacity: 70 }],
  ["a turned flat tip", { roundness: 60, angle: 30 }],
])(
  "a straight line with %s looks under the hand as it stays, and stays the same however it was shown",
  (_, more) => {
    const params: Partial<BrushParams> = { size: 180, hardness: 0, ...more };
    // Both bitmaps get the same line, but only `shown` gets moves and previews on the way.
    const [shown, quiet] = [ground(), ground()];
    const ends = [
      { x: 60, y: 30 },
      { x: 150, y: 110 },
      { x: 190, y: 60 },
    ];
    const line = (bitmap: Bitmap) => {
      const stroke = Brush.stroke(bitmap, params, { color: "#ffcc00", seed: 3 });
      stroke.down(40, 90, 0, { ctrl: true });
      return stroke;
    };
    const [one, other] = [line(shown), line(quiet)];
    const views = ends.map(({ x, y }, i) => {
      one.move(x, y, 9 * i, { ctrl: true });
      return seen(one);
    });
    for (const stroke of [one, other]) stroke.up(190, 60, 40, { ctrl: true });
    // The last move and the release are both at (190, 60), so the last view must match the result.
    expect(visibleDifference(pixels(views.at(-1)!), pixels(shown))).toBeLessThanOrEqual(3);
    // Exact equality proves that the lines shown in between, with other ends, left no trace.
    expect(pixels(shown)).toEqual(pixels(quiet));
  },
);

test("a stroke gets no darker where it crosses itself, and ends where the pointer was let go", () => {
  const bitmap = newBitmap(W, H);
  const stroke = begin(bitmap, { size: 24, opacity: 50, smooth: 100 });
  const box = end(stroke, { x: 200, y: 20 })!;
  // Half of 255 rounds to 128. If the crossing were painted twice, it would reach about 191.
  expect(Math.max(...pixels(bitmap).filter((_, i) => i % 4 === 3))).toBe(128);
  // Smoothing at 100 makes the tip lag behind the pointer, yet the release must still bring the
  // stroke to the pointer's position.
  expect([alphaAt(bitmap, 199, 20), stroke.endPt]).toEqual([128, { x: 200, y: 20 }]);
  // The changed area may extend past the end by 0.75 of the size and 4 pixels, here up to 222.
  expect(box.x1).toBeLessThanOrEqual(200 + 0.75 * 24 + 4);
});

// Compares a stroke painted alone with the same stroke during which a sample and a complete second
// stroke are painted elsewhere. State shared between strokes would show as a difference.
test("samples of other brushes leave a running stroke alone", () => {
  const alone = ground();
  end(begin(alone, { size: 20, grain: 40 }));
  const bitmap = ground();
  const stroke = begin(bitmap, { size: 20, grain: 40 });
  Brush.previewStroke(newBitmap(W, H), { size: 50, grain: 90 });
  Brush.renderPoints(newBitmap(W, H), loop, { size: 50, smooth: 50 });
  end(stroke);
  expect(visibleDifference(pixels(alone), pixels(bitmap))).toBe(0);
});

describe("Ctrl", () => {
  test("shows a line in the middle of a stroke, and the stroke again when it is let go", () => {
    const plain = ground();
    end(begin(plain, { size: 8, jitterSize: 50 }));
    const bitmap = ground();
    const stroke = begin(bitmap, { size: 8, jitterSize: 50 });
    const { x, y } = loop.at(-1)!;
    // Pressing Ctrl replaces the freehand path by two points: the press and the pointer.
    stroke.move(x, y, 330, { ctrl: true });
    const [from, to] = stroke.pts;
    expect([stroke.mode, stroke.pts.length, from, to]).toMatchObject(["line", 2, loop[0], { x, y }]);
    // The same position without Ctrl brings the freehand path back. Because sizes are random, the
    // result matches the plain stroke only if the detour leaves the random values unchanged.
    stroke.move(x, y, 330, {});
    end(stroke);
    expect(stroke.mode).toBe("free");
    expect(visibleDifference(pixels(plain), pixels(bitmap))).toBeLessThanOrEqual(1);
  });

  // In the first row the pointer moves by 1 pixel, which counts as a click and joins the line to
  // `lineFrom`. In the second it moves by 60, so the line begins at the press although `lineFrom`
  // is given.
  test.each<[string, StrokeOptions, StrokeMods, [number, number], [number, number]]>([
    ["a click joins the stroke before", { lineFrom: { x: 20, y: 20 } }, { ctrl: true }, [101, 100], [20, 20]],
    ["a drag begins at the press", { lineFrom: { x: 20, y: 20 } }, { ctrl: true }, [160, 100], [100, 100]],
    ["with Shift the angle goes by steps", {}, { ctrl: true, shift: true }, [150, 106], [100, 100]],
  ])("%s", (_, options, mods, [x, y], [fromX, fromY]) => {
    const stroke = Brush.stroke(newBitmap(W, H), { size: 6 }, options);
    stroke.down(100, 100, 0, mods);
    stroke.up(x, y, 10, mods);
    // The offset (50, 6) has an angle of about 7 degrees, which snaps to 0. The length is kept, so
    // the line ends at about (150.4, 100).
    const straight = mods.shift ? { x: 100 + Math.hypot(50, 6), y: 100 } : { x, y };
    expect([stroke.pts[0], stroke.endPt]).toMatchObject([{ x: fromX, y: fromY }, straight]);
  });
});

describe("one undo step", () => {
  let layer: Layer;
  // A filled area gives the eraser something to remove.
  beforeEach(() => {
    Project.newProject();
    layer = Project.addLayer("drawing");
    const pen = penOf(layer.rt.canvas!);
    pen.fillStyle = "#306090";
    pen.fillRect(0, 0, 600, 600);
  });

  test.each<[string, Partial<BrushParams>]>([
    ["paint", { size: 40, opacity: 60 }],
    ["an eraser", { size: 40, blend: "erase" }],
  ])("holds only what %s has changed, and brings it back", (_, params) => {
    const { canvas } = layer.rt;
    const before = pixels(canvas!);
    const edit = Draw.begin(layer, { late: true });
    const stroke = begin(edit.canvas, params, { paint: (box, pieces) => Draw.paint(edit, box, pieces) });
    end(stroke);
    const step = Draw.end(edit, "Nét cọ")!;
    const after = pixels(canvas!);
    // Allows eight bytes for each pixel of the changed rectangle, which is room for two RGBA
    // pictures of it.
    expect(step._bytes).toBeLessThanOrEqual(step.rect!.w * step.rect!.h * 8);
    // The path is 175.5 pixels wide and the brush adds 40, so a step limited to the stroke stays
    // below 260.
    expect(step.rect!.w).toBeLessThan(260);
    History.undo();
    expect(visibleDifference(pixels(canvas!), before)).toBe(0);
    History.redo();
    expect(visibleDifference(pixels(canvas!), after)).toBe(0);
  });
});

test.each([false, true])("undo and redo are exact, also once the step was made smaller: %s", (small) => {
  Project.newProject();
  const layer = Project.addLayer("drawing");
  layer.rt.canvas = ground();
  const before = pixels(layer.rt.canvas);
  const edit = Draw.begin(layer, { late: true });
  end(begin(edit.canvas, { size: 30, opacity: 60 }, { paint: (...all) => Draw.paint(edit, ...all) }));
  const step = Draw.end(edit, "Nét cọ")!;
  const after = pixels(layer.rt.canvas);
  // Packs the step again and again until `pack` reports that nothing more was done. The case with
  // false skips this.
  while (small && step.pack!());
  // The second round shows that undo and redo don't use up or alter the stored pixels.
  for (let i = 0; i < 2; i++) {
    History.undo();
    expect(pixels(layer.rt.canvas)).toEqual(before);
    History.redo();
    expect(pixels(layer.rt.canvas)).toEqual(after);
  }
});

test("what a stroke has borrowed for its work comes back clean", () => {
  Project.newProject();
  const layer = Project.addLayer("drawing");
  // The bitmap is as large as one of the tiles in which strokes are composed.
  layer.rt.canvas = newBitmap(512, 512);
  penOf(layer.rt.canvas).fillRect(0, 0, 512, 512);
  // Paints without an edit, directly into the layer's bitmap.
  const stroke = begin(layer.rt.canvas, { size: 30, opacity: 20, grain: 50 });
  seen(stroke);
  end(stroke);
  // The snapshot taken by a new edit must equal the bitmap. Pixels left in a reused bitmap by the
  // stroke before would show up here.
  const { canvas, snap } = Draw.begin(layer);
  expect(visibleDifference(pixels(snap!), pixels(canvas))).toBe(0);
});

describe("a pen", () => {
  const pen = { pointerType: "pen" } as PointerEvent;
  // Builds an event with only the fields that these tests need. The pointer rests at 0 unless a
  // test moves it.
  const sample = (more: Partial<ToolEvent>) => ({ raw: pen, sx: 0, sy: 0, ...more }) as ToolEvent;

  test("starts thin before it reports any force, keeps the last one in gaps, and lifts without a blot", () => {
    Brush.usePressure = true;
    const reader = new PenReader();
    const force = (pressure: number, phase: Phase = "move") =>
      reader.read(sample({ pressure }), phase).pressure;
    // A pen that reports no force at the press is treated as if it had reported 0.15.
    expect(force(0, "press")).toBe(Brush.mapPressure(0.15));
    const firm = force(0.6);
    expect(firm).toBeGreaterThan(0.8);
    // Zero and NaN during the stroke, and the weak value at the release, all give the last firm
    // factor.
    expect([force(0), force(Number.NaN), force(0.01, "release")]).toEqual([firm, firm, firm]);
    Brush.usePressure = false;
    // With pressure switched off, the factor is 1 whatever the pen reports.
    expect(force(0.1)).toBe(1);
  });

  test("with the Shift key of the screen draws a line when it taps and smoothly when it drags", () => {
    const before = App.Touch;
    App.Touch = { on: true, mods: { shift: true, ctrl: false } } as unknown as typeof App.Touch;
    const reader = new PenReader();
    const held = (sx: number, phase: Phase) => {
      const { ctrl, shift } = reader.read(sample({ sx }), phase);
      return [ctrl, shift];
    };
    // Up to 5 pixels of movement still count as a tap, so the held Shift key acts as Ctrl and
    // gives a line.
    expect([held(0, "press"), held(5, "move")]).toEqual([
      [true, false],
      [true, false],
    ]);
    // At 9 pixels the press has become a drag and Shift means smoothing. It remains a drag when
    // the pen returns to within 1 pixel of the start.
    expect([held(9, "move"), held(1, "release")]).toEqual([
      [false, true],
      [false, true],
    ]);
    App.Touch = before;
  });
});
