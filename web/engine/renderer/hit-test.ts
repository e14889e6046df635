import { App } from "../../core/app";
import { OrderedList } from "../../core/ordered";
import type { Layer } from "../../core/records";
import { type HitSource, Renderer, type RendererApi } from "./api";

function isHit(layer: Layer, t: number, x: number, y: number): boolean {
  const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(layer, t);
  if (!w || !h) return false;
  const p = Renderer.toLocal(layer, t, x, y);
  const type = App.layerType(layer);
  if (type?.hit) return type.hit(layer, t, p.x, p.y);
  return Math.abs(p.x - cx) <= w / 2 && Math.abs(p.y - cy) <= h / 2;
}

/** Picking by the pointer. */
export const picking = {
  hits: new OrderedList<HitSource>("Chạm"),

  hitTest(x: number, y: number, t: number, takes: (layer: Layer) => boolean = () => true): Layer | null {
    for (const source of Renderer.hits) {
      const hit = source.hit(x, y, t);
      if (hit !== undefined) return hit && takes(hit) ? hit : null;
    }
    const pickable = (layer: Layer) => layer.visible && !layer.locked && Renderer.isActive(layer, t);
    const found = (layer: Layer) => pickable(layer) && isHit(layer, t, x, y) && takes(layer);
    return App.project.layers.find(found) ?? null;
  },
} satisfies Partial<RendererApi>;
