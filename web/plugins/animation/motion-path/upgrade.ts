import { util } from "../../../core/util";
import { mend } from "../../../model/mend";
import { documentUpgrades } from "../../../model/project/api";
import { DEFAULTS } from "./follow";

documentUpgrades.add({
  id: "motion-path",
  run(comps) {
    for (const layer of comps.flatMap(({ layers }) => layers)) {
      if (!layer.motion) continue;
      if (util.isRecord(layer.motion)) mend(layer.motion, util.clone(DEFAULTS));
      else delete layer.motion;
    }
  },
});
