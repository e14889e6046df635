import { App } from "../../core/app";
import type { CompData } from "../../core/records";
import { util } from "../../core/util";
import { unknownLayersIn } from "../comp";
import { ORIGIN_MARK } from "../pieces";
import { type CopiedLayers, relateCopies } from "../refs";
import { Tracks } from "../tracks/api";
import { Project, type ProjectApi, type SavedComp, type SavedLayer } from "./api";
import { asideOf } from "./format/aside";
import { startLayers } from "./format/snapshot";
import { idsForCopies } from "./ids";

type Ids = Map<string, string>;

/** Layers of one composition that are being imported. */
interface IncomingComp extends CompData {
  /** Maps the layers' ids in the imported file to their new ids. */
  ids: Ids;
}

/**
 * Maps a layer's or composition's old id to the new one, unless the old id is already in the table. Older files may
 * contain an id twice; references then mean the first one.
 */
function addId(ids: Ids, from: string, to: string): void {
  if (!ids.has(from)) ids.set(from, to);
}

function renumber(layers: readonly SavedLayer[]): Ids {
  const ids: Ids = new Map();
  const newIds = idsForCopies(layers);
  for (const layer of layers) {
    const newLayerId = newIds.get(layer)!;
    addId(ids, layer.id, newLayerId);
    layer.id = newLayerId;
  }
  return ids;
}

/**
 * A cut removes layers from a composition. If the user lengthens the composition again, these layers are restored from
 * a hidden copy. Layers of the composition and of this copy correspond to each other if they have the same `origin`. So
 * imported layers keep their `origin`, although they get new ids. A mark, which is different for each import, is added to
 * it, because layers of this project may have the same ids as those of the other one.
 */
function markOrigins(comps: readonly SavedComp[], mark: string): void {
  for (const { comp, layers = [] } of comps) {
    for (const layer of layers) {
      if (comp.cut || comp.hidden) layer.origin ??= layer.id;
      if (layer.origin) layer.origin += ORIGIN_MARK + mark;
    }
  }
}

/** Prepares a composition for the import. Layers of unknown types get new ids too, and are stored in `aside`. */
function prepareComp({ comp, layers = [] }: SavedComp, id: string): IncomingComp {
  const ids = renumber(layers);
  // The imported layers may already contain ids of timeline rows (`row`), even if the file doesn't contain the number
  // for the next new row (`nextRow`). New rows must not get an existing id.
  const row = Math.max(0, ...layers.map((layer) => Project.idNum(layer.row ?? "")));
  const nextRow = Math.max(comp.nextRow ?? 1, row + 1);
  const settings = { ...Project.adoptComp(comp), id, nextRow, aside: asideOf(layers) };
  return { comp: settings, layers: Project.adoptLayers(layers), ids };
}

/**
 * Prepares the layers of an imported composition for display and playback. Layers without a timeline row get one; all
 * others stay on their rows (`soft`).
 */
function startComp({ comp, layers }: CompData): void {
  Project.withComp(comp.id, () => {
    startLayers(layers, comp);
    Tracks.normalize(layers, comp, { soft: true });
  });
}

/**
 * Copies compositions into the project, and layers into the open composition. The copies get new ids, and references
 * between them are updated.
 *
 * `media`: new ids of media files by their old ids. `outside`: functions that return new ids for references to
 * anything that isn't copied.
 */
export const importing = {
  bringIn({ comps = [], layers: forOpenComp = [], media = new Map(), outside = {} }) {
    const compIds: Ids = new Map();
    const newCompIds = comps.map(({ comp }) => {
      const id = Project.allocCompId();
      addId(compIds, comp.id, id);
      return id;
    });
    const saved: SavedComp[] = util.clone([...comps]);
    markOrigins(saved, newCompIds[0] ?? "");
    const all = saved.map((data, i) => prepareComp(data, newCompIds[i]!));
    const created = all.map(({ comp, layers }): CompData => ({ comp, layers }));
    const own = util.clone([...forOpenComp]);
    const ids = renumber(own);
    const layers = Project.adoptLayers(own);
    for (const layer of layers) delete layer.row;
    Project.upgrade([...created, { comp: { ...App.project.comp }, layers }]);
    const groups = all.map(({ comp, layers, ids }): CopiedLayers => {
      return { comp, ids, layers: [...layers, ...unknownLayersIn(comp)] };
    });
    // Imported layers may refer to things that weren't imported. `outside` may return new ids for these references.
    // Otherwise they are removed (null), because in this project, the old id may belong to something else.
    relateCopies([...groups, { layers, ids }], {
      layer: outside.layer ?? (() => null),
      media: (id) => media.get(id) ?? outside.media?.(id) ?? null,
      comp: (id) => compIds.get(id) ?? outside.comp?.(id) ?? null,
    });
    for (const data of created) App.project.comps.set(data.comp.id, data);
    // `startComp` loads the drawings of a composition. Hidden compositions come last, because they contain copies of
    // visible drawings, which use the strokes of their originals.
    created
      .toSorted((a, b) => Number(a.comp.hidden ?? false) - Number(b.comp.hidden ?? false))
      .forEach(startComp);
    startLayers(layers);
    const layerIds: Ids = new Map();
    for (const group of [...all, { ids }]) for (const [from, to] of group.ids) addId(layerIds, from, to);
    if (created.length) App.emit("comps:changed");
    return { comps: created, layers, compIds, layerIds };
  },
} satisfies Partial<ProjectApi>;
