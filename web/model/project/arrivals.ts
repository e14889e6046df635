import { App } from "../../core/app";
import type { CompData } from "../../core/records";
import { util } from "../../core/util";
import { asideIn } from "../comp";
import { type CopiedLayers, relateCopies } from "../refs";
import { Tracks } from "../tracks/api";
import { Project, type ProjectApi, type SavedComp, type SavedLayer } from "./api";
import { asideOf } from "./format/aside";
import { startLayers } from "./format/snapshot";

type Ids = Map<string, string>;

/** Layers of one composition on their way into the project. */
interface Incoming extends CompData {
  /** From the ids of its layers at their source to the new ones. */
  ids: Ids;
}

/** Older files may hold one id twice: references mean the first. */
function remember(ids: Ids, from: string, to: string): void {
  if (!ids.has(from)) ids.set(from, to);
}

function renumber(layers: readonly SavedLayer[]): Ids {
  const ids: Ids = new Map();
  for (const layer of layers) {
    const fresh = Project.allocLayerId();
    remember(ids, layer.id, fresh);
    layer.id = fresh;
  }
  return ids;
}

/** Layers of unknown types take a number too, and are set aside. */
function adopt({ comp, layers = [] }: SavedComp, id: string): Incoming {
  const ids = renumber(layers);
  // A source that keeps no count of its rows may use them all the same.
  const row = Math.max(0, ...layers.map((layer) => Project.idNum(layer.row ?? "")));
  const nextRow = Math.max(comp.nextRow ?? 1, row + 1);
  const settings = { ...Project.adoptComp(comp), id, nextRow, aside: asideOf(layers) };
  return { comp: settings, layers: Project.adoptLayers(layers), ids };
}

/** Builds what the layers need to run, and puts their rows in order without moving them. */
function start({ comp, layers }: CompData): void {
  Project.withComp(comp.id, () => {
    startLayers(layers);
    Tracks.normalize(layers, comp, { soft: true });
  });
}

/** Compositions and layers that come into the open project. */
export const arriving = {
  bringIn({ comps = [], layers: loose = [], media = new Map(), outside = {} }) {
    const compIds: Ids = new Map();
    const fresh = comps.map(({ comp }) => {
      const id = Project.allocCompId();
      remember(compIds, comp.id, id);
      return id;
    });
    const saved: SavedComp[] = util.clone([...comps]);
    const all = saved.map((data, i) => adopt(data, fresh[i]!));
    const created = all.map(({ comp, layers }): CompData => ({ comp, layers }));
    const own = util.clone([...loose]);
    const ids = renumber(own);
    const layers = Project.adoptLayers(own);
    for (const layer of layers) delete layer.row;
    Project.upgrade([...created, { comp: { ...App.project.comp }, layers }]);
    const groups = all.map(({ comp, layers, ids }): CopiedLayers => {
      return { comp, ids, layers: [...layers, ...asideIn(comp)] };
    });
    // A reference whose target did not come along goes: it would name a stranger.
    relateCopies([...groups, { layers, ids }], {
      layer: outside.layer ?? (() => null),
      media: (id) => media.get(id) ?? outside.media?.(id) ?? null,
      comp: (id) => compIds.get(id) ?? outside.comp?.(id) ?? null,
    });
    for (const data of created) App.project.comps.set(data.comp.id, data);
    created.forEach(start);
    startLayers(layers);
    const layerIds: Ids = new Map();
    for (const group of [...all, { ids }]) for (const [from, to] of group.ids) remember(layerIds, from, to);
    if (created.length) App.emit("comps:changed");
    return { comps: created, layers, compIds, layerIds };
  },
} satisfies Partial<ProjectApi>;
