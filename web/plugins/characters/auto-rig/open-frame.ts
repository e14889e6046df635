import type { CompData, Layer } from "../../../core/records";
import { openFrames } from "../../../engine/renderer/api";
import { isFigurePart } from "../../../model/project/figure-parts";

const belongs = (layer: Layer): boolean => Boolean(layer.rig || layer.parent) || isFigurePart(layer);

/** Figures fill their compositions, and raise their hands above them. A street with a figure in it keeps its frame. */
openFrames.add({
  id: "characters",
  isOpen: ({ comp, layers }: CompData) =>
    layers.some((layer) => layer.rig?.root || isFigurePart(layer)) &&
    (Boolean(comp.rig) || layers.every(belongs)),
});
