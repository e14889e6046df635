import type { CompData, Layer } from "../../../core/records";
import { openFrames } from "../../../engine/renderer/api";
import { isFigurePart } from "../../../model/project/figure-parts";

const belongsToCharacter = (layer: Layer): boolean =>
  Boolean(layer.rig || layer.parent) || isFigurePart(layer);

/**
 * The pictures of characters aren't cropped at the frame of their composition, because raised hands reach beyond it.
 * Compositions with other layers, such as a street with a character, are cropped as usual.
 */
openFrames.add({
  id: "characters",
  isOpen: ({ comp, layers }: CompData) =>
    layers.some((layer) => layer.rig?.root || isFigurePart(layer)) &&
    (Boolean(comp.rig) || layers.every(belongsToCharacter)),
});
