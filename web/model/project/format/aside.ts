import { layerTypes } from "../../../core/registry";
import { util } from "../../../core/util";
import type { LayerAside } from "../../comp";
import type { SavedLayer } from "../api";

export const isKnown = ({ type }: SavedLayer): boolean => layerTypes.has(type);

/** Those of the saved layers that can't be opened; undefined when there are none. */
export function asideOf(saved: readonly SavedLayer[] = []): LayerAside[] | undefined {
  const all = saved.map((layer, i) => ({ layer, below: saved[i - 1]?.id ?? null }));
  const aside = all
    .filter(({ layer }) => !isKnown(layer))
    .map(({ layer, below }) => ({
      layer: { ...layer, data: layer.data ?? {}, keys: layer.keys ?? {} },
      below,
    }));
  return aside.length ? aside : undefined;
}

/** Puts the layers that were set aside back under the layer that they stood under, or else at the bottom. */
export function withAside(layers: readonly SavedLayer[], aside: readonly LayerAside[] = []): SavedLayer[] {
  const all = [...layers];
  for (const { layer, below } of aside) {
    const above = all.findIndex(({ id }) => id === below);
    all.splice(below === null ? 0 : above < 0 ? all.length : above + 1, 0, util.clone(layer));
  }
  return all;
}
