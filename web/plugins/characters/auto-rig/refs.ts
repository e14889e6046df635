import { refs } from "../../../model/refs";
import type { PartName } from "../auto-rig-api";

refs.add({
  id: "character",
  visit({ rig }, ref) {
    const { parts } = rig ?? {};
    if (!parts) return;
    for (const part of Object.keys(parts) as PartName[]) {
      const id = ref("layer", parts[part]!);
      // In the new project, the old id may belong to an unrelated layer.
      if (id) parts[part] = id;
      else delete parts[part];
    }
  },
  visitComp({ rig }, ref) {
    if (rig?.rootId) rig.rootId = ref("layer", rig.rootId);
  },
});
