import { App } from "../../core/app";
import { type Box, overlap, union } from "../../core/box";
import { pointAt } from "../../core/geometry";
import type { CompData, Layer, LayerSize } from "../../core/records";
import { MASKS_ORDER, openFrames, Renderer, type RendererApi, type SeenPart } from "./api";
import { EFFECTS_EFFORT } from "./looks";
import { Plan } from "./plan";
import { Draw, hasEffects } from "./stages";

type Ctx = CanvasRenderingContext2D;

/** Tolerance in pixels: content that extends beyond the frame by less is a rounding error. */
const EDGE_TOLERANCE = 0.01;

/**
 * Returns the area in which a layer may paint, in coordinates of the composition that contains the layer. Returns
 * null if the layer paints nothing.
 *
 * Returns undefined if the area is unknown, because another module draws the layer (`isHooked`), or because effects
 * such as a deformation may paint beyond the layer's own picture.
 */
function reachOf(layer: Layer, t: number): Box | null | undefined {
  if (Renderer.isHooked(layer) || !Renderer.isPlain(layer, t, MASKS_ORDER)) return undefined;
  const { filled, world } = new Draw(layer, t);
  const { w, h, cx = 0, cy = 0, bleed = 0 } = filled;
  if (!w || !h) return null;
  const corners = [-1, 1].flatMap((i) =>
    [-1, 1].map((k) => pointAt(world, cx + i * (w / 2 + bleed), cy + k * (h / 2 + bleed))),
  );
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)];
  return { x0: Math.min(...xs), y0: Math.min(...ys), x1: Math.max(...xs), y1: Math.max(...ys) };
}

/**
 * Returns the area in which the layers of a composition may paint, even outside its frame; null if nowhere, undefined
 * if anywhere.
 */
function reachOfAll({ layers }: CompData, t: number): Box | null | undefined {
  let all: Box | null = null;
  for (const layer of layers) {
    if (!layer.visible || !Renderer.isActive(layer, t) || !App.layerType(layer)?.draw) continue;
    const reach = reachOf(layer, t);
    if (reach === undefined) return undefined;
    all = union(all, reach);
  }
  return all;
}

/**
 * Some nested compositions, such as characters, aren't cropped at their frame. If it is unknown how far their content
 * reaches, it is drawn up to this many frame widths and heights outside the frame.
 */
const OPEN_FRAME_REACH = 1;

const frameOf = ({ comp: { width, height } }: CompData, beyond = 0): Box => ({
  x0: -beyond * width,
  y0: -beyond * height,
  x1: (1 + beyond) * width,
  y1: (1 + beyond) * height,
});

const isWithin = (box: Box, frame: Box): boolean =>
  box.x0 >= frame.x0 - EDGE_TOLERANCE &&
  box.y0 >= frame.y0 - EDGE_TOLERANCE &&
  box.x1 <= frame.x1 + EDGE_TOLERANCE &&
  box.y1 <= frame.y1 + EDGE_TOLERANCE;

const sizeOf = ({ x0, y0, x1, y1 }: Box): LayerSize => ({
  w: x1 - x0,
  h: y1 - y0,
  cx: (x0 + x1) / 2,
  cy: (y0 + y1) / 2,
});

const inScope = <T>(child: CompData, work: () => T): T =>
  Renderer.within({ cur: child.comp === App.project.comp ? null : child }, work);

/**
 * When a nested composition is shifted, scaled or rotated, its layers are usually drawn one by one. If its still
 * layers cover at least this many times the area of its frame, all layers are first drawn into one picture, because
 * only this picture must then be scaled or rotated.
 */
const MIN_SCENE_AREA = 1.5;

function isScene({ comp, layers }: CompData, t: number): boolean {
  let area = 0;
  for (const layer of layers) {
    if (!layer.visible || !Renderer.isActive(layer, t) || !App.layerType(layer)?.isStill?.(layer)) continue;
    const draw = new Draw(layer, t);
    const { w, h } = draw.filled;
    const scale = Math.abs(layer.scale[0] * layer.scale[1]) / 1e4;
    area += w * h * scale * (hasEffects(draw) ? EFFECTS_EFFORT : 1);
  }
  return area >= MIN_SCENE_AREA * comp.width * comp.height;
}

/**
 * Whether the context draws without scaling or rotation and at a whole pixel. A composition then looks the same
 * whether it is drawn directly or copied from a separate canvas.
 */
function drawsOnWholePixels(ctx: Ctx): boolean {
  const { a, b, c, d, e, f } = ctx.getTransform();
  return a === 1 && !b && !c && d === 1 && Number.isInteger(e) && Number.isInteger(f);
}

function partOf(child: CompData, t: number): SeenPart {
  const frame = frameOf(child);
  const reach = inScope(child, () => reachOfAll(child, t));
  if (Renderer.isOpenFrame(child))
    return { box: reach === undefined ? frameOf(child, OPEN_FRAME_REACH) : reach, isCut: false };
  if (reach === null || (reach && isWithin(reach, frame))) return { box: reach, isCut: false };
  return { box: reach ? overlap(reach, frame) : frame, isCut: true };
}

/** Draws nested compositions, and determines which part of them is visible. */
export const nesting = {
  isOpenFrame: (child: CompData): boolean => Boolean(openFrames.first(({ isOpen }) => isOpen(child))),

  seenOf(child: CompData, t: number): SeenPart {
    const seen = Renderer.plan?.seen;
    const key = `${child.comp.id} ${t}`;
    const part = seen?.get(key) ?? partOf(child, t);
    seen?.set(key, part);
    return part;
  },

  drawNested(ctx: Ctx, child: CompData, t: number): void {
    const { comp, layers } = child;
    const { box, isCut: exceedsFrame } = Renderer.seenOf(child, t);
    if (!box) return;
    inScope(child, () => {
      const plan = new Plan(comp, layers, t);
      const isMoved = Renderer.purpose !== "light" && !drawsOnWholePixels(ctx);
      if (isMoved && !Renderer.isOpenFrame(child) && isScene(child, t)) {
        const own = Renderer.canvas(comp.width, comp.height);
        own.imageSmoothingQuality = "medium";
        Renderer.within({ plan }, () => plan.draw(own));
        ctx.drawImage(own.canvas, 0, 0);
        return;
      }
      const draw = (target: Ctx) => {
        target.save();
        // With the default quality, pictures that are drawn at less than half their size would flicker.
        target.imageSmoothingQuality = "medium";
        if (exceedsFrame) {
          target.beginPath();
          target.rect(0, 0, comp.width, comp.height);
          target.clip();
        }
        Renderer.within({ plan }, () => plan.draw(target));
        target.restore();
      };
      Renderer.asOne(ctx, draw, sizeOf(box), plan.isApart || ctx.globalAlpha < 1);
    });
  },
} satisfies Partial<RendererApi>;
