import type { LayerSize } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { trace } from "../../../model/path/bezier";
import { type Mask, Masks, type MaskValues } from "./api";
import { cuts } from "./list";

type Ctx = CanvasRenderingContext2D;

/** The part of the target that the layer can reach, in its pixels. */
interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** How far a blurred edge reaches, as a part of the feather, and the pixels of a smooth edge beside it. */
const REACH = 1.6;
const EDGE = 3;
/** No canvas is larger. */
const LARGEST = 16_000;
const SMALLEST = 0.01;

const OPERATOR = { add: "source-over", subtract: "destination-out", intersect: "destination-in" } as const;

/** What the layer's frame covers of the canvas, with room for soft edges; null when that is nothing. */
function boxOf(canvas: HTMLCanvasElement, size: LayerSize, m: DOMMatrix, margin: number): Box | null {
  const { w, h, cx = 0, cy = 0 } = size;
  const corners = [-1, 1].flatMap((i) => [-1, 1].map((k) => [cx + (i * w) / 2, cy + (k * h) / 2] as const));
  const xs = corners.map(([x, y]) => m.a * x + m.c * y + m.e);
  const ys = corners.map(([x, y]) => m.b * x + m.d * y + m.f);
  const left = Math.max(-margin, Math.floor(Math.min(...xs)) - margin);
  const top = Math.max(-margin, Math.floor(Math.min(...ys)) - margin);
  const width = Math.min(canvas.width + margin, Math.ceil(Math.max(...xs)) + margin) - left;
  const height = Math.min(canvas.height + margin, Math.ceil(Math.max(...ys)) + margin) - top;
  const fits = width > 0 && height > 0 && width <= LARGEST && height <= LARGEST;
  return fits ? { left, top, width, height } : null;
}

function plain(ctx: Ctx, operator: GlobalCompositeOperation = "source-over", alpha = 1): void {
  ctx.setTransform(1, 0, 0, 1, 0, 0);
  ctx.globalCompositeOperation = operator;
  ctx.globalAlpha = alpha;
}

/** The coverage of one mask alone, with a hard edge. */
function drawShape(
  ctx: Ctx,
  { inverted }: Mask,
  values: MaskValues,
  m: DOMMatrix,
  { width, height }: Box,
): void {
  const { path, expansion } = values;
  plain(ctx);
  ctx.clearRect(0, 0, width, height);
  ctx.setTransform(m);
  ctx.fillStyle = ctx.strokeStyle = "#fff";
  ctx.lineJoin = "round";
  trace(ctx, path, true);
  ctx.fill();
  if (Math.abs(expansion) > SMALLEST) {
    ctx.lineWidth = 2 * Math.abs(expansion);
    if (expansion < 0) ctx.globalCompositeOperation = "destination-out";
    ctx.stroke();
  }
  if (!inverted) return;
  plain(ctx, "xor");
  ctx.fillRect(0, 0, width, height);
}

/** Combines one mask with those before it. */
function combine(
  matte: Ctx,
  shape: Ctx,
  mask: Mask,
  values: MaskValues,
  first: boolean,
  scale: number,
  box: Box,
) {
  const { width, height } = box;
  const mode = mask.mode === "subtract" || (mask.mode === "intersect" && !first) ? mask.mode : "add";
  plain(matte);
  if (first && mode === "subtract") {
    matte.fillStyle = "#fff";
    matte.fillRect(0, 0, width, height);
  }
  plain(matte, OPERATOR[mode], values.opacity);
  const sigma = values.feather > SMALLEST ? (values.feather * scale) / 2 : 0;
  let picture = shape.canvas;
  if (sigma && util.canvasFilterOK) matte.filter = `blur(${sigma.toFixed(2)}px)`;
  else if (sigma) picture = util.blurCanvas(picture, sigma, 0, 0, width, height);
  matte.drawImage(picture, 0, 0, width, height, 0, 0, width, height);
  matte.filter = "none";
}

Renderer.stages.add({
  id: "masks",
  order: 40,
  run(ctx, { layer, t, size }, next) {
    if (!Masks.active(layer)) {
      next(ctx);
      return;
    }
    const masks = Masks.list(layer).filter(cuts);
    const values = masks.map((mask) => Masks.values(layer, mask, t));
    const m = ctx.getTransform();
    const scale = (Math.hypot(m.a, m.b) + Math.hypot(m.c, m.d)) / 2;
    const feather = Math.max(...values.map((one) => one.feather));
    const box = boxOf(ctx.canvas, size, m, Math.ceil(feather * scale * REACH) + EDGE);
    if (!box) return;
    const { left, top, width, height } = box;
    m.e -= left;
    m.f -= top;
    const canvas = () => Renderer.canvas(width, height, { larger: true });

    const content = canvas();
    content.imageSmoothingQuality = ctx.imageSmoothingQuality;
    content.setTransform(m);
    next(content);

    const [matte, shape] = [canvas(), canvas()];
    for (const [i, mask] of masks.entries()) {
      drawShape(shape, mask, values[i]!, m, box);
      combine(matte, shape, mask, values[i]!, i === 0, scale, box);
    }
    plain(content, "destination-in");
    content.drawImage(matte.canvas, 0, 0, width, height, 0, 0, width, height);
    ctx.save();
    ctx.setTransform(1, 0, 0, 1, 0, 0);
    ctx.drawImage(content.canvas, 0, 0, width, height, left, top, width, height);
    ctx.restore();
  },
});
