import { App } from "../../../core/app";
import type { CompData, Composition, Layer, LayerData } from "../../../core/records";
import { util } from "../../../core/util";
import { Inplace } from "../../inplace/api";
import type { MediaMeta } from "../../media-item";
import {
  documentSections,
  Project,
  type ProjectApi,
  type ProjectJSON,
  type SavedComp,
  type SavedLayer,
} from "../api";
import { compsInReach } from "../nesting";
import { keptSections, withAside } from "./aside";
import { copyShared } from "./kept";

type SaveLayer = (layer: Layer, comp: Composition) => SavedLayer;

const copied: SaveLayer = (layer) => Project._ser(layer);

/**
 * Returns a composition as it is stored in files. Layers whose types this program doesn't know are kept in `aside`
 * while the project is open; the file contains them among the other layers.
 */
export function savedComp({ comp, layers }: CompData, save = copied): SavedComp {
  const { aside, ...settings } = comp;
  const saved = layers.map((layer) => save(layer, comp));
  return { comp: util.clone(settings), layers: withAside(saved, aside) };
}

/**
 * Collects the data that features store in the document, such as the viewer's zoom positions. If one feature fails,
 * only its data are missing.
 */
function savedSections(): Record<string, unknown> {
  const saved: Record<string, unknown> = {};
  documentSections.each((section) => {
    const value = section.save();
    if (value !== undefined) saved[section.id] = value;
  });
  return saved;
}

/** Creates the saved document. The order of the keys must not change, because older versions may rely on it. */
function createDocument(save: SaveLayer, media: MediaMeta[]): ProjectJSON {
  const { rootId, nextLayerId, nextCompId, nav } = App.project;
  const root = savedComp(Project.getCompData(rootId) as CompData, save);
  const kept = compsInReach();
  return {
    format: "Selvaro",
    version: 3,
    savedAt: new Date().toISOString(),
    comp: root.comp,
    media,
    nextLayerId,
    nextCompId,
    rootId,
    layers: root.layers,
    ...savedSections(),
    comps: Project.storedComps()
      .filter(({ id }) => id !== rootId && kept.has(id))
      .map((data) => savedComp(data, save)),
    openPath: [...nav],
    ...keptSections(),
  };
}

/**
 * Separates the data that the layer's type saves in its own format (`own`) from the rest of the layer. While an edit
 * is running, `rt.settled` contains the layer as it was before, and this state is saved.
 */
function splitRecord(layer: Layer): { record: SavedLayer; own?: LayerData } {
  const settled = layer.rt?.settled ?? layer;
  const { rt: _, ...record } = settled;
  const own = App.layerType(layer)?.serialize?.(settled);
  return { record: { ...record, data: own ? {} : (record.data ?? {}) }, own };
}

/**
 * The layers as they were last saved, by composition id and layer id. Data that layer types save in their own format
 * is not included.
 */
let lastSavedLayers = new Map<string, SavedLayer>();

function sharedCopy(layer: Layer, { id }: Composition, seen = lastSavedLayers): SavedLayer {
  const { record, own } = splitRecord(layer);
  const place = `${id}/${layer.id}`;
  const kept = copyShared(record, lastSavedLayers.get(place));
  seen.set(place, kept);
  return own ? { ...kept, data: own } : kept;
}

/**
 * Returns the same document as `toJSON`, but with the given description of the media. Layers that haven't changed
 * since the last call are the same objects, so they must not be modified.
 */
export function sharedJSON(media: MediaMeta[]): ProjectJSON {
  const seen = new Map<string, SavedLayer>();
  const json = Inplace.asHost(() => createDocument((layer, comp) => sharedCopy(layer, comp, seen), media));
  lastSavedLayers = seen;
  return json;
}

/**
 * Copies the layers for the next save one by one, so that other work can be done in between. `sharedJSON` then only
 * copies layers that have changed since.
 */
export function* sharedLayers(): Iterable<{ compId: string; layer: SavedLayer }> {
  // `allComps` leaves out hidden compositions. These don't change, so their layers needn't be copied again.
  for (const { comp, layers } of Project.allComps())
    for (const layer of [...layers]) yield { compId: comp.id, layer: sharedCopy(layer, comp) };
}

export const saving = {
  _ser(layer: Layer): SavedLayer {
    const { record, own } = splitRecord(layer);
    const saved = util.clone(record);
    if (own) saved.data = own;
    return saved;
  },

  toJSON: (): ProjectJSON => Inplace.asHost(() => createDocument(copied, App.Media.toJSON())),
} satisfies Partial<ProjectApi>;
