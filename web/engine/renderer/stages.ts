import { App } from "../../core/app";
import type { LayerState } from "../../core/defs";
import type { Layer, LayerSize, Matrix } from "../../core/records";
import { drawHooks } from "../../core/registry";
import {
  type ContentPainter,
  drawStages,
  type LayerDraw,
  type LayerStage,
  Renderer,
  type RendererApi,
} from "./api";
import { guarded } from "./report";

type Ctx = CanvasRenderingContext2D;

const PLACE_ORDER = 30;
const CONTENT_ORDER = 60;

export class Draw implements LayerDraw {
  #state?: LayerState;
  #size?: LayerSize;
  #world?: Matrix;

  constructor(
    readonly layer: Layer,
    readonly t: number,
    /** Draws something else in place of the layer's own picture. */
    readonly content?: ContentPainter,
  ) {}

  get state(): LayerState {
    this.#state ??= Renderer.layerState(this.layer, this.t);
    return this.#state;
  }

  get size(): LayerSize {
    this.#size ??= Renderer.layerSize(this.layer, this.t);
    return this.#size;
  }

  get filled(): LayerSize {
    const { layer, t, size } = this;
    const box = App.layerType(layer)?.painted?.(layer, t);
    if (box === undefined) return size;
    if (!box) return { w: 0, h: 0 };
    const { x0, y0, x1, y1 } = box;
    return { w: x1 - x0, h: y1 - y0, cx: (x0 + x1) / 2, cy: (y0 + y1) / 2 };
  }

  get world(): Matrix {
    this.#world ??= Renderer.worldMatrix(this.layer, this.t, this.state);
    return this.#world;
  }
}

/** Pictures that are drawn at a smaller scale flicker with the lowest smoothing quality. */
const MIN_SCALE_FOR_LOW = 0.499;

/**
 * Returns the smoothing quality for a layer. Enlarged pictures look the same with the lowest quality, which takes a
 * third of the time. The light preview also uses the lowest quality for reduced pictures, unless they would flicker.
 *
 * A layer that shows other layers, such as mouth shapes, may draw these at a reduced size. So it keeps the smoothing of
 * the context.
 */
function smoothingQuality(ctx: Ctx, layer: Layer): ImageSmoothingQuality {
  const { a, b, c, d } = ctx.getTransform();
  const scale = Math.min(Math.hypot(a, b), Math.hypot(c, d));
  if (Renderer.purpose === "light") return scale < MIN_SCALE_FOR_LOW ? "medium" : "low";
  return scale < 1 || App.layerType(layer)?.hostsComp ? ctx.imageSmoothingQuality : "low";
}

drawStages.add({
  id: "place",
  order: PLACE_ORDER,
  run(ctx, { layer, state, world }, next) {
    ctx.save();
    // Multiply, because an outer layer may already have reduced the alpha.
    ctx.globalAlpha *= state.opacity;
    ctx.transform(...world);
    ctx.imageSmoothingQuality = smoothingQuality(ctx, layer);
    next(ctx);
    ctx.restore();
  },
  look: ({ state, world }) => ({ opacity: state.opacity, line: world.slice(0, 4), place: world.slice(4) }),
});

function paintsOnce(layer: Layer, t: number): boolean {
  const type = App.layerType(layer);
  return Boolean(type?.picture || type?.paintsOnce?.(layer, t));
}

drawStages.add({
  id: "content",
  order: CONTENT_ORDER,
  run(ctx, draw) {
    const { layer, t, size } = draw;
    const { content } = draw as Draw;
    if (content) content(ctx, size);
    else if (paintsOnce(layer, t)) Renderer.drawContent(ctx, layer, t, size);
    else {
      const reach = Renderer.isHooked(layer) ? undefined : size;
      Renderer.asOne(ctx, (whole) => Renderer.drawContent(whole, layer, t, size), reach);
    }
  },
});

function runFrom(index: number, list: readonly LayerStage[], ctx: Ctx, draw: Draw): void {
  const stage = list[index];
  if (stage?.needed?.(draw) === false) runFrom(index + 1, list, ctx, draw);
  else stage?.run(ctx, draw, (inner) => runFrom(index + 1, list, inner, draw));
}

function run(ctx: Ctx, draw: Draw, from: number): void {
  const list = drawStages.sorted();
  const first = list.findIndex(({ order }) => order >= from);
  guarded(ctx, draw.layer, () => draw.state.opacity > 0 && runFrom(first, list, ctx, draw));
}

function whiteBox(ctx: Ctx, { w, h, cx = 0, cy = 0 }: LayerSize): void {
  ctx.fillStyle = "#fff";
  ctx.fillRect(cx - w / 2, cy - h / 2, w, h);
}

const neededAfter = (after: number, draw: Draw): LayerStage[] =>
  drawStages
    .sorted()
    .filter((one) => one.order > after && one.order < CONTENT_ORDER && one.needed?.(draw) !== false);

/** Whether masks, colour correction, deformation or other steps apply to the layer's picture. */
export const hasEffects = (draw: LayerDraw): boolean =>
  drawStages.sorted().some(({ needed }) => needed?.(draw));

/**
 * Draws single layers, or only the area that they cover (`drawCoverage`), beginning with the step that applies the
 * layer's position (`PLACE_ORDER`).
 */
export const layerDrawing = {
  drawLayer(ctx: Ctx, layer: Layer, t: number): void {
    if (!App.layerType(layer)?.draw || Renderer.plan?.hidden.has(layer)) return;
    run(ctx, new Draw(layer, t), Number.NEGATIVE_INFINITY);
  },

  drawCoverage(ctx: Ctx, layer: Layer, t: number, content: ContentPainter = whiteBox): void {
    run(ctx, new Draw(layer, t, content), PLACE_ORDER);
  },

  isPlain: (layer: Layer, t: number, after = PLACE_ORDER): boolean =>
    !neededAfter(after, new Draw(layer, t)).length,

  looksOf(layer: Layer, t: number, after = PLACE_ORDER): unknown[] | null {
    const draw = new Draw(layer, t);
    const needed = neededAfter(after, draw);
    return needed.every(({ look }) => look) ? needed.map((stage) => stage.look!(draw)) : null;
  },

  isHooked: (layer: Layer): boolean => drawHooks.sorted().some(({ needed }) => needed?.(layer) !== false),

  drawContent(ctx: Ctx, layer: Layer, t: number, size = Renderer.layerSize(layer, t)): void {
    for (const hook of drawHooks.sorted()) {
      if (hook.needed?.(layer) !== false && hook.run(ctx, layer, t, size)) return;
    }
    App.layerType(layer)?.draw?.(ctx, layer, t, size);
  },
} satisfies Partial<RendererApi>;
