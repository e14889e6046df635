import type { Layer } from "../../../../core/records";
import { openFrames } from "../../../../engine/renderer/api";
import { isFigurePart } from "../../../../model/project/figure-parts";
import { isSkel } from "../figure/find";
import { skelRefs } from "./companions";

const belongs = (layer: Layer): boolean =>
  isSkel(layer) || Boolean(layer.parent) || skelRefs(layer).length > 0 || isFigurePart(layer);

/** A figure on bones fills its composition and reaches beyond it; a street with one in it keeps its frame. */
openFrames.add({
  id: "skeletons",
  isOpen: ({ layers }) =>
    layers.some((layer) => isSkel(layer) || isFigurePart(layer)) && layers.every(belongs),
});
