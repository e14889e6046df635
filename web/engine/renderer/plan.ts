/*
 * Draws the layers of one composition at one time. While a plan is created, the planners may hide
 * layers or put passes around them; `draw` then paints the visible, active layers from the end of
 * the list to its start, each through its passes.
 */
import type { Composition, Layer } from "../../core/records";
import { type LayerPass, planners, Renderer, type SeenPart } from "./api";
import type { LayerSource } from "./looks";
import { drawMoved } from "./moving";
import { guarded } from "./report";
import { drawLowestLayers } from "./still";

type Ctx = CanvasRenderingContext2D;

export class Plan implements LayerSource {
  readonly hidden = new Set<Layer>();
  readonly seen = new Map<string, SeenPart>();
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
    // The pass added last lies outermost: after A and then B, B runs first, and the `draw` it
    // receives runs A, which in turn draws the layer.
    this.#passes.set(layer, inner ? (ctx, draw) => pass(ctx, (to) => inner(to, draw)) : pass);
  }

  hasCustomDrawing = (layer: Layer): boolean => this.#passes.has(layer);

  draw(ctx: Ctx): void {
    const { layers, t } = this;
    const shown = layers.filter((layer) => layer.visible && Renderer.isActive(layer, t)).reverse();
    // The lowest layers may already be drawn together, so the loop starts after them.
    if (Renderer.isMoving) drawMoved(ctx, this, shown);
    else for (const layer of shown.slice(drawLowestLayers(ctx, this, shown))) this.drawOne(ctx, layer);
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
