import { util } from "../../../core/util";
import { dropInvalid, mend } from "../../../model/mend";
import { documentUpgrades } from "../../../model/project/api";

/** Repairs expressions from damaged or older files. Invalid ones are removed. */
documentUpgrades.add({
  id: "expressions",
  run(comps) {
    for (const layer of comps.flatMap(({ layers }) => layers)) {
      if (!layer.expr) continue;
      const own = Object.entries(util.isRecord(layer.expr) ? layer.expr : {}).filter(([, one]) =>
        util.isRecord(one),
      );
      for (const [, one] of own)
        dropInvalid(mend(one, { on: false, text: "" }), { layers: {}, deleted: {}, comps: {} });
      layer.expr = Object.fromEntries(own);
    }
  },
});
