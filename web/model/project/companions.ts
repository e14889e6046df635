import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { companionKinds, type ProjectApi } from "./api";

export const companions = {
  withCompanions(
    layers: readonly Layer[],
    all: readonly Layer[] = App.project.layers,
    { copied = false } = {},
  ): Layer[] {
    const known = new Set(all);
    const gathered = new Set(layers.filter((layer) => known.has(layer)));
    // Some layers must stay together, such as a skeleton and the layers attached to its bones. Each added layer may
    // need further ones, so repeat until no layer is added.
    for (let before = 0; gathered.size > before; ) {
      before = gathered.size;
      companionKinds.each((entry) => {
        if (copied && !entry.copied) return;
        for (const layer of entry.of(gathered, all)) if (known.has(layer)) gathered.add(layer);
      });
    }
    return all.filter((layer) => gathered.has(layer));
  },
} satisfies Partial<ProjectApi>;
