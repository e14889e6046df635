import type { Composition, Layer } from "../../core/records";
import { type CompPlan, type LayerPass, planners, Renderer } from "./api";
import { guarded } from "./report";

type Ctx = CanvasRenderingContext2D;

export class Plan implements CompPlan {
  readonly hidden = new Set<Layer>();
  isApart = false;
  readonly #passes = new Map<Layer, LayerPass>();

  constructor(
    readonly comp: Composition,
    readonly layers: Layer[],
    readonly t: number,
  ) {
    planners.each((planner) => planner.plan(this));
  }

  around(layer: Layer, pass: LayerPass): void {
    const inner = this.#passes.get(layer);
    this.#passes.set(layer, inner ? (ctx, draw) => pass(ctx, (to) => inner(to, draw)) : pass);
  }

  draw(ctx: Ctx): void {
    const { layers, t } = this;
    for (let i = layers.length - 1; i >= 0; i--) {
      const layer = layers[i]!;
      if (layer.visible && Renderer.isActive(layer, t)) this.drawOne(ctx, layer);
    }
  }

  drawOne(ctx: Ctx, layer: Layer): void {
    const { comp, layers, t } = this;
    const draw = (to: Ctx) => {
      if (layer.matte?.src) Renderer.drawMatted(to, comp, layers, layer, t);
      else Renderer.drawLayer(to, layer, t);
    };
    const pass = this.#passes.get(layer);
    if (pass) guarded(ctx, layer, () => pass(ctx, draw));
    else draw(ctx);
  }
}
