/*
 * Registers a document upgrade that filters each layer's mask list and then passes the remaining
 * masks to `mend` with default values.
 */
import { mend } from "../../../model/mend";
import { documentUpgrades } from "../../../model/project/api";
import type { Mask } from "../masks-api";

/**
 * `id` and `path` have no default, so a mask lacking either is dropped instead.
 */
const DEFAULTS: Omit<Mask, "id" | "path"> = {
  name: "Mặt nạ",
  mode: "add",
  inverted: false,
  closed: true,
  feather: 0,
  opacity: 100,
  expansion: 0,
};

/** Repairs masks from older or damaged files. Invalid ones are removed. */
documentUpgrades.add({
  id: "masks",
  run(comps) {
    for (const layer of comps.flatMap(({ layers }) => layers)) {
      if (!layer.masks) continue;
      const masks = Array.isArray(layer.masks) ? layer.masks : [];
      layer.masks = masks.filter((mask) => typeof mask?.id === "string" && Array.isArray(mask.path));
      for (const mask of layer.masks) mend(mask, DEFAULTS);
    }
  },
});
