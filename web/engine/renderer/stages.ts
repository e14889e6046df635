import { App } from "../../core/app";
import type { LayerState } from "../../core/defs";
import { OrderedList } from "../../core/ordered";
import type { Layer, LayerSize, Matrix } from "../../core/records";
import { type LayerDraw, type LayerStage, Renderer, type RendererApi } from "./api";
import { guarded } from "./report";

type Ctx = CanvasRenderingContext2D;

class Draw implements LayerDraw {
  #state?: LayerState;
  #size?: LayerSize;
  #world?: Matrix;

  constructor(
    readonly layer: Layer,
    readonly t: number,
  ) {}

  get state(): LayerState {
    this.#state ??= Renderer.layerState(this.layer, this.t);
    return this.#state;
  }

  get size(): LayerSize {
    this.#size ??= Renderer.layerSize(this.layer, this.t);
    return this.#size;
  }

  get world(): Matrix {
    this.#world ??= Renderer.worldMatrix(this.layer, this.t, this.state);
    return this.#world;
  }
}

const stages = new OrderedList<LayerStage>("Renderer");

stages.add({
  id: "state",
  order: 30,
  run(ctx, draw, next) {
    if (draw.state.opacity > 0) next(ctx);
  },
});

stages.add({
  id: "place",
  order: 50,
  run(ctx, { layer, t, state, world, size }, next) {
    if (App.Masks?.active(layer)) {
      App.Masks.render(ctx, layer, t, state, world, size, next);
      return;
    }
    ctx.save();
    ctx.globalAlpha = state.opacity;
    ctx.transform(...world);
    next(ctx);
    ctx.restore();
  },
});

stages.add({
  id: "deform",
  order: 60,
  run(ctx, { layer, t, size }, next) {
    if (App.DistortWarp?.needed(layer, t, size)) App.DistortWarp.draw(ctx, layer, t, size, next);
    else next(ctx);
  },
});

stages.add({
  id: "content",
  order: 70,
  run(ctx, { layer, t, size }) {
    Renderer.drawContent(ctx, layer, t, size);
  },
});

function runFrom(index: number, list: readonly LayerStage[], ctx: Ctx, draw: LayerDraw): void {
  list[index]?.run(ctx, draw, (inner) => runFrom(index + 1, list, inner, draw));
}

/** The drawing of one layer. */
export const layerDrawing = {
  stages,

  drawLayer(ctx: Ctx, layer: Layer, t: number): void {
    if (!App.layerType(layer)?.draw) return;
    guarded(ctx, layer, () => runFrom(0, Renderer.stages.sorted(), ctx, new Draw(layer, t)));
  },

  drawContent(ctx: Ctx, layer: Layer, t: number, size = Renderer.layerSize(layer, t)): void {
    for (const hook of App.reg.drawHooks.sorted()) {
      if (hook.run(ctx, layer, t, size)) return;
    }
    App.layerType(layer)?.draw?.(ctx, layer, t, size);
  },
} satisfies Partial<RendererApi>;
