import { layerTypes } from "../../../core/registry";
import { util } from "../../../core/util";
import type { LayerAside } from "../../comp";
import type { SavedLayer } from "../api";

export const isKnown = ({ type }: SavedLayer): boolean => layerTypes.has(type);

/** Returns the saved layers whose types are unknown; undefined if there are none. */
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

/**
 * Inserts the layers of unknown types again, each below the layer that was above it. If that layer is gone, they go
 * to the bottom.
 */
export function withAside(layers: readonly SavedLayer[], aside: readonly LayerAside[] = []): SavedLayer[] {
  const all = [...layers];
  for (const { layer, below } of aside) {
    const above = all.findIndex(({ id }) => id === below);
    all.splice(below === null ? 0 : above < 0 ? all.length : above + 1, 0, util.clone(layer));
  }
  return all;
}
