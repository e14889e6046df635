import type { Layer } from "../../../../core/records";
import { openFrames } from "../../../../engine/renderer/api";
import { isFigurePart } from "../../../../model/project/figure-parts";
import { isSkel } from "../figure/find";
import { skelRefs } from "./companions";

const belongsToSkeleton = (layer: Layer): boolean =>
  isSkel(layer) || Boolean(layer.parent) || skelRefs(layer).length > 0 || isFigurePart(layer);

/**
 * The pictures of characters with a skeleton aren't cropped at the frame of their composition, because limbs may
 * reach beyond it. Compositions with other layers, such as a street with a character, are cropped as usual.
 */
openFrames.add({
  id: "skeletons",
  isOpen: ({ layers }) =>
    layers.some((layer) => isSkel(layer) || isFigurePart(layer)) && layers.every(belongsToSkeleton),
});
