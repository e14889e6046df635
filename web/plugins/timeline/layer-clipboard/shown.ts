/** What copied layers show, at any depth: it goes with them into projects that lack it. */

import { App } from "../../../core/app";
import type { CompData, Layer } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { asideIn } from "../../../model/comp";
import { layerLooks } from "../../../model/layer";
import { Project, type SavedComp } from "../../../model/project/api";
import { savedComp } from "../../../model/project/format/save";
import { hostedComp } from "../../../model/project/nesting";
import { namedByAny } from "../../../model/ref-users";
import { takePictures } from "../../../projects/file/pictures";
import type { ShownByLayers } from "../layer-clipboard-api";

const layersOf = ({ comp, layers }: CompData): Layer[] => [...layers, ...asideIn(comp)];

/** Also of a layer whose type is missing here. */
export const shownComp = (layer: Layer): string | null | undefined =>
  App.layerType(layer) ? hostedComp(layer) : layer.data.compId;

/** The compositions that the layers show, and those that are shown in these. `get` answers null where to stop. */
export function compsShown<T extends { layers: readonly object[] }>(
  layers: readonly Layer[],
  get: (id: string) => T | null | undefined,
): Map<string, T> {
  const found = new Map<string, T>();
  const left = [...layers];
  for (const layer of left) {
    const id = shownComp(layer);
    const data = id && !found.has(id) && get(id);
    if (!id || !data) continue;
    found.set(id, data);
    left.push(...(data.layers as Layer[]));
  }
  return found;
}

/** Random motions go on as they are, though the layers get other ids. */
function packed(data: CompData): SavedComp {
  const saved = savedComp(data);
  for (const layer of saved.layers) {
    layer.origin ??= layer.id;
    for (const field of layerLooks) delete layer[field];
  }
  return saved;
}

/** The compositions as they are now, with the pictures of their drawings as files beside them. */
export function pack(all: Iterable<CompData>): Pick<ShownByLayers, "comps" | "pictures"> {
  const comps = [...all].map(packed);
  return { comps, pictures: takePictures({ comps }) };
}

/** Films are no more than named: their files stay where they are. */
export function shownBy(layers: readonly Layer[]): ShownByLayers {
  const get = (id: string) => {
    const data = Project.getCompData(id);
    return data && { data, layers: layersOf(data) };
  };
  const inside = [...compsShown(layers, get).values()];
  const named = namedByAny([...layers, ...inside.flatMap(({ layers }) => layers)], "media");
  const media = Media.toJSON(true).filter(({ id }) => named.has(id));
  return {
    ...pack(inside.map(({ data }) => data)),
    media: media.map((meta) => ({ meta, file: Media.get(meta.id)?.file })),
  };
}
