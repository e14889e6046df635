/*
 * Tests the shared helpers that need a real browser page: blurring, building elements, parsing
 * colours and telling double presses. The blur tests draw a small picture, blur it and compare the
 * raw RGBA bytes of both canvases. The other tests check the resulting markup, colour numbers or
 * press results directly.
 */
import { describe, expect, test, vi } from "vitest";
import { util } from ".";

/**
 * Draws a red square over columns and rows 15 to 25 of a transparent canvas. The 15 empty pixels
 * on each side leave room for the blur, so almost no alpha is lost at the border.
 */
function spot(): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.width = canvas.height = 41;
  const ctx = canvas.getContext("2d")!;
  ctx.fillStyle = "#ff0000";
  ctx.fillRect(15, 15, 11, 11);
  return canvas;
}

const pixels = (canvas: HTMLCanvasElement) =>
  canvas.getContext("2d")!.getImageData(0, 0, canvas.width, canvas.height).data;

describe("blurCanvas", () => {
  test("spreads the alpha, keeps its sum and leaves no dark fringe", () => {
    const source = spot();
    const before = pixels(source);
    const after = pixels(util.blurCanvas(source, 3));
    // Every fourth byte is an alpha value, so only indexes with remainder 3 are added.
    const sum = (data: Uint8ClampedArray) => data.reduce((all, v, i) => (i % 4 === 3 ? all + v : all), 0);
    expect(sum(after)).toBeGreaterThan(sum(before) * 0.97);
    expect(sum(after)).toBeLessThan(sum(before) * 1.03);
    // Byte index of the pixel in row 20, column 12, three pixels to the left of the square.
    const edge = (20 * 41 + 12) * 4;
    expect(after[edge + 3]).toBeGreaterThan(10);
    expect(after[edge + 3]).toBeLessThan(250);
    // The colour must stay pure red where alpha is partial. Averaging in transparent black without
    // weighting by alpha would darken it.
    expect([after[edge], after[edge + 1]]).toEqual([255, 0]);
  });

  test("repeats the edge: a full picture stays as it is", () => {
    const canvas = document.createElement("canvas");
    canvas.width = canvas.height = 16;
    canvas.getContext("2d")!.fillRect(0, 0, 16, 16);
    // The picture is opaque black. If pixels beyond the border counted as transparent, alpha near
    // the border would fall below 255.
    expect(pixels(util.blurCanvas(canvas, 5)).every((v, i) => v === (i % 4 === 3 ? 255 : 0))).toBe(true);
  });

  test("gives an unblurred copy at sigma 0.3", () => {
    const source = spot();
    expect(pixels(util.blurCanvas(source, 0.3))).toEqual(pixels(source));
  });
});

test("elements take texts as text and skip absent properties", () => {
  const seen: string[] = [];
  const element = util.h(
    "button",
    {
      class: "a b",
      style: { "--x": 1, color: "red" },
      title: null,
      disabled: false,
      onClick: () => seen.push("x"),
    },
    "<b>",
    [null, ["c", 1]],
  );
  element.click();
  expect(element.outerHTML).toBe('<button class="a b" style="--x: 1; color: red;">&lt;b&gt;c1</button>');
  expect(seen).toEqual(["x"]);
});

test("colours the canvas rejects are black", () => {
  // Only alpha is compared (0.2 × 255 = 51), because a canvas stores colours multiplied by alpha
  // and returns them rounded.
  expect(util.toRGBA("rgba(10, 20, 30, 0.2)")[3]).toBe(51);
  expect(util.toRGBA("#0a84ff")).toEqual([10, 132, 255, 255]);
  expect(util.toRGBA("nonsense")).toEqual([0, 0, 0, 255]);
  expect(util.toHex(10, 132, 254.6)).toBe("#0a84ff");
});

test("two quick presses are a pair, however late the second is handled", () => {
  // Both events are created before either is dispatched, so their time stamps lie close together.
  const presses = [new PointerEvent("pointerdown"), new PointerEvent("pointerdown")];
  const pairs: boolean[] = [];
  document.body.addEventListener("pointerdown", () => pairs.push(util.isDouble("late")));
  for (const press of presses) {
    document.body.dispatchEvent(press);
    // Moves the clock on by a second before the next dispatch. A pair is still found only if
    // `isDouble` uses the event's time stamp, as the gap on the clock exceeds 450 ms.
    vi.spyOn(performance, "now").mockReturnValue(performance.now() + 1000);
  }
  vi.restoreAllMocks();
  expect(pairs).toEqual([false, true]);
});
