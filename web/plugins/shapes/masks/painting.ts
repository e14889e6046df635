/*
 * Keeps masks in step with layers whose bitmap is moved, enlarged or copied. Each change covers
 * both the mask's own fields and its keyframes, because either alone would leave the animation out
 * of place.
 */
import { util } from "../../../core/util";
import { frameFollowers, pixelEffects } from "../../../layers/drawing/api";
import { multiplyKeys, times } from "../../../layers/drawing/frame";
import { copyAnimation } from "../../../model/anim/copying";
import { transformed } from "../../../model/path/bezier";
import { Masks } from "../masks-api";

/** Keeps the masks of a drawing on the same part of the picture when its bitmap gets another size. */
frameFollowers.add({
  id: "masks",
  order: 30,
  saved: true,
  move(layer, { local: { x, y } }) {
    // Handles are offsets from their vertex, so a shift changes only the vertex positions.
    const move = (path: readonly number[]) => transformed(path, [1, 0, 0, 1, x, y]);
    for (const mask of Masks.list(layer)) {
      mask.path = move(mask.path);
      for (const key of layer.keys[Masks.prop(mask, "path")] ?? []) key.v = move(key.v as number[]);
    }
  },
  fields: ["masks"],
  enlarge(layer, factor) {
    for (const mask of Masks.list(layer)) {
      mask.path = times(mask.path, factor);
      // Feather and expansion are lengths and grow with the picture. Opacity is a percentage and
      // stays.
      mask.feather *= factor;
      mask.expansion *= factor;
      for (const field of ["path", "feather", "expansion"] as const)
        multiplyKeys(layer, Masks.prop(mask, field), factor);
    }
  },
});

pixelEffects.add({
  id: "masks",
  copy(from, to) {
    if (!from.masks?.length) return false;
    // The clones keep their ids, so the animation has the same property names on both layers.
    to.masks = util.clone(from.masks);
    for (const mask of to.masks)
      for (const [field] of Masks.FIELDS) copyAnimation(from, to, Masks.prop(mask, field));
    return true;
  },
});
