import { App } from "../../../core/app";
import { invMat } from "../../../core/geometry";
import type { Layer, LayerSize } from "../../../core/records";
import { drawHooks } from "../../../core/registry";
import { util } from "../../../core/util";
import { drawStages, Renderer } from "../../../engine/renderer/api";
import type { PathPoint } from "../../../model/path/bezier";
import { type RevealState, Whiteboard, type WhiteboardApi, type WhiteboardPlan } from "../whiteboard-api";
import { isSearching } from "./plans";
import { phaseOf, progressAt, tipOf } from "./progress";
import { render } from "./render";
import { isOn } from "./settings";
import { sheetOf } from "./sources";

type Ctx = CanvasRenderingContext2D;

/** Where the pen stood when a layer's picture was drawn. */
interface Pen {
  tip: PathPoint;
  /** How far the hand has left, 0 to 1. */
  gone: number;
}

/** Hand units that `handSize` is meant for. */
const HAND = 300;
/** So far the pen rises above its tip. */
const PEN_HEIGHT = 160;
/** A layer's picture is not drawn finer than this, however large it is shown. */
const LONGEST = 4096;

let pen: Pen | null = null;

/** Draws a layer's picture; answers where its pen stands, if a hand draws it. */
function penDuring(draw: () => void): Pen | null {
  const before = pen;
  pen = null;
  try {
    draw();
    return pen;
  } finally {
    pen = before;
  }
}

export function isPainted({ rt }: Layer): boolean {
  return Boolean(rt?.stroke && !rt.stroke.done);
}

function penOf(plan: WhiteboardPlan, state: RevealState, [left, top]: PathPoint): Pen {
  const [x, y] = tipOf(plan, state);
  return { tip: [x + left, y + top], gone: state.phase === "out" ? state.u : 0 };
}

/** The sheet lies there before the first line: the finished picture must not be seen ahead of its drawing. */
function drawEmpty(ctx: Ctx, layer: Layer, size: LayerSize): void {
  const { w, h, cx = 0, cy = 0 } = layer.type === "drawing" ? sheetOf(layer, size) : size;
  const { paper } = Whiteboard.cfg(layer);
  if (!paper) return;
  ctx.fillStyle = paper;
  ctx.fillRect(cx - w / 2, cy - h / 2, w, h);
}

function drawReveal(ctx: Ctx, layer: Layer, t: number, size: LayerSize): boolean {
  if (isPainted(layer)) return false;
  const prog = progressAt(layer, t);
  if (prog >= 1) return false;
  if (prog <= 0) {
    // Looks for the lines before they are needed.
    if (!layer.rt.wb) Whiteboard.plan(layer, t);
    return true;
  }
  const plan = Whiteboard.plan(layer, t);
  if (isSearching(layer)) Renderer.lacks("part");
  if (!plan && isSearching(layer)) {
    drawEmpty(ctx, layer, size);
    return true;
  }
  const picture = plan && Whiteboard.srcOf(layer, t, plan);
  if (!plan || !picture) return false;
  const state = phaseOf(plan, prog);
  const at = plan.at ?? [0, 0];
  ctx.save();
  ctx.translate(...at);
  render(ctx, plan, picture, Whiteboard.cfg(layer), state);
  ctx.restore();
  pen = penOf(plan, state, at);
  return true;
}

drawHooks.add({ run: drawReveal, id: "whiteboard", order: 20, needed: isOn });

/** Where a point of the layer's picture is seen in the layer. */
function bent(layer: Layer, t: number, size: LayerSize, [x, y]: PathPoint): PathPoint {
  const { DistortWarp } = App;
  if (!DistortWarp?.needed(layer, t, size)) return [x, y];
  const { w, h, cx = 0, cy = 0 } = size;
  const [left, top] = [cx - w / 2, cy - h / 2];
  const [distort, warp] = [DistortWarp.value(layer, "distort", t), DistortWarp.value(layer, "warp", t)];
  const [u, v] = DistortWarp.mapUV(distort, warp, (x - left) / w, (y - top) / h);
  return [left + u * w, top + v * h];
}

/**
 * Draws the hand in layer coordinates: upright and of the same size however the layer lies. When it leaves, it goes on
 * until nothing of it is in the picture.
 */
function drawHand(ctx: Ctx, layer: Layer, t: number, { tip, gone }: Pen): void {
  const settings = Whiteboard.cfg(layer);
  const [a, b, c, d, e, f] = Renderer.worldMatrix(layer, t);
  if (settings.hand === "khong" || !(a * d - b * c)) return;
  const { width, height } = Renderer.curComp();
  const scale = ((util.clamp(settings.handSize || 45, 5, 200) / 100) * height) / HAND;
  const [x, y] = [a * tip[0] + c * tip[1] + e, b * tip[0] + d * tip[1] + f];
  const farther = Math.max(0, Math.min(width - x, height + PEN_HEIGHT * scale - y)) * gone ** 2;
  ctx.save();
  ctx.translate(...tip);
  ctx.transform(...invMat([a, b, c, d, 0, 0]));
  ctx.translate(farther, farther);
  ctx.scale(scale, scale);
  Whiteboard.customHand.draw(ctx, layer, t, settings);
  ctx.restore();
}

// Around masks, grade and deformation: they are made for the picture, not for the hand.
drawStages.add({
  id: "drawing-hand",
  order: 10,
  needed: ({ layer }) => isOn(layer),
  run(ctx, { layer, t, state, size, world }, next) {
    const now = penDuring(() => next(ctx));
    if (!now) return;
    ctx.save();
    ctx.globalAlpha *= state.opacity;
    ctx.transform(...world);
    // The pieces of a hand lie on each other.
    Renderer.asOne(ctx, (own) => drawHand(own, layer, t, { ...now, tip: bent(layer, t, size, now.tip) }));
    ctx.restore();
  },
});

/** A layer's picture alone, with the hand that draws it. */
export function drawPicture(ctx: Ctx, layer: Layer, t: number, size: LayerSize): void {
  const now = penDuring(() => Renderer.drawContent(ctx, layer, t, size));
  if (now) drawHand(ctx, layer, t, now);
}

/** Shapes have no picture of their own. */
function shapePicture(layer: Layer, t: number, { w, h }: WhiteboardPlan): CanvasImageSource {
  const [a, b, c, d] = Renderer.worldMatrix(layer, t);
  const scale = Math.min(LONGEST / Math.max(w, h), Math.sqrt(Math.abs(a * d - b * c)) || 1);
  const size = Renderer.layerSize(layer, t);
  const ctx = Renderer.canvas(Math.ceil(w * scale), Math.ceil(h * scale));
  ctx.scale(ctx.canvas.width / w, ctx.canvas.height / h);
  ctx.translate(w / 2 - (size.cx ?? 0), h / 2 - (size.cy ?? 0));
  App.layerType(layer)?.draw?.(ctx, layer, t, size);
  return ctx.canvas;
}

export const pictures = {
  srcOf(layer, t, plan) {
    if (layer.type === "shape") return shapePicture(layer, t, plan);
    return App.layerType(layer)?.picture?.(layer, t) ?? null;
  },
} satisfies Partial<WhiteboardApi>;
