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
 * While a project is open, layers whose types this program doesn't know are kept separately, in `aside`. Adds them to
 * the other layers for saving. Each is inserted right after the layer with the id `below`, or at the end if that
 * layer was deleted.
 */
export function withAside(layers: readonly SavedLayer[], aside: readonly LayerAside[] = []): SavedLayer[] {
  const all = [...layers];
  for (const { layer, below } of aside) {
    const above = all.findIndex(({ id }) => id === below);
    all.splice(below === null ? 0 : above < 0 ? all.length : above + 1, 0, util.clone(layer));
  }
  return all;
}
