/**
 * Finds the media and nested compositions that copied layers show. They are copied too, so that the layers can be
 * pasted into another project.
 */

import { App } from "../../../core/app";
import type { CompData, Layer } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { unknownLayersIn } from "../../../model/comp";
import { displaySwitches } from "../../../model/layer";
import { Project, type SavedComp } from "../../../model/project/api";
import { savedComp } from "../../../model/project/format/save";
import { hostedComp } from "../../../model/project/nesting";
import { namedByAny } from "../../../model/ref-users";
import { takePictures } from "../../../projects/file/pictures";
import type { ShownByLayers } from "../layer-clipboard-api";

const layersOf = ({ comp, layers }: CompData): Layer[] => [...layers, ...unknownLayersIn(comp)];

/**
 * Returns the id of the nested composition that a layer shows. `hostedComp` only works for known types of layers. For
 * unknown types, for example from a newer version of the program, the id is read from the layer's data.
 */
export const shownCompId = (layer: Layer): string | null | undefined =>
  App.layerType(layer) ? hostedComp(layer) : layer.data.compId;

/**
 * Returns the compositions that the layers show, including nested ones. If the content of a composition was cut, also
 * returns the hidden copy from before the cut. `get`: returns a composition by its id, or null to skip it.
 */
export function compsShown<T extends Pick<SavedComp, "comp"> & { layers: readonly object[] }>(
  layers: readonly Layer[],
  get: (id: string) => T | null | undefined,
): Map<string, T> {
  const found = new Map<string, T>();
  const ids = layers.map(shownCompId);
  for (const id of ids) {
    const data = id && !found.has(id) && get(id);
    if (!id || !data) continue;
    found.set(id, data);
    ids.push(...(data.layers as Layer[]).map(shownCompId), data.comp.cut?.whole);
  }
  return found;
}

/**
 * Copies a composition for the clipboard. Random movements are computed from a layer's id, so each copied layer
 * stores its original id in `origin`.
 */
function copyOfComp(data: CompData): SavedComp {
  const saved = savedComp(data);
  for (const layer of saved.layers) {
    layer.origin ??= layer.id;
    for (const field of displaySwitches) delete layer[field];
  }
  return saved;
}

/** Copies compositions, with the pictures of their drawings as separate files. */
export function copyComps(all: Iterable<CompData>): Pick<ShownByLayers, "comps" | "pictures"> {
  const comps = [...all].map(copyOfComp);
  return { comps, pictures: takePictures({ comps }) };
}

/**
 * Returns the media and compositions that the layers show. Media are only referenced, because their files needn't be
 * copied.
 */
export function shownBy(layers: readonly Layer[]): ShownByLayers {
  const get = (id: string) => {
    const data = Project.getCompData(id);
    return data && { data, comp: data.comp, layers: layersOf(data) };
  };
  const inside = [...compsShown(layers, get).values()];
  const usedMediaIds = namedByAny([...layers, ...inside.flatMap(({ layers }) => layers)], "media");
  const media = Media.toJSON(true).filter(({ id }) => usedMediaIds.has(id));
  return {
    ...copyComps(inside.map(({ data }) => data)),
    media: media.map((meta) => ({ meta, file: Media.get(meta.id)?.file })),
  };
}
