/*
 * Checks that drawOnGpu and drawMesh give nearly the same pixels for one mesh. A partly
 * transparent gradient is bent by corner and grid offsets together, drawn once through each path
 * into the same box, and the two results are compared channel by channel.
 */
import "../../../ui";
import { expect, test } from "vitest";
import { imitateCard } from "../../../engine/gpu-test-kit";
import "../../../engine/renderer/test-kit";
import { mapping } from "./geometry";
import { drawOnGpu } from "./gpu";
import { BORDER, boxOf, meshOf } from "./mesh";
import { drawMesh } from "./raster";

imitateCard();

const SIZE = { w: 60, h: 40 };

function picture(): CanvasRenderingContext2D {
  const canvas = document.createElement("canvas");
  canvas.width = SIZE.w + 2 * BORDER;
  canvas.height = SIZE.h + 2 * BORDER;
  const ctx = canvas.getContext("2d")!;
  const fill = ctx.createLinearGradient(0, 0, 64, 44);
  fill.addColorStop(0, "#f40");
  fill.addColorStop(1, "rgba(0, 90, 255, 0.5)");
  ctx.fillStyle = fill;
  ctx.fillRect(BORDER, BORDER, SIZE.w, SIZE.h);
  return ctx;
}

test("the graphics card and the processor bend a picture alike", () => {
  const map = mapping(
    [0.1, 0.2, -0.1, 0, 0, -0.1, 0.2, 0],
    Array.from({ length: 18 }, (_, i) => Math.sin(i) / 12),
  );
  // The matrix puts the layer's centre at (60, 40), the middle of the 120 × 80 target.
  const mesh = meshOf(map, SIZE, [1.5, 0.2, -0.1, 1.4, 60, 40], 1);
  const target = document.createElement("canvas").getContext("2d")!;
  [target.canvas.width, target.canvas.height] = [120, 80];
  const box = boxOf(mesh, target.canvas)!;
  const source = picture();
  expect(drawOnGpu(target, mesh, source.canvas, box)).toBe(true);
  const { left, top, width, height } = box;
  const card = target.getImageData(left, top, width, height).data;
  // drawMesh premultiplies the pixels it is given in place, so it gets a copy from getImageData
  // and the canvas stays unchanged.
  const own = drawMesh(mesh, source.getImageData(0, 0, source.canvas.width, source.canvas.height), box).data;
  let covered = 0;
  let different = 0;
  for (let i = 0; i < own.length; i += 4) {
    if (own[i + 3]! > 100) covered++;
    // A difference weighs as much as the pixel covers: at alpha 255 a channel may be off by 6, at
    // alpha 128 by 11, since 11 * 128 / 255 is about 5.5.
    if ([0, 1, 2, 3].some((k) => Math.abs(own[i + k]! - card[i + k]!) * (own[i + 3]! / 255) > 6)) different++;
  }
  expect(covered).toBeGreaterThan(3000);
  // Pixels whose centre lies exactly on the rim.
  expect(different).toBeLessThan(covered / 100);
});
