import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import type { StrokeRecord } from "../../../layers/drawing/api";
import type { Frame } from "./frame";

const round = (v: number, digits: number) => Number(v.toFixed(digits));

/** The layer's strokes where they lie in a bitmap that covers `frame`. */
export function strokesIn(frame: Frame, layer: Layer, t: number): StrokeRecord[] {
  const { w, h } = Renderer.layerSize(layer, t);
  const [a, b, c, d, e, f] = Renderer.worldMatrix(layer, t);
  const scale = Math.sqrt(Math.abs(a * d - b * c)) || 1;
  const { opacity } = Renderer.layerState(layer, t);
  const move = (p: readonly number[]) =>
    p.flatMap((x, i) => {
      if (i % 2) return [];
      const [u, v] = [x - w / 2, p[i + 1]! - h / 2];
      return [round(a * u + c * v + e - frame.x, 1), round(b * u + d * v + f - frame.y, 1)];
    });
  return (layer.rt.strokeLog ?? []).map((stroke) => ({
    ...stroke,
    id: `${stroke.id}m`,
    w: round(stroke.w * scale, 1),
    a: round(App.util.clamp((stroke.a ?? 1) * opacity, 0.05, 1), 2),
    p: move(stroke.p),
  }));
}
