import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { refs } from "../../../model/refs";

/** A layer or group that may be attached to a bone. `s` is the id of the skeleton layer. */
interface Bound {
  bone?: { s?: string };
}

/**
 * Returns all records in a layer that may store a bone: the layer itself and, for a shape layer, its groups. The root
 * group has no record of its own; its bone is stored in `layer.data`.
 */
function recordsWithBone(layer: Layer): Bound[] {
  const boundLayer: Bound = layer as object;
  if (!App.Shape?.isShape(layer)) return [boundLayer];
  const { groups } = layer.data as { groups?: Record<string, Bound> };
  return [boundLayer, layer.data as Bound, ...Object.values(groups ?? {})];
}

refs.add({
  id: "skeleton",
  visit(layer, ref) {
    for (const part of recordsWithBone(layer)) {
      if (!part.bone?.s) continue;
      const s = ref("layer", part.bone.s, "anywhere");
      if (s) part.bone.s = s;
      else delete part.bone;
    }
  },
});
