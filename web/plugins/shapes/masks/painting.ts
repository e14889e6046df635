import { util } from "../../../core/util";
import { frameFollowers, pixelEffects } from "../../../layers/drawing/api";
import { copyAnimation } from "../../../model/anim/copying";
import { transformed } from "../../../model/path/bezier";
import { Masks } from "../masks-api";

/** Moves the masks of a drawing when its bitmap is enlarged, so that they stay on the same part of the picture. */
frameFollowers.add({
  id: "masks",
  order: 30,
  saved: true,
  move(layer, { local: { x, y } }) {
    const move = (path: readonly number[]) => transformed(path, [1, 0, 0, 1, x, y]);
    for (const mask of Masks.list(layer)) {
      mask.path = move(mask.path);
      for (const key of layer.keys[Masks.prop(mask, "path")] ?? []) key.v = move(key.v as number[]);
    }
  },
});

pixelEffects.add({
  id: "masks",
  copy(from, to) {
    if (!from.masks?.length) return false;
    to.masks = util.clone(from.masks);
    for (const mask of to.masks)
      for (const [field] of Masks.FIELDS) copyAnimation(from, to, Masks.prop(mask, field));
    return true;
  },
});
