import { util } from "../../../core/util";
import { mend } from "../../../model/mend";
import { documentUpgrades } from "../../../model/project/api";
import { refs } from "../../../model/refs";
import { isSwitch, type SwitchCompatItem, switchData } from "../switch-layer-api";

refs.add({
  id: "switch",
  visit(layer, ref) {
    if (!isSwitch(layer)) return;
    const { items } = switchData(layer);
    for (const item of (Array.isArray(items) ? items : []) as (Partial<SwitchCompatItem> | null)[]) {
      // Damaged files are asked for their references before they are mended.
      if (!util.isRecord(item)) continue;
      // A picture whose medium is gone keeps its number.
      if (item.mediaId) item.mediaId = ref("media", item.mediaId) ?? undefined;
      if (item.layerId) item.layerId = ref("layer", item.layerId, "anywhere") ?? undefined;
    }
  },
});

documentUpgrades.add({
  id: "switch",
  run(comps) {
    for (const layer of comps.flatMap(({ layers }) => layers).filter(isSwitch)) {
      const data = switchData(layer);
      mend(data, { w: 200, h: 200, index: 0 });
      data.items = Array.isArray(data.items) ? data.items.filter(util.isRecord) : [];
      for (const item of data.items) mend(item, { name: "" });
    }
  },
});
