/*
 * Converts the strokes recorded on a layer into the merged bitmap's coordinates, carrying the
 * layer's transform and opacity over into the stroke data itself.
 */
import { at } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import type { StrokeRecord } from "../../../layers/drawing/api";
import type { Frame } from "./frame";

const round = (v: number, digits: number) => Number(v.toFixed(digits));

/** Returns the layer's recorded strokes, converted for a bitmap that covers `frame`. */
export function strokesIn(frame: Frame, layer: Layer, t: number): StrokeRecord[] {
  const { w, h } = Renderer.layerSize(layer, t);
  const world = Renderer.worldMatrix(layer, t);
  const [a, b, c, d] = world;
  // A stroke has one width, so uneven stretching is averaged through the determinant: 2 times
  // across and 8 times down gives 16, and widths grow 4 times.
  const scale = Math.sqrt(Math.abs(a * d - b * c)) || 1;
  const { opacity } = Renderer.layerState(layer, t);
  const convertPoints = (p: readonly number[]) =>
    p.flatMap((x, i) => {
      // Coordinates lie flat as x, y pairs; each y was read with its x.
      if (i % 2) return [];
      const position = at(world, [x - w / 2, p[i + 1]! - h / 2]);
      return [round(position[0] - frame.x, 1), round(position[1] - frame.y, 1)];
    });
  return (layer.rt.strokeLog ?? []).map((stroke) => ({
    ...stroke,
    id: `${stroke.id}m`,
    w: round(stroke.w * scale, 1),
    a: round(util.clamp((stroke.a ?? 1) * opacity, 0.05, 1), 2),
    p: convertPoints(stroke.p),
  }));
}
