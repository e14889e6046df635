import { App } from "../../../core/app";
import type { CompData, Composition, Layer } from "../../../core/records";
import { layerTypes } from "../../../core/registry";
import { util } from "../../../core/util";
import type { LayerAside } from "../../comp";
import { documentSections, type ProjectJSON, type SavedLayer } from "../api";

export const isKnown = ({ type }: Pick<Layer, "type">): boolean => layerTypes.has(type);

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

const OWN_SECTIONS = [
  "format",
  "version",
  "savedAt",
  "comp",
  "media",
  "nextLayerId",
  "nextCompId",
  "rootId",
  "layers",
  "comps",
  "openPath",
  "package",
];

let unknownSections: { mark?: symbol; sections: object } = { sections: {} };

/**
 * Call this when a document has been opened. Keeps its sections that this program doesn't know, because a newer version
 * or a missing feature has saved them.
 */
export function keepUnknownSections(json: ProjectJSON): void {
  const isUnknown = (id: string) => !OWN_SECTIONS.includes(id) && !documentSections.has(id);
  const sections = Object.fromEntries(Object.entries(json).filter(([id]) => isUnknown(id)));
  unknownSections = { mark: App.project.mark, sections };
}

/** Returns the unknown sections of the open document, to be saved with it. */
export const keptSections = (): object =>
  unknownSections.mark === App.project.mark ? unknownSections.sections : {};

/**
 * Inserts the layers `aside`, whose types this program doesn't know. Each one is inserted directly below the layer
 * whose id is in its field `below`: at the top if this field is null, or at the bottom if the layer above was deleted.
 */
function merge<T extends { id: string }>(
  layers: readonly T[],
  aside: readonly LayerAside[],
  read: (layer: LayerAside["layer"]) => T,
): T[] {
  const all = [...layers];
  for (const { layer, below } of aside) {
    const upperIndex = all.findIndex(({ id }) => id === below);
    all.splice(below === null ? 0 : upperIndex < 0 ? all.length : upperIndex + 1, 0, read(layer));
  }
  return all;
}

/**
 * While a project is open, layers whose types this program doesn't know are kept separately, in `aside`. Adds them to
 * the other layers for saving.
 */
export const withAside = (layers: readonly SavedLayer[], aside: readonly LayerAside[] = []): SavedLayer[] =>
  merge(layers, aside, util.clone);

/** Returns all layers of a composition in their order, including those whose types this program doesn't know. */
export const allLayersIn = ({ comp, layers }: CompData): readonly Layer[] =>
  comp.aside?.length ? merge(layers, comp.aside, (layer) => layer as Layer) : layers;

/**
 * Removes layers from `comp.aside`, which contains the layers of unknown types. The remaining ones may have lost the
 * layer above them, whose id is in their field `below`, so this field is updated. `before`: all layers before the
 * removal.
 */
export function removeAside(comp: Composition, ids: readonly string[], before: readonly Layer[]): void {
  if (!comp.aside) return;
  const remaining = before.filter(({ id }) => !ids.includes(id));
  comp.aside = comp.aside
    .filter(({ layer }) => !ids.includes(layer.id))
    .map(({ layer }) => ({
      layer,
      below: remaining[remaining.findIndex(({ id }) => id === layer.id) - 1]?.id ?? null,
    }));
}
