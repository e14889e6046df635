import { afterEach, expect, test, vi } from "vitest";
import "../../../ui";
import { memoryHolders } from "../../../core/memory";
import { imitateCard, made } from "../../../engine/gpu-test-kit";
import "../../../engine/renderer/test-kit";
import { Color } from "../grade-api";
import ".";

imitateCard();

const GRADE = {
  brightness: 10,
  contrast: 40,
  exposure: 0.5,
  saturation: -30,
  hue: 70,
  temperature: 20,
  tint: -15,
};

afterEach(() => {
  Color.forcePerPixel = false;
});

/** Returns a picture with 64 colours side by side. Below the middle, it is half transparent and then empty. */
function picture(): CanvasRenderingContext2D {
  const canvas = document.createElement("canvas");
  canvas.width = 64;
  canvas.height = 8;
  const ctx = canvas.getContext("2d")!;
  for (let x = 0; x < 64; x++) {
    ctx.fillStyle = `rgb(${x * 4} ${(x * 37) % 256} ${255 - x * 3})`;
    ctx.fillRect(x, 0, 1, 4);
    ctx.globalAlpha = 0.5;
    ctx.fillRect(x, 4, 1, 2);
    ctx.globalAlpha = 1;
  }
  // Colour correction must ignore the transform of the context.
  ctx.translate(20, 20);
  return ctx;
}

function half(): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.width = 64;
  canvas.height = 8;
  const ctx = canvas.getContext("2d")!;
  ctx.globalAlpha = 0.5;
  ctx.fillRect(0, 0, 32, 8);
  return canvas;
}

const bytes = (ctx: CanvasRenderingContext2D) => ctx.getImageData(0, 0, 64, 8).data;

test.each([undefined, half()])("both ways give the same picture, with mask %s", (mask) => {
  const [first, second] = [picture(), picture()];
  expect(Color.applyCanvas(first, GRADE, { mask })).toBe("gpu");
  Color.forcePerPixel = true;
  expect(Color.applyCanvas(second, GRADE, { mask })).toBe("pixel");
  const other = bytes(second);
  const steps = [...bytes(first)].map((byte, i) => Math.abs(byte - other[i]!));
  // Half-transparent colours are stored with half the precision, so they may differ by 2.
  expect(Math.max(...steps.slice(0, 64 * 4 * 4))).toBeLessThanOrEqual(1);
  expect(Math.max(...steps)).toBeLessThanOrEqual(2);
  expect(bytes(first).slice(6 * 64 * 4)).toEqual(new Uint8ClampedArray(2 * 64 * 4));
});

test("memory on the card is counted and can be freed, and the next picture is graded as before", () => {
  const usedBytes = () => memoryHolders.registered().reduce((sum, holder) => sum + holder.bytes(), 0);
  const graded = () => {
    const ctx = picture();
    expect(Color.applyCanvas(ctx, GRADE, { mask: half() })).toBe("gpu");
    return bytes(ctx);
  };
  const before = graded();
  // The canvas on the card, the picture and its mask are at least as large as the picture.
  expect(usedBytes()).toBeGreaterThanOrEqual(3 * before.length);
  memoryHolders.each((holder) => holder.free?.(false));
  expect(usedBytes()).toBeLessThan(1000);
  expect(graded()).toEqual(before);
});

test("without its graphics card the picture is graded all the same, and the card serves again when it is back", async () => {
  expect(Color.applyCanvas(picture(), GRADE)).toBe("gpu");
  const card = made.gl!.getExtension("WEBGL_lose_context")!;
  card.loseContext();
  const ctx = picture();
  expect(Color.applyCanvas(ctx, GRADE)).toBe("pixel");
  expect(bytes(ctx)[3]).toBe(255);
  await vi.waitFor(() => {
    // Restoring the context works only after the page has been told that the context was lost.
    if (made.gl!.isContextLost()) card.restoreContext();
    expect(Color.applyCanvas(picture(), GRADE)).toBe("gpu");
  });
});
