import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { drawMesh, stillOf } from "../../../engine/mesh";
import { drawStages, Renderer } from "../../../engine/renderer/api";
import { reportFailure, reportOnce } from "../../../engine/renderer/report";
import { Anim } from "../../../model/anim/api";
import { isVisual } from "../../../model/layer";
import type { DistortWarpApi } from "../distort-api";
import { DistortWarp, type PropId } from "../distort-api";
import { distortCorners, ident8, ident18, mapping, nearZero } from "./geometry";
import { gridOf } from "./grid";

/** Maximum side in pixels of the picture that is deformed. */
const MAX_SIDE_PX = 2048;

/** Values of a layer that isn't deformed: offsets of its four corners, and of the nine points of a grid. */
const NO_OFFSETS = { distort: ident8(), warp: ident18() };
const IDS = ["distort", "warp"] as const;

const isUsed = (layer: Layer, id: PropId): boolean => Boolean(layer.keys[id]?.length) || !nearZero(layer[id]);

/**
 * Returns false if the layer is never deformed. This check runs for every layer in every frame, so it must be fast.
 */
export const mayBeDeformed = (layer: Layer): boolean =>
  IDS.some((id) => isUsed(layer, id) || layer.expr?.[id]?.on);

for (const [i, id] of IDS.entries()) {
  Anim.PROPS[id] = {
    label: ["Biến dạng", "Uốn lưới"][i]!,
    dim: NO_OFFSETS[id].length,
    def: NO_OFFSETS[id],
    reset: true,
    show: (layer, all) => isUsed(layer, id) || (all && isVisual(layer)),
  };
}

/**
 * Functions that evaluate and draw deformations of layers. `ident8` and `ident18` return the values of a layer that
 * isn't deformed: 8 or 18 zeros.
 */
export const deforming = {
  isVisual,
  ident8,
  ident18,
  nearZero,
  distortCorners,
  mapUV: (distort, warp, u, v) => mapping(distort, warp)([u, v]),

  value(layer, id, t = App.state.time) {
    const value = Anim.value(layer, id, t);
    return Array.isArray(value) && value.length ? value : NO_OFFSETS[id];
  },

  needed(layer, t, size) {
    if (!layer || !mayBeDeformed(layer) || !isVisual(layer)) return false;
    if (IDS.every((id) => nearZero(DistortWarp.value(layer, id, t)))) return false;
    const { w, h } = size ?? Renderer.layerSize(layer, t);
    return Boolean(w && h);
  },

  isIdentity: (layer, t) => !DistortWarp.needed(layer, t),

  draw(ctx, layer, t, size, content) {
    const { w, h, cx = 0, cy = 0, bleed = 0 } = size;
    const map = mapping(DistortWarp.value(layer, "distort", t), DistortWarp.value(layer, "warp", t));
    const { mesh, points } = gridOf(size);
    const now = points.flatMap((point) => {
      const [u, v] = map(point);
      return [cx + (u - 0.5) * w, cy + (v - 0.5) * h];
    });
    drawMesh(ctx, mesh, now, {
      width: mesh.width,
      height: mesh.height,
      longest: MAX_SIDE_PX,
      still: Renderer.isHooked(layer) ? undefined : stillOf(layer, t),
      draw(pen) {
        pen.translate(bleed + w / 2 - cx, bleed + h / 2 - cy);
        try {
          content(pen);
        } catch (error) {
          reportOnce(`distort:${layer.id}`, "[DistortWarp] raster", error);
          reportFailure(layer, error);
        }
      },
    });
  },
} satisfies Partial<DistortWarpApi>;

drawStages.add({
  id: "distort",
  order: 50,
  needed: ({ layer, t, size }) => DistortWarp.needed(layer, t, size),
  run: (ctx, { layer, t, size }, next) => DistortWarp.draw(ctx, layer, t, size, next),
  look: ({ layer, t }) => IDS.map((id) => DistortWarp.value(layer, id, t)),
});
