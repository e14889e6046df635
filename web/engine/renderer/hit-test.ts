import { App } from "../../core/app";
import type { Point } from "../../core/geometry";
import type { CompData, Layer } from "../../core/records";
import { compIn, timeInside } from "../../model/project/within";
import { hitSources, MASKS_ORDER, Renderer, type RendererApi } from "./api";
import { Plan } from "./plan";
import { guarded, reportOnce } from "./report";

type Ctx = CanvasRenderingContext2D;

/** How much of the screen around the pointer's tip, in pixels, is searched for paint. */
const SPOT = 5;
const LARGEST_SPOT = 48;
/** Less alpha than this, of 255, nobody sees. */
const FAINT = 10;
/** In square pixels. A layer scaled to nothing would lie under every point. */
const NO_AREA = 0.01;

const isShown = (layer: Layer, t: number) => layer.visible && Renderer.isActive(layer, t);

function hasArea(layer: Layer, t: number): boolean {
  const { w, h } = Renderer.layerSize(layer, t);
  const [a, b, c, d] = Renderer.worldMatrix(layer, t);
  return Math.abs((a * d - b * c) * w * h) > NO_AREA;
}

export function isInFrame(layer: Layer, t: number, x: number, y: number): boolean {
  const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(layer, t);
  const p = Renderer.toLocal(layer, t, x, y);
  const type = App.layerType(layer);
  if (type?.hit) return type.hit(layer, t, p.x, p.y);
  return Math.abs(p.x - cx) <= w / 2 && Math.abs(p.y - cy) <= h / 2;
}

/** A canvas as small as the pointer's tip. Its transform leads there from the composition that is searched. */
function spotAt(x: number, y: number): Ctx {
  const zoom = App.Viewer?.effZoom?.() || 1;
  // Never smaller than in the composition: to shrink a large picture well takes long.
  const scale = Math.max(1, zoom);
  const side = Math.min(LARGEST_SPOT, Math.ceil((SPOT * scale) / zoom));
  const ctx = Renderer.canvas(side, side, { read: true });
  ctx.setTransform(scale, 0, 0, scale, side / 2 - x * scale, side / 2 - y * scale);
  return ctx;
}

function isEmpty(ctx: Ctx): boolean {
  const { width, height } = ctx.canvas;
  const { data } = ctx.getImageData(0, 0, width, height);
  for (let i = 3; i < data.length; i += 4) if (data[i]! > FAINT) return false;
  return true;
}

function clear(ctx: Ctx): void {
  ctx.save();
  ctx.resetTransform();
  ctx.clearRect(0, 0, ctx.canvas.width, ctx.canvas.height);
  ctx.restore();
}

/** The composition that a layer shows as it is, with nothing that cuts, bends or colours it. */
function bareChild(layer: Layer, t: number): CompData | null {
  // One of several pictures is found by what is drawn.
  if (App.layerType(layer)?.shownInside) return null;
  const isBare = !layer.matte?.src && !Renderer.isHooked(layer) && Renderer.isPlain(layer, t);
  return isBare ? compIn(layer) : null;
}

/** The place under the pointer in the units of the context. */
function pointed(ctx: Ctx): Point {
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
      const { x, y } = pointed(ctx);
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

/** What the layer paints is seen elsewhere: its type can't tell what is hit. */
const isMoved = (layer: Layer, t: number) =>
  Renderer.isHooked(layer) || !Renderer.isPlain(layer, t, MASKS_ORDER);

/** Whether the layer alone leaves paint under the pointer. */
function paints(ctx: Ctx, plan: Plan, layer: Layer): boolean {
  const { t } = plan;
  const type = App.layerType(layer);
  if (!type?.draw || plan.hidden.has(layer) || Renderer.layerState(layer, t).opacity * 255 <= FAINT)
    return false;
  if (Renderer.boxOn(ctx, layer, t) === null) return false;
  if (type.solid) {
    const { x, y } = pointed(ctx);
    return isInFrame(layer, t, x, y);
  }
  if (type.hit && !isMoved(layer, t)) {
    const { x, y } = pointed(ctx);
    if (!isInFrame(layer, t, x, y)) return false;
  }
  const child = bareChild(layer, t);
  if (child) return paintsInside(ctx, layer, child, t);
  Renderer.within({ plan }, () => Renderer.borrowing(() => plan.drawOne(ctx, layer), ctx));
  if (isEmpty(ctx)) return false;
  clear(ctx);
  return true;
}

/** A layer that can't be asked is not there, and the others stay within reach. */
const asking =
  (ask: (layer: Layer) => boolean) =>
  (layer: Layer): boolean => {
    try {
      return ask(layer);
    } catch (error) {
      reportOnce(`hit:${layer.id}`, `Lỗi khi chạm lớp "${layer.name}":`, error);
      return false;
    }
  };

/** Picking by the pointer. */
export const picking = {
  hitTest(x: number, y: number, t: number, takes: (layer: Layer) => boolean = () => true): Layer | null {
    for (const source of hitSources) {
      const hit = source.hit(x, y, t);
      if (hit !== undefined) return hit && takes(hit) ? hit : null;
    }
    const { comp, layers } = App.project;
    const offered = layers.filter(
      asking((layer) => isShown(layer, t) && !layer.locked && takes(layer) && hasArea(layer, t)),
    );
    const plan = new Plan(comp, layers, t);
    const painted = Renderer.borrowing(() => {
      const spot = spotAt(x, y);
      const found = offered.find((layer) => {
        let hit = false;
        guarded(spot, layer, () => {
          hit = paints(spot, plan, layer);
        });
        return hit;
      });
      return found;
    });
    return painted ?? offered.find(asking((layer) => isInFrame(layer, t, x, y))) ?? null;
  },

  isOver(x: number, y: number, t: number): boolean {
    for (const source of hitSources) {
      const hit = source.hit(x, y, t);
      if (hit !== undefined) return hit !== null;
    }
    const isHit = (layer: Layer) =>
      isShown(layer, t) && !layer.locked && hasArea(layer, t) && isInFrame(layer, t, x, y);
    return App.project.layers.some(asking(isHit));
  },
} satisfies Partial<RendererApi>;
