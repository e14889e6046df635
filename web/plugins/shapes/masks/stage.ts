import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { drawStages, Renderer } from "../../../engine/renderer/api";
import { trace } from "../../../model/path/bezier";
import { type MaskNow, Masks } from "../masks-api";
import { cuts } from "./list";
import { type Box, reachOf, touched } from "./reach";

type Ctx = CanvasRenderingContext2D;

/** No canvas is larger. */
const LARGEST = 16_000;
const SMALLEST = 0.01;
/** A blurred picture needs fewer pixels: it is made this many smaller each way while the blur stays wide enough. */
const REDUCTIONS = [8, 4, 2];
const WIDE = 3;
const WIDE_IN_LIGHT = 1.25;

/** The part of the canvases that is used; they may be larger. */
interface Area extends Box {
  /** From layer coordinates. */
  m: DOMMatrix;
  scale: number;
  canvas(width: number, height: number): Ctx;
}

function plain(ctx: Ctx, operator: GlobalCompositeOperation = "source-over", alpha = 1): void {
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

/** The coverage of one mask alone, still with a hard edge. */
function drawShape(
  ctx: Ctx,
  { path, expansion, inverted }: MaskNow,
  m: DOMMatrix,
  w: number,
  h: number,
): void {
  fillShape(ctx, path, m);
  if (Math.abs(expansion) > SMALLEST) {
    ctx.lineWidth = 2 * Math.abs(expansion);
    ctx.lineJoin = "round";
    if (expansion < 0) ctx.globalCompositeOperation = "destination-out";
    ctx.stroke();
  }
  if (!inverted) return;
  plain(ctx, "xor");
  ctx.fillRect(0, 0, w, h);
}

function blurred(shape: Ctx, sigma: number, w: number, h: number, area: Area): HTMLCanvasElement {
  if (!util.canvasFilterOK) return util.blurCanvas(shape.canvas, sigma, 0, 0, w, h);
  const soft = area.canvas(w, h);
  // A filter works on all that it may touch, and the canvas may be many times larger than what is needed of it.
  soft.beginPath();
  soft.rect(0, 0, w, h);
  soft.clip();
  soft.filter = `blur(${sigma.toFixed(2)}px)`;
  soft.drawImage(shape.canvas, 0, 0, w, h, 0, 0, w, h);
  return soft.canvas;
}

/** Puts a mask's coverage onto what the operator combines it with. */
function put(ctx: Ctx, mask: MaskNow, operator: GlobalCompositeOperation, area: Area): void {
  plain(ctx, operator, mask.opacity);
  const sigma = mask.feather > SMALLEST ? (mask.feather * area.scale) / 2 : 0;
  if (!sigma && !mask.inverted && Math.abs(mask.expansion) <= SMALLEST) {
    fillShape(ctx, mask.path, area.m);
    return;
  }
  const { left, top, right, bottom } = reachOf(mask, area.m, area.scale, area);
  const least = Renderer.purpose === "light" ? WIDE_IN_LIGHT : WIDE;
  const k = REDUCTIONS.find((one) => sigma / one >= least) ?? 1;
  const [w, h] = [right - left, bottom - top].map((length) => Math.ceil(length / k));
  if (!(w! > 0 && h! > 0)) return;
  Renderer.borrowing(() => {
    const shape = area.canvas(w!, h!);
    const m = new DOMMatrix()
      .scale(1 / k)
      .translate(-left, -top)
      .multiply(area.m);
    drawShape(shape, mask, m, w!, h!);
    const picture = sigma ? blurred(shape, sigma / k, w!, h!, area) : shape.canvas;
    ctx.drawImage(picture, 0, 0, w!, h!, left, top, w! * k, h! * k);
  }, ctx);
}

/** Leaves what the matte covers, by taking away the rest: browsers take many times longer to keep something. */
function keep(ctx: Ctx, matte: Ctx, w: number, h: number): void {
  plain(matte, "xor");
  matte.fillStyle = "#fff";
  matte.fillRect(0, 0, w, h);
  plain(ctx, "destination-out");
  ctx.drawImage(matte.canvas, 0, 0, w, h, 0, 0, w, h);
}

/** Leaves of the content what the masks keep, in their order. */
function cut(content: Ctx, masks: readonly MaskNow[], area: Area): void {
  const { right: w, bottom: h } = area;
  // Only a mask that gives back what others took needs a matte; the others can cut the content one by one.
  const matte = masks.some(({ mode }, i) => i > 0 && mode === "add") ? area.canvas(w, h) : null;
  if (matte && masks[0]!.mode === "subtract") {
    matte.fillStyle = "#fff";
    matte.fillRect(0, 0, w, h);
  }
  for (const [i, mask] of masks.entries()) {
    if (mask.mode === "subtract") put(matte ?? content, mask, "destination-out", area);
    else if (matte && (mask.mode === "add" || i === 0)) put(matte, mask, "source-over", area);
    else {
      Renderer.borrowing(() => {
        const alone = area.canvas(w, h);
        put(alone, mask, "source-over", area);
        keep(matte ?? content, alone, w, h);
      }, matte ?? content);
    }
  }
  if (matte) keep(content, matte, w, h);
}

const masksNow = (layer: Layer, t: number): MaskNow[] =>
  Masks.list(layer)
    .filter(cuts)
    .map(({ mode, inverted, ...mask }) => ({ mode, inverted, ...Masks.values(layer, mask, t) }));

const ORDER = 40;

const scaleOf = ({ a, b, c, d }: DOMMatrix): number => (Math.hypot(a, b) + Math.hypot(c, d)) / 2;

drawStages.add({
  id: "masks",
  order: ORDER,
  needed: ({ layer }) => Masks.active(layer),
  look: ({ layer, t }) => masksNow(layer, t),
  reach({ layer, t, filled }, canvas, matrix) {
    const m = new DOMMatrix(matrix);
    const { left, top, right, bottom } = touched(canvas, filled, m, scaleOf(m), masksNow(layer, t));
    return { left, top, width: right - left, height: bottom - top };
  },
  run(ctx, { layer, t, filled }, next) {
    const masks = masksNow(layer, t);
    const m = ctx.getTransform();
    const scale = scaleOf(m);
    const isFramed = Renderer.isPlain(layer, t, ORDER) && !Renderer.isHooked(layer);
    const { left, top, right, bottom } = touched(ctx.canvas, isFramed ? filled : null, m, scale, masks);
    const [w, h] = [right - left, bottom - top];
    if (!(w > 0 && h > 0 && w <= LARGEST && h <= LARGEST)) return;
    m.e -= left;
    m.f -= top;
    const canvas = (width: number, height: number) => Renderer.canvas(width, height, { larger: true });

    const content = canvas(w, h);
    content.imageSmoothingQuality = ctx.imageSmoothingQuality;
    content.setTransform(m);
    next(content);
    cut(content, masks, { left: 0, top: 0, right: w, bottom: h, m, scale, canvas });
    ctx.save();
    ctx.setTransform(1, 0, 0, 1, 0, 0);
    ctx.drawImage(content.canvas, 0, 0, w, h, left, top, w, h);
    ctx.restore();
  },
});
