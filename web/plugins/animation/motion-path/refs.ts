import type { Layer } from "../../../core/records";
import { type NestedLayers, refs } from "../../../model/refs";
import "../motion-path-api";

/**
 * A layer can follow a path of another layer. If pre-composing moves only one of these two layers, adds a hidden copy
 * of the path's layer next to the layer that follows the path.
 */
function keepPaths({ moved, before, copy }: NestedLayers): void {
  const movedLayers = new Set(moved);
  const copies = new Map<Layer, Layer>();
  for (const layer of before) {
    const source = before.find(({ id }) => id === layer.motion?.src?.layerId);
    if (!source || movedLayers.has(source) === movedLayers.has(layer)) continue;
    const sourceCopy = copies.get(source) ?? copy(source, movedLayers.has(layer) ? "inside" : "outside");
    copies.set(source, sourceCopy);
    sourceCopy.visible = false;
    layer.motion!.src!.layerId = sourceCopy.id;
  }
}

refs.add({
  id: "motion-path",
  visit({ motion }, ref) {
    if (!motion?.src?.layerId) return;
    const layerId = ref("layer", motion.src.layerId);
    if (layerId) motion.src.layerId = layerId;
    else {
      motion.on = false;
      delete motion.src;
    }
  },
  nest: keepPaths,
});
