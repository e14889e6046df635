import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { refs } from "../../../model/refs";

/** What hangs on a bone of the skeleton layer `s`. */
interface Bound {
  bone?: { s?: string };
}

/** The layer itself, and of a shape layer its root group and all others. */
function boundParts(layer: Layer): Bound[] {
  const own: Bound = layer as object;
  if (!App.Shape?.isShape(layer)) return [own];
  const { groups } = layer.data as { groups?: Record<string, Bound> };
  return [own, layer.data as Bound, ...Object.values(groups ?? {})];
}

refs.add({
  id: "skeleton",
  visit(layer, ref) {
    for (const part of boundParts(layer)) {
      if (!part.bone?.s) continue;
      const s = ref("layer", part.bone.s, "anywhere");
      if (s) part.bone.s = s;
      else delete part.bone;
    }
  },
});
