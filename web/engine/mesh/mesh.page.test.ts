/*
 * Draws deformed pictures through `drawMesh` onto small canvases, then compares pixels or counts
 * calls of `draw` and of WebGL functions. `grid` supplies a mesh with its moved corners, `faded`
 * the usual picture, and `target` a fresh canvas for each drawing. Where a test takes `useCard`,
 * the same expectation must hold for the WebGL path and the processor path. The picture caches
 * outlive a single test, so each test that uses `still` creates its own owner object.
 */
import "../../ui";
import { expect, test, vi } from "vitest";
import type { Missing } from "../../core/memory";
import { imitateCard, made } from "../gpu-test-kit";
import { type Purpose, Renderer } from "../renderer/api";
import "../renderer/test-kit";
import { drawMesh, forgetPicture, Mesh, type MeshPicture } from ".";

imitateCard();

const [W, H] = [60, 40];
const CELLS = 6;

/** Returns a grid mesh, and the positions of its corners after a change. */
function grid(change: (x: number, y: number) => [number, number]): { mesh: Mesh; now: number[] } {
  // Corners run row by row, seven to a row: corner 8 is in column 1 of row 1, at x = 10. The outer
  // ones lie exactly on 0, `W` or `H`, which `Mesh` needs to recognise the picture's edges.
  const places = Array.from({ length: (CELLS + 1) ** 2 }, (_, i) => [
    ((i % (CELLS + 1)) / CELLS) * W,
    (Math.floor(i / (CELLS + 1)) / CELLS) * H,
  ]) as [number, number][];
  const triangles = Array.from({ length: CELLS ** 2 }, (_, cell) => {
    // `a` is the cell's top left corner. Cell 7 gives 1 * 7 + 1 = 8, so its triangles are 8, 9, 16
    // and 8, 16, 15.
    const a = Math.floor(cell / CELLS) * (CELLS + 1) + (cell % CELLS);
    return [a, a + 1, a + CELLS + 2, a, a + CELLS + 2, a + CELLS + 1];
  }).flat();
  return { mesh: new Mesh(W, H, places.flat(), triangles), now: places.flatMap(([x, y]) => change(x, y)) };
}

function target(): CanvasRenderingContext2D {
  const canvas = document.createElement("canvas");
  [canvas.width, canvas.height] = [120, 80];
  return canvas.getContext("2d")!;
}

const pixelsOf = (ctx: CanvasRenderingContext2D) => ctx.getImageData(0, 0, 120, 80).data;

/**
 * Its alpha never falls below about 128, so a clearly lower alpha in a result comes from a
 * smoothed edge. Without `still`, it is drawn anew for each call.
 */
const faded: MeshPicture = {
  width: W,
  height: H,
  longest: 4096,
  draw(pen) {
    const fill = pen.createLinearGradient(0, 0, W, H);
    fill.addColorStop(0, "#f40");
    fill.addColorStop(1, "rgba(0, 90, 255, 0.5)");
    pen.fillStyle = fill;
    pen.fillRect(0, 0, W, H);
  },
};

test("the graphics card and the processor draw alike, edges included", () => {
  const { mesh, now } = grid((x, y) => [x + 6 * Math.sin(y / 9), y + 0.2 * x + 4 * Math.cos(x / 12)]);
  const [card, own] = [true, false].map((useCard) => {
    const ctx = target();
    ctx.setTransform(1.5, 0.2, -0.1, 1.4, 15, 3);
    drawMesh(ctx, mesh, now, faded, useCard);
    return pixelsOf(ctx);
  }) as [Uint8ClampedArray, Uint8ClampedArray];
  let covered = 0;
  let soft = 0;
  let most = 0;
  for (let i = 0; i < own.length; i += 4) {
    const [alpha, other] = [own[i + 3]!, card[i + 3]!];
    if (alpha > 100) covered++;
    if (alpha > 10 && alpha < 100) soft++;
    // Canvas pixels are read with colours not multiplied by alpha, so colours of faint pixels are
    // imprecise. Weighting fixes this: 200 against 100 at alpha 5 counts as about 2, not 100.
    const steps = [0, 1, 2].map((k) => Math.abs(own[i + k]! * alpha - card[i + k]! * other) / 255);
    most = Math.max(most, Math.abs(alpha - other), ...steps);
  }
  // Two blank canvases would also be alike, so first make sure that enough of the picture and of
  // its soft edges was painted.
  expect(covered).toBeGreaterThan(3000);
  expect(soft).toBeGreaterThan(100);
  expect(most).toBeLessThan(12);
});

test.each([true, false])("undeformed, a picture keeps its pixels and its opacity; card: %s", (useCard) => {
  const { mesh, now } = grid((x, y) => [x, y]);
  const [through, plain] = [target(), target()];
  for (const ctx of [through, plain]) {
    ctx.translate(20, 10);
    ctx.globalAlpha = 0.5;
  }
  drawMesh(through, mesh, now, faded, useCard);
  // Paint the picture at full opacity first, so that `globalAlpha` is applied once, to the
  // finished picture, as `drawMesh` should do.
  const flat = target();
  faded.draw(flat);
  plain.drawImage(flat.canvas, 0, 0);
  const expected = pixelsOf(plain);
  const most = pixelsOf(through).reduce((far, byte, i) => Math.max(far, Math.abs(byte - expected[i]!)), 0);
  expect(most).toBeLessThanOrEqual(4);
});

test.each([true, false])("empty parts of a folded picture hide nothing; card: %s", (useCard) => {
  // The right half of the picture is empty. It is folded over the left half.
  const { mesh, now } = grid((x, y) => [x <= W / 2 ? x : W - x, y]);
  const ctx = target();
  const half = { ...faded, draw: (pen: CanvasRenderingContext2D) => pen.fillRect(0, 0, 25, H) };
  drawMesh(ctx, mesh, now, half, useCard);
  // At x = 10 the empty part from x = 50 lies on top, because its triangles come later in each
  // row, yet the paint must show. At x = 28 both layers are empty, as the paint ends at 25.
  expect([ctx.getImageData(10, 20, 1, 1).data[3], ctx.getImageData(28, 20, 1, 1).data[3]]).toEqual([255, 0]);
});

test.each([true, false])(
  "a still picture is drawn when it changes, another each time; card: %s",
  (useCard) => {
    const { mesh, now } = grid((x, y) => [x, y + 5]);
    const draw = vi.fn(faded.draw);
    const owner = {};
    // Returns the total number of drawings so far, not those of this call alone.
    const paint = (still?: MeshPicture["still"]) => {
      drawMesh(target(), mesh, now, { ...faded, draw, still }, useCard);
      return draw.mock.calls.length;
    };
    expect([
      paint({ owner, version: 1 }),
      paint({ owner, version: 1 }),
      paint({ owner, version: 2 }),
    ]).toEqual([1, 1, 2]);
    forgetPicture(owner);
    // Version 2 was cached before, so the third drawing shows that `forgetPicture` dropped it.
    expect([paint({ owner, version: 2 }), paint(), paint()]).toEqual([3, 4, 5]);
  },
);

test.each([true, false])(
  "a kept picture that is rough enough for the viewer only is drawn anew for a film, an unfinished one always; card: %s",
  (useCard) => {
    const { mesh, now } = grid((x, y) => [x, y + 5]);
    const still = { owner: {}, version: 1 };
    let lack: Missing = "part";
    // Paints nothing and only reports what is missing. `lack` is read at each call, so changing it
    // affects the next drawing.
    const draw = vi.fn(() => Renderer.reportMissing(lack));
    const drawnFor = (purpose: Purpose) => {
      draw.mockClear();
      Renderer.within({ purpose }, () => drawMesh(target(), mesh, now, { ...faded, draw, still }, useCard));
      return draw.mock.calls.length;
    };
    expect([drawnFor("show"), drawnFor("show")]).toEqual([1, 1]);
    lack = "detail";
    // The three expectations share one cache entry, so their order matters: this rough picture is
    // what the film below must refuse.
    expect([drawnFor("show"), drawnFor("show"), drawnFor("light")]).toEqual([1, 0, 0]);
    lack = "nothing";
    expect([drawnFor("film"), drawnFor("whole"), drawnFor("show")]).toEqual([1, 0, 0]);
  },
);

test("a picture inside another one leaves nothing on the card, frame after frame", () => {
  const { mesh, now } = grid((x, y) => [x, y + 5]);
  // Runs while the outer picture is being prepared. Neither has `still`, so both use the same
  // temporary cache key, and the inner texture is already stored when the outer one is converted.
  const inner = (pen: CanvasRenderingContext2D) => drawMesh(pen, mesh, now, faded);
  const [make, free] = [
    vi.spyOn(WebGLRenderingContext.prototype, "createTexture"),
    vi.spyOn(WebGLRenderingContext.prototype, "deleteTexture"),
  ];
  for (let frame = 0; frame < 5; frame++) drawMesh(target(), mesh, now, { ...faded, draw: inner });
  expect(make.mock.calls.length - free.mock.calls.length).toBeLessThanOrEqual(1);
});

test("without its card a picture is drawn all the same, and on the card again when that is back", async () => {
  const { mesh, now } = grid((x, y) => [x, y + 5]);
  const still = { owner: {}, version: 1 };
  const alpha = () => {
    const ctx = target();
    drawMesh(ctx, mesh, now, { ...faded, still });
    return ctx.getImageData(30, 20, 1, 1).data[3]!;
  };
  const draw = vi.spyOn(WebGLRenderingContext.prototype, "drawElements");
  expect([alpha() > 100, draw.mock.calls.length]).toEqual([true, 1]);
  const card = made.gl!.getExtension("WEBGL_lose_context")!;
  card.loseContext();
  // The array is evaluated in order: the picture is drawn first, then the context is confirmed to
  // be still lost, so the processor must have painted it.
  expect([alpha() > 100, made.gl!.isContextLost()]).toEqual([true, true]);
  draw.mockClear();
  // Restoring takes time, so the drawing is repeated until `drawElements` is called again.
  await vi.waitFor(() => {
    // Restoring the context works only after the page has been told that the context was lost.
    if (made.gl!.isContextLost()) card.restoreContext();
    expect(alpha()).toBeGreaterThan(100);
    expect(draw).toHaveBeenCalled();
  });
});

test("a light preview shows the picture in the same place", () => {
  const { mesh, now } = grid((x, y) => [x + 2 * Math.sin(y / 9), y + 0.2 * x]);
  const [sharp, light] = (["show", "light"] as const).map((purpose) => {
    const ctx = target();
    ctx.setTransform(0.9, 0, 0, 0.9, 15.3, 3.6);
    Renderer.within({ purpose }, () => drawMesh(ctx, mesh, now, faded, false));
    return pixelsOf(ctx);
  }) as [Uint8ClampedArray, Uint8ClampedArray];
  /** Returns the centre of a picture's painted pixels, weighted by their alpha. */
  const middle = (pixels: Uint8ClampedArray) => {
    let [sum, x, y] = [0, 0, 0];
    for (let i = 3; i < pixels.length; i += 4) {
      sum += pixels[i]!;
      x += pixels[i]! * (((i - 3) / 4) % 120);
      // A row has 120 * 4 = 480 bytes. The alpha byte 487 thus belongs to x = 1, y = 1.
      y += pixels[i]! * Math.floor(i / 480);
    }
    return [x / sum, y / sum] as const;
  };
  const [one, other] = [middle(sharp), middle(light)];
  expect(Math.hypot(one[0] - other[0], one[1] - other[1])).toBeLessThan(0.15);
  // Identical pixels would mean that the light purpose changed nothing, and the comparison of
  // centres would prove nothing.
  expect(light).not.toEqual(sharp);
});
