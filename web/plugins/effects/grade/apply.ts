import type { ColorApi } from "./api";
import { Color } from "./api";
import { applyRGB, gradePixels, matrixOf } from "./formula";
import { gradeOnGpu, painter } from "./gpu";

const pixelsOf = (ctx: CanvasRenderingContext2D): ImageData =>
  ctx.getImageData(0, 0, ctx.canvas.width, ctx.canvas.height);

/** Applies grades to canvases, on the graphics card or pixel by pixel. */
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

  applyCanvas(ctx, grade, { mask } = {}) {
    if (Color.isNeutral(grade) || !ctx.canvas.width || !ctx.canvas.height) return "skip";
    try {
      if (Color.backend() === "gpu" && gradeOnGpu(ctx, matrixOf(grade), mask)) {
        Color.lastBackend = "gpu";
        return "gpu";
      }
    } catch (error) {
      console.error("[Chỉnh màu]", error);
    }
    const image = pixelsOf(ctx);
    Color.applyPerPixel(image, grade, mask?.width ? pixelsOf(mask.getContext("2d")!) : null);
    ctx.putImageData(image, 0, 0);
    Color.lastBackend = "pixel";
    return "pixel";
  },
} satisfies Partial<ColorApi>;
