import { refs } from "../../../model/refs";
import { dataOf, isAmplitude } from "./data";

refs.add({
  id: "amplitude-links",
  visit(layer, ref) {
    if (!layer.links) return;
    layer.links = layer.links.filter((link) => {
      if (!link.amp) return true;
      const amp = ref("layer", link.amp, "namesake");
      if (amp) link.amp = amp;
      return Boolean(amp);
    });
  },
});

/** The layer that was measured, for the waveform of its sound. It may be anywhere, or gone. */
refs.add({
  id: "amplitude-source",
  visit(layer, ref) {
    const data = dataOf(layer);
    if (isAmplitude(layer) && data.srcId) data.srcId = ref("layer", data.srcId, "anywhere") ?? undefined;
  },
});
