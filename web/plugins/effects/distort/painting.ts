/*
 * Makes other parts of the app respect a layer's deformation. It converts points between the
 * deformed and the undeformed drawing, copies the deformation from layer to layer, and reports
 * which layers need a fixed size. Static values and keyframes both count for the last two.
 */
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { frameFollowers, pixelEffects, pointSteps } from "../../../layers/drawing/api";
import { copyAnimation } from "../../../model/anim/copying";
import { DistortWarp } from "../distort-api";
import { mayBeDeformed } from "./drawing";
import { mapping, nearZero, unmapped } from "./geometry";

/**
 * Converts the pointer's position on a deformed drawing layer into a position on the undeformed drawing, so that new
 * strokes appear under the pointer.
 */
pointSteps.add({
  id: "distort-warp",
  order: 10,
  toRest(layer, { x, y }, t) {
    const { w, h } = Renderer.layerSize(layer, t);
    if (!DistortWarp.needed(layer, t, { w, h })) return null;
    const [distort, warp] = [DistortWarp.value(layer, "distort", t), DistortWarp.value(layer, "warp", t)];
    // Drawing coordinates start at the layer's centre, mapping coordinates run from 0 to 1 across
    // the frame. With w = 200, x = 50 becomes 0.75, and (0.75 - 0.5) * 200 leads back to 50.
    const from = unmapped(distort, warp, [x / w + 0.5, y / h + 0.5]);
    return from && { x: (from[0] - 0.5) * w, y: (from[1] - 0.5) * h };
  },
  fromRest(layer, points, t) {
    const { w, h } = Renderer.layerSize(layer, t);
    if (!DistortWarp.needed(layer, t, { w, h })) return false;
    const map = mapping(DistortWarp.value(layer, "distort", t), DistortWarp.value(layer, "warp", t));
    // `points` holds x and y in turn and is overwritten in place. When the layer isn't deformed,
    // the method returns false earlier and leaves the list as it was.
    for (let i = 0; i < points.length; i += 2) {
      const [u, v] = map([points[i]! / w + 0.5, points[i + 1]! / h + 0.5]);
      points[i] = (u - 0.5) * w;
      points[i + 1] = (v - 0.5) * h;
    }
    return true;
  },
});

pixelEffects.add({
  id: "distort-warp",
  copy(from, to) {
    if (!mayBeDeformed(from)) return false;
    for (const id of ["distort", "warp"] as const) {
      // Cloned so that the two layers don't share one list of offsets.
      if (from[id]) to[id] = util.clone(from[id]);
      copyAnimation(from, to, id);
    }
    return true;
  },
});

frameFollowers.add({
  id: "distort-warp",
  order: 40,
  fields: ["distort", "warp"],
  // A single keyframe with offsets is enough, even if the static value is zero.
  needsFixedSize: (layer) =>
    (["distort", "warp"] as const).some((id) =>
      [layer[id], ...(layer.keys[id] ?? []).map(({ v }) => v)].some((value) => !nearZero(value as number[])),
    ),
});
