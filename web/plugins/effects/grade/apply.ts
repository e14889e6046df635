/*
 * Corrects a canvas in place and reports which way was taken. A canvas goes to the graphics card
 * first; if the card declines or throws, its pixels are read, corrected and written back. The
 * methods reach each other through Color, so replacing one there, as a spy does, also changes the
 * others.
 */
import type { Box } from "../../../engine/mesh/mesh";
import type { ColorApi } from "../grade-api";
import { Color } from "../grade-api";
import { applyRGB, gradePixels, matrixOf } from "./formula";
import { gradeOnGpu, painter } from "./gpu";

const pixelsOf = (ctx: CanvasRenderingContext2D, { left, top, width, height }: Box): ImageData =>
  ctx.getImageData(left, top, width, height);

/** Applies colour corrections to canvases, on the graphics card or pixel by pixel. */
export const applying = {
  forcePerPixel: false,
  lastBackend: "pixel",
  applyRGB,

  backend: () => (!Color.forcePerPixel && painter() ? "gpu" : "pixel"),

  applyPerPixel: (image, grade, mask) => gradePixels(image.data, grade, mask?.data),

  applyImage(image, grade, mask) {
    Color.applyPerPixel(image, grade, mask);
    return image;
  },

  applyCanvas(ctx, grade, { mask, box } = {}) {
    const { width, height } = ctx.canvas;
    // getImageData throws for an area without width or height, so empty canvases must leave here.
    // lastBackend keeps its old value.
    if (Color.isNeutral(grade) || !width || !height) return "skip";
    try {
      if (Color.backend() === "gpu" && gradeOnGpu(ctx, matrixOf(grade), mask)) {
        Color.lastBackend = "gpu";
        return "gpu";
      }
    } catch (error) {
      console.error("[Chỉnh màu]", error);
    }
    const part = box ?? { left: 0, top: 0, width, height };
    const image = pixelsOf(ctx, part);
    // Picture and mask are read from the same part, so one index means the same pixel in both.
    Color.applyPerPixel(image, grade, mask?.width ? pixelsOf(mask.getContext("2d")!, part) : null);
    ctx.putImageData(image, part.left, part.top);
    Color.lastBackend = "pixel";
    return "pixel";
  },
} satisfies Partial<ColorApi>;
