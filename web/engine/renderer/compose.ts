import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import { Inplace } from "../../model/inplace/api";
import { Engine } from "../playback/api";
import { Renderer, type RendererApi, type RenderOptions } from "./api";
import { forgetMoved } from "./moving";
import { Plan } from "./plan";

type Ctx = CanvasRenderingContext2D;

/** Asks the viewer to draw a new frame (`request`), and draws whole compositions. */
export const composing = {
  request(change): void {
    if (!change) forgetMoved();
    if (!Engine) return;
    // `_dirty` tells what the next frame must redraw: a single changed part, or everything (`true`). If different parts
    // have changed since the last frame, everything is redrawn.
    const isOnlyChange = !Engine._dirty || Engine._dirty === change;
    Engine._dirty = (isOnlyChange && change) || true;
  },

  render(ctx: Ctx, t: number, options?: RenderOptions): void {
    const { comp, layers } = Inplace.hostData();
    const purpose = (options?.scale ?? 1) < 1 ? "light" : Renderer.purpose;
    Renderer.within({ purpose }, () => Renderer.renderComp(ctx, comp, layers, Inplace.hostTime(t), options));
  },

  renderComp(ctx: Ctx, comp: Composition, layers: Layer[], t: number, options: RenderOptions = {}): void {
    const cur = comp === App.project.comp ? null : { comp, layers };
    Renderer.within({ cur }, () => Renderer._renderComp(ctx, comp, layers, t, options));
  },

  shownIn(comp: Composition, layers: Layer[], t: number): ReadonlySet<Layer> {
    const { hidden } = new Plan(comp, layers, t);
    return new Set(layers.filter((layer) => layer.visible !== false && !hidden.has(layer)));
  },

  drawAlone(ctx: Ctx, comp: Composition, layers: Layer[], layer: Layer, t: number): void {
    const cur = comp === App.project.comp && layers === App.project.layers ? null : { comp, layers };
    Renderer.within({ cur }, () => {
      const plan = new Plan(comp, layers, t);
      plan.hidden.delete(layer);
      Renderer.within({ plan }, () => plan.drawOne(ctx, layer));
    });
  },

  _renderComp(ctx: Ctx, comp: Composition, layers: Layer[], t: number, options: RenderOptions): void {
    const { scale = 1, at = { x: 0, y: 0 } } = options;
    ctx.save();
    try {
      ctx.setTransform(scale, 0, 0, scale, -at.x, -at.y);
      ctx.globalAlpha = 1;
      ctx.globalCompositeOperation = "source-over";
      // With the default quality, pictures that are drawn at less than half their size would flicker.
      ctx.imageSmoothingQuality = "medium";
      ctx.fillStyle = comp.bg;
      if (options.transparent) ctx.clearRect(0, 0, comp.width, comp.height);
      else ctx.fillRect(0, 0, comp.width, comp.height);
      const plan = new Plan(comp, layers, t);
      Renderer.within({ plan }, () => plan.draw(ctx));
    } finally {
      ctx.restore();
    }
  },
} satisfies Partial<RendererApi>;
