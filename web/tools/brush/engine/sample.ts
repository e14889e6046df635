import { type Bitmap, newBitmap } from "../../../core/bitmap";
import type { BrushApi } from "../api";
import { compOp, norm } from "./params";
import { BrushStroke } from "./stroke";

const SAMPLE_SEED = 7;
const SAMPLE_POINTS = 48;
/** Maximum width of the line in a brush's preview picture, as a fraction of the picture's height. */
const MAX_SIZE_SHARE = 0.34;
const LIGHT_BLENDS = ["add", "screen"];

/** Returns the points of a wave-shaped sample stroke across a picture of this size. */
const wave = (w: number, h: number) =>
  Array.from({ length: SAMPLE_POINTS + 1 }, (_, i) => {
    const progress = i / SAMPLE_POINTS;
    return {
      x: (0.12 + 0.76 * progress) * w,
      y: h / 2 + 0.2 * h * Math.sin(2 * Math.PI * progress),
      t: 12 * i,
    };
  });

/** Paints strokes that don't come from the pointer, for example samples in lists of brushes. */
export const samples = {
  stroke: (bitmap, params, options) => new BrushStroke(bitmap, params, options),

  renderPoints(bitmap, points, params, { mods = {}, ...options } = {}) {
    const stroke = new BrushStroke(bitmap, params, options);
    const [first, ...rest] = points as [(typeof points)[number], ...typeof points];
    stroke.down(first.x, first.y, first.t ?? 0, mods);
    for (const [i, { x, y, t }] of rest.entries()) stroke.move(x, y, t ?? 8 * (i + 1), mods);
    const last = points.at(-1)!;
    return { box: stroke.up(last.x, last.y, last.t ?? 8 * points.length, mods), stroke };
  },

  previewStroke(canvas, params, { color = "#e9ecf4", under = "#8a8f9c" } = {}) {
    const brush = norm(params);
    const { width, height } = canvas;
    const unit = Math.min(1, (MAX_SIZE_SHARE * height) / brush.size);
    const erases = brush.blend === "erase";
    const sample: Bitmap = newBitmap(width, height);
    samples.renderPoints(
      sample,
      wave(width, height),
      { ...brush, blend: "normal" },
      { unit, color: erases ? "#000000" : color, seed: SAMPLE_SEED },
    );
    const ctx = canvas.getContext("2d") as CanvasRenderingContext2D;
    ctx.save();
    ctx.resetTransform();
    ctx.globalAlpha = 1;
    ctx.globalCompositeOperation = "source-over";
    ctx.clearRect(0, 0, width, height);
    const light = LIGHT_BLENDS.includes(brush.blend);
    if (erases || light) {
      ctx.fillStyle = light ? "#0a0c14" : under;
      ctx.fillRect(0, 0, width, height);
      ctx.globalCompositeOperation = compOp(brush.blend);
    }
    // Brushes that add light show their effect only where strokes overlap, so the sample is drawn twice.
    for (let i = 0; i < (light ? 2 : 1); i++) ctx.drawImage(sample, 0, 0);
    ctx.restore();
  },
} satisfies Partial<BrushApi>;
