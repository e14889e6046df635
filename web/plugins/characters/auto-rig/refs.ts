import { refs } from "../../../model/refs";
import type { PartName } from "../auto-rig-api";

refs.add({
  id: "character",
  visit({ rig }, ref) {
    const { parts } = rig ?? {};
    if (!parts) return;
    for (const part of Object.keys(parts) as PartName[]) {
      const id = ref("layer", parts[part]!);
      // `ref` returns the new id of a copied layer, or null if the layer wasn't copied. In this case, the old id is
      // deleted, because it may belong to an unrelated layer in the project to which the character is copied.
      if (id) parts[part] = id;
      else delete parts[part];
    }
  },
  role: {
    has: ({ rig }) => Boolean(rig?.part),
    release(layer) {
      const { rig } = layer;
      delete layer.rig;
      return (to) => {
        to.rig = rig;
      };
    },
  },
  visitComp({ rig }, ref) {
    if (rig?.rootId) rig.rootId = ref("layer", rig.rootId);
  },
});
