import { Renderer } from "../../../engine/renderer/api";
import { frameFollowers, pointSteps } from "../../../layers/drawing/api";
import { DistortWarp } from "../distort-api";
import { nearZero, origin } from "./geometry";

/** Strokes land under the pen, also on a distorted drawing. */
pointSteps.add({
  id: "distort-warp",
  order: 10,
  toRest(layer, { x, y }, t) {
    const { w, h } = Renderer.layerSize(layer, t);
    if (!DistortWarp.needed(layer, t, { w, h })) return null;
    const [distort, warp] = [DistortWarp.value(layer, "distort", t), DistortWarp.value(layer, "warp", t)];
    const from = origin(distort, warp, [x / w + 0.5, y / h + 0.5]);
    return from && { x: (from[0] - 0.5) * w, y: (from[1] - 0.5) * h };
  },
});

frameFollowers.add({
  id: "distort-warp",
  order: 40,
  holds: (layer) =>
    (["distort", "warp"] as const).some((id) =>
      [layer[id], ...(layer.keys[id] ?? []).map(({ v }) => v)].some((value) => !nearZero(value as number[])),
    ),
});
