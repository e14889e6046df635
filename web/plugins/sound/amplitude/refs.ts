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
    // The data may come from an opened project file that hasn't been checked yet, so it may be damaged.
    if (!Array.isArray(layer.links)) return;
    layer.links = layer.links.filter((link) => {
      if (!link?.amp) return true;
      // `amp` is the id of the layer that stores the sound's loudness. If this layer wasn't copied too, "namesake"
      // looks for a layer with the same name.
      const amp = ref("layer", link.amp, "namesake");
      if (amp) link.amp = amp;
      return Boolean(amp);
    });
  },
});

/**
 * An amplitude layer stores the loudness of a sound, and the id of the layer that plays the sound (`srcId`). Copies
 * of the amplitude layer keep this id even in other compositions, because their waveform is drawn from the sound.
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
