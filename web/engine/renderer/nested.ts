import { App } from "../../core/app";
import { type Box, overlap, union } from "../../core/box";
import { pointAt } from "../../core/geometry";
import type { CompData, Layer, LayerSize } from "../../core/records";
import { hasCard } from "../gpu";
import { MASKS_ORDER, openFrames, Renderer, type RendererApi, type SeenPart } from "./api";
import { Plan } from "./plan";
import { Draw } from "./stages";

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
function areaOfLayer(layer: Layer, t: number): Box | null | undefined {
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
function areaOfLayers({ layers }: CompData, t: number): Box | null | undefined {
  let all: Box | null = null;
  for (const layer of layers) {
    if (!layer.visible || !Renderer.isActive(layer, t) || !App.layerType(layer)?.draw) continue;
    const reach = areaOfLayer(layer, t);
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

const withComposition = <T>(child: CompData, work: () => T): T =>
  Renderer.within({ cur: child.comp === App.project.comp ? null : child }, work);

/**
 * The corners of a nested composition's picture lie on a grid, so that cached pictures can be used again. This is the
 * size of the grid's cells, in pixels of the composition. For strongly enlarged compositions, these are pixels of the
 * enlarged picture.
 */
const GRID_PX = 64;
/** The picture of a composition counts as large if it is enlarged more than this many times. */
const LARGE_SCALE = 4;
/**
 * The sides of large pictures are multiples of this many pixels. While a camera moves in, each frame needs a
 * slightly larger picture, which can then often be drawn on the canvas of the last one.
 */
const SIDE_STEP_PX = 256;
/**
 * A large picture may have at most this many times as many pixels as a square whose sides are as long as the longer
 * side of the canvas. This is enough for rotated compositions, even on a long and narrow canvas. Only compositions that
 * are strongly squeezed or skewed would need more, which would take too long.
 */
const MAX_CANVAS_SQUARES = 3;

/**
 * A nested composition is drawn into a picture of its own, and then onto `ctx`. Returns the scale of this picture.
 * Usually, it is at least the scale of `ctx`, so that the picture needn't be enlarged. Very large pictures are smaller,
 * because drawing them would take too long. `visible`: the area of the canvas, in coordinates of the composition.
 *
 * The scale should be a whole number. At other scales, the edge of a shape may lie in the middle of a pixel, and a dark
 * line appears between two shapes that touch there. Without a graphics card, whole numbers often take too long, so
 * halves and quarters are used too.
 */
function scaleOfPicture(ctx: Ctx, visible: Box): number {
  const { a, b, c, d } = ctx.getTransform();
  const scale = Math.max(Math.hypot(a, b), Math.hypot(c, d), 1e-3) - 1e-3;
  if (scale <= 1) return 2 ** Math.ceil(Math.log2(scale));
  const steps = hasCard() || scale > LARGE_SCALE ? 1 : scale > 2 ? 2 : 4;
  const { width, height } = ctx.canvas;
  const { w, h } = sizeOf(visible);
  // Frames that are seen only for a moment (`isBrief`) may be less sharp, to save time.
  const mayBeSoft = Renderer.isBrief && !hasCard();
  if (mayBeSoft && scale > LARGE_SCALE) Renderer.reportMissing("detail");
  const affordable = mayBeSoft
    ? LARGE_SCALE
    : Math.floor(Math.max(width, height) * Math.sqrt(MAX_CANVAS_SQUARES / (w * h)));
  return Math.min(Math.ceil(scale * steps) / steps, Math.max(LARGE_SCALE, affordable));
}

/** Returns the area of the canvas, in coordinates of the composition. */
function canvasArea(ctx: Ctx): Box {
  const { width, height } = ctx.canvas;
  const inverse = ctx.getTransform().inverse();
  const corners = [0, width].flatMap((x) => [0, height].map((y) => inverse.transformPoint({ x, y })));
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)];
  return { x0: Math.min(...xs), y0: Math.min(...ys), x1: Math.max(...xs), y1: Math.max(...ys) };
}

/** Draws the layers of a composition into one picture, which is then shifted, scaled or rotated as a whole. */
function drawAsPicture(ctx: Ctx, area: Box, draw: (ctx: Ctx) => void): void {
  const visible = canvasArea(ctx);
  const part = overlap(area, visible);
  if (!part) return;
  const scale = scaleOfPicture(ctx, visible);
  const step = scale > LARGE_SCALE ? Math.max(1, Math.floor(GRID_PX / scale)) : GRID_PX;
  const [x, y] = [part.x0, part.y0].map((v) => Math.floor(v / step) * step) as [number, number];
  const [w, h] = [part.x1 - x, part.y1 - y].map((v) => Math.ceil(v / step) * step) as [number, number];
  const unit = scale > LARGE_SCALE ? SIDE_STEP_PX : 1;
  const own = Renderer.canvas(Math.ceil((w * scale) / unit) * unit, Math.ceil((h * scale) / unit) * unit);
  own.setTransform(scale, 0, 0, scale, -x * scale, -y * scale);
  draw(own);
  ctx.save();
  // The picture is drawn at half its size or larger. For this, the fastest smoothing is good enough.
  ctx.imageSmoothingQuality = "low";
  ctx.drawImage(own.canvas, x, y, own.canvas.width / scale, own.canvas.height / scale);
  ctx.restore();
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
  const reach = withComposition(child, () => areaOfLayers(child, t));
  if (Renderer.isOpenFrame(child))
    return { box: reach === undefined ? frameOf(child, OPEN_FRAME_REACH) : reach, isCut: false };
  if (reach === null || (reach && isWithin(reach, frame))) return { box: reach, isCut: false };
  return { box: reach ? overlap(reach, frame) : frame, isCut: true };
}

/**
 * Draws nested compositions, and determines which part of them is visible. Usually, layers are cut off at the
 * composition's frame. If the frame is open (`isOpenFrame`), the parts outside it are visible too.
 */
export const nesting = {
  isOpenFrame: (child: CompData): boolean => Boolean(openFrames.first(({ isOpen }) => isOpen(child))),

  seenOf(child: CompData, t: number): SeenPart {
    const cachedParts = Renderer.plan?.seen;
    const key = `${child.comp.id} ${t}`;
    const part = cachedParts?.get(key) ?? partOf(child, t);
    cachedParts?.set(key, part);
    return part;
  },

  drawNested(ctx: Ctx, child: CompData, t: number): void {
    const { comp, layers } = child;
    const { box, isCut: exceedsFrame } = Renderer.seenOf(child, t);
    if (!box) return;
    withComposition(child, () => {
      const plan = new Plan(comp, layers, t);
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
      // A composition looks less or more sharp if it is first drawn into a picture of its own (`drawAsPicture`). So the
      // choice doesn't depend on how many of its layers are visible now. Otherwise, the sharpness would change during a
      // clip.
      const isMoved = Renderer.purpose !== "light" && !drawsOnWholePixels(ctx);
      if (isMoved && layers.length > 1) drawAsPicture(ctx, box, draw);
      else Renderer.asOne(ctx, draw, sizeOf(box), plan.isApart || ctx.globalAlpha < 1);
    });
  },
} satisfies Partial<RendererApi>;
