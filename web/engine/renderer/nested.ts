import { App } from "../../core/app";
import { type Box, overlap, union } from "../../core/box";
import { pointAt } from "../../core/geometry";
import type { CompData, Layer, LayerSize } from "../../core/records";
import { MASKS, openFrames, Renderer, type RendererApi, type SeenPart } from "./api";
import { WORKED_ON } from "./looks";
import { Plan } from "./plan";
import { Draw, isWorkedOn } from "./stages";

type Ctx = CanvasRenderingContext2D;

/** What ends on the edge of the frame by mere rounding doesn't reach beyond it. */
const EDGE = 0.01;

/** Where in its composition a layer may paint; null: nowhere, undefined: anywhere. */
function reachOf(layer: Layer, t: number): Box | null | undefined {
  if (Renderer.isHooked(layer) || !Renderer.isPlain(layer, t, MASKS)) return undefined;
  const { filled, world } = new Draw(layer, t);
  const { w, h, cx = 0, cy = 0, bleed = 0 } = filled;
  if (!w || !h) return null;
  const corners = [-1, 1].flatMap((i) =>
    [-1, 1].map((k) => pointAt(world, cx + i * (w / 2 + bleed), cy + k * (h / 2 + bleed))),
  );
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)];
  return { x0: Math.min(...xs), y0: Math.min(...ys), x1: Math.max(...xs), y1: Math.max(...ys) };
}

/** Where the layers of a composition may paint, its frame left aside; null: nowhere, undefined: anywhere. */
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

/** What lies in an open frame may be anywhere: so many frames to each side are looked at. */
const FAR = 1;

const frameOf = ({ comp: { width, height } }: CompData, beyond = 0): Box => ({
  x0: -beyond * width,
  y0: -beyond * height,
  x1: (1 + beyond) * width,
  y1: (1 + beyond) * height,
});

const isWithin = (box: Box, frame: Box): boolean =>
  box.x0 >= frame.x0 - EDGE &&
  box.y0 >= frame.y0 - EDGE &&
  box.x1 <= frame.x1 + EDGE &&
  box.y1 <= frame.y1 + EDGE;

const sizeOf = ({ x0, y0, x1, y1 }: Box): LayerSize => ({
  w: x1 - x0,
  h: y1 - y0,
  cx: (x0 + x1) / 2,
  cy: (y0 + y1) / 2,
});

const inScope = <T>(child: CompData, work: () => T): T =>
  Renderer.within({ cur: child.comp === App.project.comp ? null : child }, work);

/** Still pictures that fill a frame so many times are put together in its own size first, and move as one. */
const SCENE = 1.5;

function isScene({ comp, layers }: CompData, t: number): boolean {
  let area = 0;
  for (const layer of layers) {
    if (!layer.visible || !Renderer.isActive(layer, t) || !App.layerType(layer)?.isStill?.(layer)) continue;
    const draw = new Draw(layer, t);
    const { w, h } = draw.filled;
    const scale = Math.abs(layer.scale[0] * layer.scale[1]) / 1e4;
    area += w * h * scale * (isWorkedOn(draw) ? WORKED_ON : 1);
  }
  return area >= SCENE * comp.width * comp.height;
}

/** Pixels fall on pixels: it makes no difference in which of two pictures something is drawn. */
function isOnPixels(ctx: Ctx): boolean {
  const { a, b, c, d, e, f } = ctx.getTransform();
  return a === 1 && !b && !c && d === 1 && Number.isInteger(e) && Number.isInteger(f);
}

function partOf(child: CompData, t: number): SeenPart {
  const frame = frameOf(child);
  const reach = inScope(child, () => reachOfAll(child, t));
  if (Renderer.isOpenFrame(child))
    return { box: reach === undefined ? frameOf(child, FAR) : reach, isCut: false };
  if (reach === null || (reach && isWithin(reach, frame))) return { box: reach, isCut: false };
  return { box: reach ? overlap(reach, frame) : frame, isCut: true };
}

/** Compositions as parts of another one's picture. */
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
    const { box, isCut } = Renderer.seenOf(child, t);
    if (!box) return;
    inScope(child, () => {
      const plan = new Plan(comp, layers, t);
      const isMoved = Renderer.purpose !== "light" && !isOnPixels(ctx);
      if (isMoved && !Renderer.isOpenFrame(child) && isScene(child, t)) {
        const own = Renderer.canvas(comp.width, comp.height);
        own.imageSmoothingQuality = "medium";
        Renderer.within({ plan }, () => plan.draw(own));
        ctx.drawImage(own.canvas, 0, 0);
        return;
      }
      const draw = (whole: Ctx) => {
        whole.save();
        // Pictures drawn at less than half their size would flicker with the default.
        whole.imageSmoothingQuality = "medium";
        if (isCut) {
          whole.beginPath();
          whole.rect(0, 0, comp.width, comp.height);
          whole.clip();
        }
        Renderer.within({ plan }, () => plan.draw(whole));
        whole.restore();
      };
      Renderer.asOne(ctx, draw, sizeOf(box), plan.isApart || ctx.globalAlpha < 1);
    });
  },
} satisfies Partial<RendererApi>;
