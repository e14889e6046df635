import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { drawStages, MASKS_ORDER, Renderer } from "../../../engine/renderer/api";
import { trace } from "../../../model/path/bezier";
import { type MaskNow, Masks } from "../masks-api";
import { cuts } from "./list";
import { type Box, blurredBox, changeableBox } from "./reach";

type Ctx = CanvasRenderingContext2D;

const MIN_LENGTH = 0.01;
/** Blurred masks are drawn smaller by one of these factors, which is faster. */
const DOWNSCALE_FACTORS = [8, 4, 2];
/**
 * Blurred masks are drawn at a reduced size and then enlarged. They are reduced only so far that the blur's radius is
 * still this number of pixels, because a smaller radius would look uneven. The fast preview may look worse.
 */
const MIN_BLUR_PX = 3;
const MIN_PREVIEW_BLUR_PX = 1.25;

/** The part of the temporary canvases in which the masks of a layer are drawn. The canvases may be larger. */
interface Area extends Box {
  /** Transform from the layer to the canvases. */
  layerToCanvas: DOMMatrix;
  scale: number;
  /** Returns an empty temporary canvas of at least this size. */
  emptyCanvas(width: number, height: number): Ctx;
}

function resetContext(ctx: Ctx, operator: GlobalCompositeOperation = "source-over", alpha = 1): void {
  ctx.setTransform(1, 0, 0, 1, 0, 0);
  ctx.globalCompositeOperation = operator;
  ctx.globalAlpha = alpha;
}

function fillShape(ctx: Ctx, path: MaskNow["path"], m: DOMMatrix): void {
  ctx.setTransform(m);
  ctx.fillStyle = ctx.strokeStyle = "#fff";
  trace(ctx, path, true);
  ctx.fill();
}

/** Draws the shape of one mask with a hard edge. */
function drawShape(
  ctx: Ctx,
  { path, expansion, inverted }: MaskNow,
  m: DOMMatrix,
  w: number,
  h: number,
): void {
  fillShape(ctx, path, m);
  if (Math.abs(expansion) > MIN_LENGTH) {
    ctx.lineWidth = 2 * Math.abs(expansion);
    ctx.lineJoin = "round";
    if (expansion < 0) ctx.globalCompositeOperation = "destination-out";
    ctx.stroke();
  }
  if (!inverted) return;
  resetContext(ctx, "xor");
  ctx.fillRect(0, 0, w, h);
}

function blurred(shape: Ctx, sigma: number, w: number, h: number, area: Area): HTMLCanvasElement {
  if (!util.canvasFilterOK) return util.blurCanvas(shape.canvas, sigma, 0, 0, w, h);
  const soft = area.emptyCanvas(w, h);
  // Clip to the needed part. Otherwise the filter would process the whole canvas, which may be many times larger.
  soft.beginPath();
  soft.rect(0, 0, w, h);
  soft.clip();
  soft.filter = `blur(${sigma.toFixed(2)}px)`;
  soft.drawImage(shape.canvas, 0, 0, w, h, 0, 0, w, h);
  return soft.canvas;
}

/** Draws the shape of a mask. `operator` determines how the shape is combined with the canvas's previous content. */
function combineMask(ctx: Ctx, mask: MaskNow, operator: GlobalCompositeOperation, area: Area): void {
  resetContext(ctx, operator, mask.opacity);
  const sigma = mask.feather > MIN_LENGTH ? (mask.feather * area.scale) / 2 : 0;
  if (!sigma && !mask.inverted && Math.abs(mask.expansion) <= MIN_LENGTH) {
    fillShape(ctx, mask.path, area.layerToCanvas);
    return;
  }
  const { left, top, right, bottom } = blurredBox(mask, area.layerToCanvas, area.scale, area);
  const least = Renderer.purpose === "light" ? MIN_PREVIEW_BLUR_PX : MIN_BLUR_PX;
  const k = DOWNSCALE_FACTORS.find((one) => sigma / one >= least) ?? 1;
  const [w, h] = [right - left, bottom - top].map((length) => Math.ceil(length / k));
  if (!(w! > 0 && h! > 0)) return;
  Renderer.borrowing(() => {
    const shape = area.emptyCanvas(w!, h!);
    const m = new DOMMatrix()
      .scale(1 / k)
      .translate(-left, -top)
      .multiply(area.layerToCanvas);
    drawShape(shape, mask, m, w!, h!);
    const picture = sigma ? blurred(shape, sigma / k, w!, h!, area) : shape.canvas;
    ctx.drawImage(picture, 0, 0, w!, h!, left, top, w! * k, h! * k);
  }, ctx);
}

/**
 * Keeps only the pixels that the canvas `matte` covers, by deleting all others. In browsers, "destination-out" is
 * many times faster than "destination-in".
 */
function keepCovered(ctx: Ctx, matte: Ctx, w: number, h: number): void {
  resetContext(matte, "xor");
  matte.fillStyle = "#fff";
  matte.fillRect(0, 0, w, h);
  resetContext(ctx, "destination-out");
  ctx.drawImage(matte.canvas, 0, 0, w, h, 0, 0, w, h);
}

/** Applies the masks to the content, one after another. */
function applyMasks(content: Ctx, masks: readonly MaskNow[], area: Area): void {
  const { right: w, bottom: h } = area;
  // A separate canvas for the combined masks is needed only if a later mask makes parts visible again. Otherwise each
  // mask can cut the content directly.
  const matte = masks.some(({ mode }, i) => i > 0 && mode === "add") ? area.emptyCanvas(w, h) : null;
  if (matte && masks[0]!.mode === "subtract") {
    matte.fillStyle = "#fff";
    matte.fillRect(0, 0, w, h);
  }
  for (const [i, mask] of masks.entries()) {
    if (mask.mode === "subtract") combineMask(matte ?? content, mask, "destination-out", area);
    else if (matte && (mask.mode === "add" || i === 0)) combineMask(matte, mask, "source-over", area);
    else {
      Renderer.borrowing(() => {
        const alone = area.emptyCanvas(w, h);
        combineMask(alone, mask, "source-over", area);
        keepCovered(matte ?? content, alone, w, h);
      }, matte ?? content);
    }
  }
  if (matte) keepCovered(content, matte, w, h);
}

const masksNow = (layer: Layer, t: number): MaskNow[] =>
  Masks.list(layer)
    .filter(cuts)
    .map(({ mode, inverted, ...mask }) => ({ mode, inverted, ...Masks.values(layer, mask, t) }));

const scaleOf = ({ a, b, c, d }: DOMMatrix): number => (Math.hypot(a, b) + Math.hypot(c, d)) / 2;

drawStages.add({
  id: "masks",
  order: MASKS_ORDER,
  needed: ({ layer }) => Masks.active(layer),
  look: ({ layer, t }) => masksNow(layer, t),
  reach({ layer, t, filled }, canvas, matrix) {
    const m = new DOMMatrix(matrix);
    const { left, top, right, bottom } = changeableBox(canvas, filled, m, scaleOf(m), masksNow(layer, t));
    return { left, top, width: right - left, height: bottom - top };
  },
  run(ctx, { layer, t, filled }, next) {
    const masks = masksNow(layer, t);
    const m = ctx.getTransform();
    const scale = scaleOf(m);
    const isFramed = Renderer.isPlain(layer, t, MASKS_ORDER) && !Renderer.isHooked(layer);
    const { left, top, right, bottom } = changeableBox(ctx.canvas, isFramed ? filled : null, m, scale, masks);
    const [w, h] = [right - left, bottom - top];
    if (!(w > 0 && h > 0)) return;
    m.e -= left;
    m.f -= top;
    const emptyCanvas = (width: number, height: number) => Renderer.canvas(width, height, { larger: true });

    const content = emptyCanvas(w, h);
    content.imageSmoothingQuality = ctx.imageSmoothingQuality;
    content.setTransform(m);
    next(content);
    applyMasks(content, masks, {
      left: 0,
      top: 0,
      right: w,
      bottom: h,
      layerToCanvas: m,
      scale,
      emptyCanvas,
    });
    ctx.save();
    ctx.setTransform(1, 0, 0, 1, 0, 0);
    ctx.drawImage(content.canvas, 0, 0, w, h, left, top, w, h);
    ctx.restore();
  },
});
