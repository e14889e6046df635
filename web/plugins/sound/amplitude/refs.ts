import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { mend } from "../../../model/mend";
import { documentUpgrades } from "../../../model/project/api";
import { refs } from "../../../model/refs";
import type { AmplitudeLink } from "../amplitude-api";
import { dataOf, isAmplitude } from "./data";

/** A link without effect. It replaces damaged links between a property and a sound. */
const EMPTY_LINK: AmplitudeLink = { prop: "", amp: "", min: 0, max: 0, thr: 0 };

refs.add({
  id: "amplitude-links",
  visit(layer, ref) {
    // Links from files haven't been checked yet and may be damaged.
    if (!Array.isArray(layer.links)) return;
    layer.links = layer.links.filter((link) => {
      if (!link?.amp) return true;
      const amp = ref("layer", link.amp, "namesake");
      if (amp) link.amp = amp;
      return Boolean(amp);
    });
  },
});

/**
 * Keeps an amplitude layer's reference to the layer whose sound was measured. The reference is needed to show the
 * waveform. The measured layer may be in any composition, or deleted.
 */
refs.add({
  id: "amplitude-source",
  visit(layer, ref) {
    const data = dataOf(layer);
    if (isAmplitude(layer) && data.srcId) data.srcId = ref("layer", data.srcId, "anywhere") ?? undefined;
  },
});

function mendLinks(layer: Layer): void {
  if (!Array.isArray(layer.links)) delete layer.links;
  else layer.links = layer.links.filter(util.isRecord).map((link) => mend(link as AmplitudeLink, EMPTY_LINK));
}

documentUpgrades.add({
  id: "amplitude",
  run(comps) {
    for (const layer of comps.flatMap(({ layers }) => layers)) {
      if (layer.links) mendLinks(layer);
      if (isAmplitude(layer)) mend(dataOf(layer), { fps: 30, duration: 0, values: "" });
    }
  },
});
