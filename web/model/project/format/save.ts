import { App } from "../../../core/app";
import type { CompData, Composition, Layer, LayerData } from "../../../core/records";
import { util } from "../../../core/util";
import { Inplace } from "../../inplace/api";
import {
  documentSections,
  Project,
  type ProjectApi,
  type ProjectJSON,
  type SavedComp,
  type SavedLayer,
} from "../api";
import { compsInReach } from "../nesting";
import { withAside } from "./aside";
import { keep } from "./kept";

type SaveLayer = (layer: Layer, comp: Composition) => SavedLayer;

const copied: SaveLayer = (layer) => Project._ser(layer);

/** The composition as files hold it. */
export function savedComp({ comp, layers }: CompData, save = copied): SavedComp {
  const { aside, ...settings } = comp;
  const saved = layers.map((layer) => save(layer, comp));
  return { comp: util.clone(settings), layers: withAside(saved, aside) };
}

/** A section that fails must not keep the user from saving the rest. */
function savedSections(): Record<string, unknown> {
  const saved: Record<string, unknown> = {};
  documentSections.each((section) => {
    const value = section.save();
    if (value !== undefined) saved[section.id] = value;
  });
  return saved;
}

/** The keys stand in the order in which every reader so far has met them. */
function written(save: SaveLayer): ProjectJSON {
  const { rootId, nextLayerId, nextCompId, nav } = App.project;
  const root = savedComp(Project.getCompData(rootId) as CompData, save);
  const kept = compsInReach();
  return {
    format: "Selvaro",
    version: 3,
    savedAt: new Date().toISOString(),
    comp: root.comp,
    media: App.Media.toJSON(),
    nextLayerId,
    nextCompId,
    rootId,
    layers: root.layers,
    ...savedSections(),
    comps: Project.allComps()
      .filter(({ id }) => id !== rootId && kept.has(id))
      .map((data) => savedComp(data, save)),
    openPath: [...nav],
  };
}

/** Some types save their data in a form of their own. */
function splitRecord(layer: Layer): { record: SavedLayer; own?: LayerData } {
  const settled = layer.rt?.settled ?? layer;
  const { rt: _, ...record } = settled;
  const own = App.layerType(layer)?.serialize?.(settled);
  return { record: { ...record, data: own ? {} : (record.data ?? {}) }, own };
}

/** Layers as they were saved last, without data that their types save, by their compositions and ids. */
let known = new Map<string, SavedLayer>();

function shared(layer: Layer, { id }: Composition, seen = known): SavedLayer {
  const { record, own } = splitRecord(layer);
  const place = `${id}/${layer.id}`;
  const kept = keep(record, known.get(place));
  seen.set(place, kept);
  return own ? { ...kept, data: own } : kept;
}

/**
 * The same document as `toJSON` answers, for those who only write it down: layers that have not changed since are the
 * same objects. Nobody may change them.
 */
export function sharedJSON(): ProjectJSON {
  const seen = new Map<string, SavedLayer>();
  const json = Inplace.asHost(() => written((layer, comp) => shared(layer, comp, seen)));
  known = seen;
  return json;
}

/** All layers as `sharedJSON` will answer them, one by one: then it has less to do. */
export function* sharedLayers(): Iterable<{ compId: string; layer: SavedLayer }> {
  for (const { comp, layers } of [...App.project.comps.values()])
    for (const layer of [...layers]) yield { compId: comp.id, layer: shared(layer, comp) };
}

export const saving = {
  _ser(layer: Layer): SavedLayer {
    const { record, own } = splitRecord(layer);
    const saved = util.clone(record);
    if (own) saved.data = own;
    return saved;
  },

  toJSON: (): ProjectJSON => Inplace.asHost(() => written(copied)),
} satisfies Partial<ProjectApi>;
