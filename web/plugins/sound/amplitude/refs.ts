import { refs } from "../../../model/refs";

declare module "../../../core/records" {
  interface Layer {
    /** Properties that follow the sound of an amplitude layer. */
    links?: { prop?: string; amp?: string }[];
  }
}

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
