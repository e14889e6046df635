import { mend } from "../../../model/mend";
import { documentUpgrades } from "../../../model/project/api";
import type { PuppetPin } from "../puppet-api";
import { DEFAULTS } from "./pins";

const isPin = (pin: Partial<PuppetPin> | null) => typeof pin?.id === "string" && Array.isArray(pin.rest);

/**
 * Pins are points with which the user bends a layer's picture like a puppet. Repairs the pins in older or damaged
 * files, and removes invalid ones.
 */
documentUpgrades.add({
  id: "puppet",
  run(comps) {
    for (const layer of comps.flatMap(({ layers }) => layers)) {
      const { puppet } = layer;
      if (!puppet) continue;
      if (Array.isArray(puppet.pins)) {
        puppet.pins = puppet.pins.filter(isPin);
        for (const pin of puppet.pins) mend(pin, { pos: [...pin.rest] });
        mend(puppet, DEFAULTS);
      } else delete layer.puppet;
    }
  },
});
