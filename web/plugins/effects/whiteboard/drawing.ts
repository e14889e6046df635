import { App } from "../../../core/app";
import { invMat } from "../../../core/geometry";
import type { Layer, LayerSize } from "../../../core/records";
import { drawHooks } from "../../../core/registry";
import { util } from "../../../core/util";
import { type CompPlan, planners, Renderer } from "../../../engine/renderer/api";
import type { PathPoint } from "../../../model/path/bezier";
import { Whiteboard, type WhiteboardApi, type WhiteboardPlan } from "../whiteboard-api";
import { isDetectingLines } from "./plans";
import { phaseOf, progressAt } from "./progress";
import { render } from "./render";
import { isOn } from "./settings";
import { sheetOf } from "./sources";

type Ctx = CanvasRenderingContext2D;

/**
 * Tells where to draw an animated hand that seems to draw a layer. `tip`: position of its pen's tip in layer
 * coordinates.
 */
interface Pen {
  tip: PathPoint;
  /** How far an animated hand has left the finished picture: 0 while the hand is drawing, 1 when it has disappeared. */
  gone: number;
}

/** Height of the built-in pictures of a hand with a pen, in their own units. The setting `handSize` scales them. */
const HAND_HEIGHT = 300;
/** Height of the pen above its tip in the built-in pictures of a hand, which are 300 units high. */
const PEN_HEIGHT = 160;
/** Maximum side in pixels of the picture that is drawn for a shape layer. */
const MAX_SIDE_PX = 4096;

/** Whether the user is drawing a brush stroke on the layer now. */
export function isBeingPainted({ rt }: Layer): boolean {
  return Boolean(rt?.stroke && !rt.stroke.done);
}

/** Returns where the animated hand that draws the layer is now; null if none does. */
function penAt(layer: Layer, t: number): Pen | null {
  // While the user paints on a layer, or pins deform its picture, the picture is shown completely. The animated hand
  // then has nothing to draw.
  const isWhole = isBeingPainted(layer) || App.Puppet?.isDeformed(layer, t);
  const tip = isWhole ? null : Whiteboard.tipAt(layer, t);
  if (!tip) return null;
  const { phase, u } = Whiteboard.stateAt(layer, t);
  return { tip, gone: phase === "out" ? u : 0 };
}

/**
 * Draws only the background of a layer that an animated hand will draw, while the program still detects the lines for
 * the hand. The finished picture must not be visible yet.
 */
function drawBackground(ctx: Ctx, layer: Layer, size: LayerSize): void {
  const { w, h, cx = 0, cy = 0 } = layer.type === "drawing" ? sheetOf(layer, size) : size;
  const { paper } = Whiteboard.cfg(layer);
  if (!paper) return;
  ctx.fillStyle = paper;
  ctx.fillRect(cx - w / 2, cy - h / 2, w, h);
}

function drawReveal(ctx: Ctx, layer: Layer, t: number, size: LayerSize): boolean {
  if (isBeingPainted(layer)) return false;
  const prog = progressAt(layer, t);
  if (prog >= 1) return false;
  if (prog <= 0) {
    // Detect the lines in the picture now, so that they are known when an animated hand begins to draw them.
    if (!layer.rt.wb) Whiteboard.plan(layer, t);
    return true;
  }
  const plan = Whiteboard.plan(layer, t);
  if (isDetectingLines(layer)) Renderer.reportMissing("part", layer);
  if (!plan && isDetectingLines(layer)) {
    drawBackground(ctx, layer, size);
    return true;
  }
  const picture = plan && Whiteboard.srcOf(layer, t, plan);
  if (!plan || !picture) return false;
  ctx.save();
  ctx.translate(...(plan.at ?? [0, 0]));
  render(ctx, plan, picture, Whiteboard.cfg(layer), phaseOf(plan, prog));
  ctx.restore();
  return true;
}

drawHooks.add({ run: drawReveal, id: "whiteboard", order: 20, needed: isOn });

/** Returns where a point of the picture appears after the layer's distortion. */
function positionAfterDistortion(layer: Layer, t: number, size: LayerSize, [x, y]: PathPoint): PathPoint {
  const { DistortWarp } = App;
  if (!DistortWarp?.needed(layer, t, size)) return [x, y];
  const { w, h, cx = 0, cy = 0 } = size;
  const [left, top] = [cx - w / 2, cy - h / 2];
  const [distort, warp] = [DistortWarp.value(layer, "distort", t), DistortWarp.value(layer, "warp", t)];
  const [u, v] = DistortWarp.mapUV(distort, warp, (x - left) / w, (y - top) / h);
  return [left + u * w, top + v * h];
}

/**
 * Draws the animated hand with the tip of its pen at `tip`. The hand is always upright, and its size doesn't depend
 * on the layer's transform. After the last line, the hand moves until it is outside the picture.
 */
function drawHand(ctx: Ctx, layer: Layer, t: number, { tip, gone }: Pen): void {
  const settings = Whiteboard.cfg(layer);
  const [a, b, c, d, e, f] = Renderer.worldMatrix(layer, t);
  if (settings.hand === "khong" || !(a * d - b * c)) return;
  const { width, height } = Renderer.curComp();
  const scale = ((util.clamp(settings.handSize || 45, 5, 200) / 100) * height) / HAND_HEIGHT;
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

/** Whether nothing of the layer is seen because the clip that serves as its matte isn't shown. */
function lacksMatte({ comp, layers, t }: CompPlan, layer: Layer): boolean {
  if (!layer.matte?.src || layer.matte.mode?.endsWith("Inv")) return false;
  const source = Renderer.matteSource(comp, layers, layer, t);
  return source !== undefined && !Renderer.isActive(source, t);
}

// The animated hand is drawn above the finished layer. So the layer's matte, masks, colour correction and distortion
// don't change the hand.
planners.add({
  id: "drawing-hand",
  order: 200,
  plan(plan) {
    const { layers, t } = plan;
    for (const layer of layers) {
      if (!isOn(layer) || !Renderer.isActive(layer, t) || lacksMatte(plan, layer)) continue;
      plan.around(layer, (ctx, draw) => {
        draw(ctx);
        Whiteboard.drawHandAbove(ctx, layer, t);
      });
    }
  },
});

/**
 * Draws a layer's picture without the layer's position, rotation and scale. If an animated hand seems to draw the
 * layer at this time, draws the hand too.
 */
export function drawPicture(ctx: Ctx, layer: Layer, t: number, size: LayerSize): void {
  Renderer.drawContent(ctx, layer, t, size);
  const pen = isOn(layer) && penAt(layer, t);
  if (pen) drawHand(ctx, layer, t, pen);
}

/**
 * Returns the complete picture of a shape layer on a canvas. It is needed when an animated hand seems to draw the
 * layer, because the hand uncovers this picture bit by bit.
 */
function shapePicture(layer: Layer, t: number, { w, h }: WhiteboardPlan): CanvasImageSource {
  const [a, b, c, d] = Renderer.worldMatrix(layer, t);
  const scale = Math.min(MAX_SIDE_PX / Math.max(w, h), Math.sqrt(Math.abs(a * d - b * c)) || 1);
  const size = Renderer.layerSize(layer, t);
  const ctx = Renderer.canvas(Math.ceil(w * scale), Math.ceil(h * scale));
  ctx.scale(ctx.canvas.width / w, ctx.canvas.height / h);
  ctx.translate(w / 2 - (size.cx ?? 0), h / 2 - (size.cy ?? 0));
  App.layerType(layer)?.draw?.(ctx, layer, t, size);
  return ctx.canvas;
}

export const pictures = {
  drawHandAbove(ctx, layer, t) {
    const pen = isOn(layer) && penAt(layer, t);
    const state = Renderer.layerState(layer, t);
    if (!pen || !state.opacity) return;
    const tip = positionAfterDistortion(layer, t, Renderer.layerSize(layer, t), pen.tip);
    ctx.save();
    ctx.globalAlpha *= state.opacity;
    ctx.transform(...Renderer.worldMatrix(layer, t, state));
    // The hand's picture consists of overlapping shapes, so `asOne` draws them on a separate canvas first. Otherwise
    // the overlaps would be visible in a semitransparent layer.
    Renderer.asOne(ctx, (separateCtx) => drawHand(separateCtx, layer, t, { ...pen, tip }));
    ctx.restore();
  },

  srcOf(layer, t, plan) {
    if (App.Shape?.isShape(layer)) return shapePicture(layer, t, plan);
    return App.layerType(layer)?.picture?.(layer, t) ?? null;
  },
} satisfies Partial<WhiteboardApi>;
