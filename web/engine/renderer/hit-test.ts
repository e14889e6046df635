import { App } from "../../core/app";
import type { Point } from "../../core/geometry";
import type { CompData, Layer } from "../../core/records";
import { compIn, timeInside } from "../../model/project/within";
import { hitSources, MASKS_ORDER, Renderer, type RendererApi } from "./api";
import { Plan } from "./plan";
import { guarded, reportOnce } from "./report";

type Ctx = CanvasRenderingContext2D;

/** Side of the square around the pointer that is searched for painted pixels, in screen pixels. */
const HIT_SIZE_PX = 5;
const MAX_HIT_CANVAS_PX = 48;
/** Pixels with at most this alpha (0 to 255) count as invisible. */
const MAX_INVISIBLE_ALPHA = 10;
/**
 * Smallest area of a layer that can be hit, in square pixels. Without the limit, a layer scaled to zero would lie
 * under every point.
 */
const MIN_HIT_AREA = 0.01;

const isShown = (layer: Layer, t: number) => layer.visible && Renderer.isActive(layer, t);

function hasArea(layer: Layer, t: number): boolean {
  const { w, h } = Renderer.layerSize(layer, t);
  const [a, b, c, d] = Renderer.worldMatrix(layer, t);
  return Math.abs((a * d - b * c) * w * h) > MIN_HIT_AREA;
}

export function isInFrame(layer: Layer, t: number, x: number, y: number): boolean {
  const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(layer, t);
  const p = Renderer.toLocal(layer, t, x, y);
  const type = App.layerType(layer);
  if (type?.hit) return type.hit(layer, t, p.x, p.y);
  return Math.abs(p.x - cx) <= w / 2 && Math.abs(p.y - cy) <= h / 2;
}

/**
 * Returns a small canvas for the area around the pointer. Its transform maps the searched composition to the canvas.
 */
function newHitCanvas(x: number, y: number): Ctx {
  const zoom = App.Viewer?.effZoom?.() || 1;
  // The scale is at least 1, because downscaling a large picture with good quality takes long.
  const scale = Math.max(1, zoom);
  const side = Math.min(MAX_HIT_CANVAS_PX, Math.ceil((HIT_SIZE_PX * scale) / zoom));
  const ctx = Renderer.canvas(side, side, { read: true });
  ctx.setTransform(scale, 0, 0, scale, side / 2 - x * scale, side / 2 - y * scale);
  return ctx;
}

function isEmpty(ctx: Ctx): boolean {
  const { width, height } = ctx.canvas;
  const { data } = ctx.getImageData(0, 0, width, height);
  for (let i = 3; i < data.length; i += 4) if (data[i]! > MAX_INVISIBLE_ALPHA) return false;
  return true;
}

function clear(ctx: Ctx): void {
  ctx.save();
  ctx.resetTransform();
  ctx.clearRect(0, 0, ctx.canvas.width, ctx.canvas.height);
  ctx.restore();
}

/**
 * Returns the composition that a layer shows, or null if masks, distortions or colour corrections change the picture.
 */
function bareChild(layer: Layer, t: number): CompData | null {
  // Layers that show only one of the pictures in their composition are tested by drawing them.
  if (App.layerType(layer)?.shownInside) return null;
  const isBare = !layer.matte?.src && !Renderer.isHooked(layer) && Renderer.isPlain(layer, t);
  return isBare ? compIn(layer) : null;
}

/** Returns the pointer's position in the coordinates of the context. */
function pointerPosition(ctx: Ctx): Point {
  const { width, height } = ctx.canvas;
  const { x, y } = ctx
    .getTransform()
    .inverse()
    .transformPoint({ x: width / 2, y: height / 2 });
  return { x, y };
}

function paintsInside(ctx: Ctx, host: Layer, child: CompData, t: number): boolean {
  const { comp, layers } = child;
  const time = timeInside([host], t);
  const search = () => {
    ctx.save();
    ctx.transform(...Renderer.worldMatrix(host, t));
    ctx.translate(-comp.width / 2, -comp.height / 2);
    try {
      const { x, y } = pointerPosition(ctx);
      const isCut = x < 0 || y < 0 || x > comp.width || y > comp.height;
      if (isCut && !Renderer.isOpenFrame(child)) return false;
      return Renderer.within({ cur: comp === App.project.comp ? null : { comp, layers } }, () => {
        const plan = new Plan(comp, layers, time);
        return layers.some((layer) => isShown(layer, time) && paints(ctx, plan, layer));
      });
    } finally {
      ctx.restore();
    }
  };
  return Renderer.nest(host, comp.id, search) ?? false;
}

/**
 * Returns whether an effect moves the layer's pixels. The layer type's own `hit` test would look in the wrong place
 * then.
 */
const isMoved = (layer: Layer, t: number) =>
  Renderer.isHooked(layer) || !Renderer.isPlain(layer, t, MASKS_ORDER);

/** Returns whether the layer alone has visible pixels under the pointer. */
function paints(ctx: Ctx, plan: Plan, layer: Layer): boolean {
  const { t } = plan;
  const type = App.layerType(layer);
  if (
    !type?.draw ||
    plan.hidden.has(layer) ||
    Renderer.layerState(layer, t).opacity * 255 <= MAX_INVISIBLE_ALPHA
  )
    return false;
  if (Renderer.boxOn(ctx, layer, t) === null) return false;
  if (type.solid) {
    const { x, y } = pointerPosition(ctx);
    return isInFrame(layer, t, x, y);
  }
  if (type.hit && !isMoved(layer, t)) {
    const { x, y } = pointerPosition(ctx);
    if (!isInFrame(layer, t, x, y)) return false;
  }
  const child = bareChild(layer, t);
  if (child) return paintsInside(ctx, layer, child, t);
  Renderer.within({ plan }, () => Renderer.borrowing(() => plan.drawOne(ctx, layer), ctx));
  if (isEmpty(ctx)) return false;
  clear(ctx);
  return true;
}

/**
 * Wraps a test of a layer. If the test throws, the layer counts as not hit, and the layers below it can still be
 * found.
 */
const missOnError =
  (ask: (layer: Layer) => boolean) =>
  (layer: Layer): boolean => {
    try {
      return ask(layer);
    } catch (error) {
      reportOnce(`hit:${layer.id}`, `Lỗi khi chạm lớp "${layer.name}":`, error);
      return false;
    }
  };

/** Functions of the renderer that find the layer under the pointer. */
export const picking = {
  hitTest(x: number, y: number, t: number, takes: (layer: Layer) => boolean = () => true): Layer | null {
    for (const source of hitSources) {
      const hit = source.hit(x, y, t);
      if (hit !== undefined) return hit && takes(hit) ? hit : null;
    }
    const { comp, layers } = App.project;
    const offered = layers.filter(
      missOnError((layer) => isShown(layer, t) && !layer.locked && takes(layer) && hasArea(layer, t)),
    );
    const plan = new Plan(comp, layers, t);
    const painted = Renderer.borrowing(() => {
      const spot = newHitCanvas(x, y);
      const found = offered.find((layer) => {
        let hit = false;
        guarded(spot, layer, () => {
          hit = paints(spot, plan, layer);
        });
        return hit;
      });
      return found;
    });
    return painted ?? offered.find(missOnError((layer) => isInFrame(layer, t, x, y))) ?? null;
  },

  isOver(x: number, y: number, t: number): boolean {
    for (const source of hitSources) {
      const hit = source.hit(x, y, t);
      if (hit !== undefined) return hit !== null;
    }
    const isHit = (layer: Layer) =>
      isShown(layer, t) && !layer.locked && hasArea(layer, t) && isInFrame(layer, t, x, y);
    return App.project.layers.some(missOnError(isHit));
  },
} satisfies Partial<RendererApi>;
