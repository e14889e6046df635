import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";
import { util } from "../../core/util";
import { unknownLayersIn } from "../comp";
import { type CopiedLayers, passRefsOn, relateCopies } from "../refs";
import { Tracks } from "../tracks/api";
import { rememberRowLinks } from "../tracks/linked-rows";
import { type CopyOptions, Project, type ProjectApi } from "./api";
import { idsForCopies } from "./ids";
import { changedStructure } from "./layers";

/** Maps each copied layer to the layer from which it was copied. */
type Sources = Map<Layer, Layer>;

/**
 * Copies the layers' records. The copies have no runtime data yet, and their references still lead to the old ids. If
 * `replacesSources` is true, the copies take the place of their sources, for example after a cut, and store the id of
 * their source as `origin`.
 */
function copyRecords(layers: readonly Layer[], sources: Sources, replacesSources: boolean): Layer[] {
  const ids = idsForCopies(layers);
  return layers.map((layer) => {
    const { rt: _, ...fields } = layer;
    const copy: Layer = { ...util.clone(fields), id: ids.get(layer)!, rt: { isCopy: true } };
    if (replacesSources) copy.origin ??= layer.id;
    else delete copy.origin;
    sources.set(copy, layer);
    return copy;
  });
}

const idsOf = (copies: readonly Layer[], sources: Sources) =>
  new Map(copies.map((copy) => [sources.get(copy)!.id, copy.id]));

/** Returns an unused name by increasing the number: "Cảnh" becomes "Cảnh 2", and "Cảnh 2" becomes "Cảnh 3". */
function freshName(base: string): string {
  const taken = new Set(Project.allComps().map(({ comp }) => comp.name));
  const [, stem = base, number = "1"] = /^(.*) (\d+)$/.exec(base) ?? [];
  let next = Number(number) + 1;
  while (taken.has(`${stem} ${next}`)) next++;
  return `${stem} ${next}`;
}

/**
 * A composition can contain layers of types that this program doesn't know (`comp.aside`). Gives new ids to these
 * layers in a copied composition. `below` is the id of the layer under which such a layer is saved.
 */
function renumberAside({ comp }: CompData, ids: Map<string, string>): void {
  for (const layer of unknownLayersIn(comp)) {
    const id = Project.allocLayerId();
    ids.set(layer.id, id);
    layer.id = id;
  }
  for (const aside of comp.aside ?? []) aside.below = ids.get(aside.below ?? "") ?? null;
}

function copyComp({ comp, layers }: CompData, sources: Sources, hidden: boolean): CopiedLayers {
  const name = hidden ? comp.name : freshName(comp.name || "Bố cục");
  const copy: CompData = {
    comp: { ...util.clone(comp), id: Project.allocCompId(), name, hidden: hidden || undefined },
    layers: copyRecords(layers, sources, true),
  };
  App.project.comps.set(copy.comp.id, copy);
  const ids = idsOf(copy.layers, sources);
  renumberAside(copy, ids);
  return { comp: copy.comp, layers: [...copy.layers, ...unknownLayersIn(copy.comp)], ids };
}

export function insertAt(layer: Layer, copy: Layer): void {
  const all = App.project.layers;
  all.splice(Math.max(0, all.indexOf(layer)), 0, copy);
}

/** Copies layers and compositions. */
export const copies = {
  copyLayers(
    layers: readonly Layer[],
    { comps = [], hidden = false, outside = {}, piece = false }: CopyOptions = {},
  ): Layer[] {
    const sources: Sources = new Map();
    const top = copyRecords(layers, sources, piece);
    const inner = new Map<string, CopiedLayers>();
    for (const id of comps) {
      const data = Project.getCompData(id);
      if (data) inner.set(id, copyComp(data, sources, hidden));
    }
    const comp = (id: string) => inner.get(id)?.comp?.id ?? (outside.comp ? outside.comp(id) : id);
    const groups = [{ layers: top, ids: idsOf(top, sources) }, ...inner.values()];
    relateCopies(groups, { ...outside, comp }, piece);
    for (const copy of top) delete copy.row;
    for (const [copy, source] of sources) {
      if (hidden) copy.rt.dormant = true;
      Project.ensureRt(copy);
      App.layerType(source)?.onDuplicate?.(source, copy);
    }
    return top;
  },

  _cloneLayer: (source: Layer): Layer => Project.copyLayers([source])[0]!,

  cloneComp(id: string): string | null {
    if (!Project.getCompData(id)) return null;
    const before = new Set(App.project.comps.keys());
    Project.copyLayers([], { comps: [id] });
    return [...App.project.comps.keys()].find((one) => !before.has(one)) ?? null;
  },

  duplicate: (layer: Layer): Layer => Project.duplicateAll([layer])[0]!,

  duplicateAll(layers: readonly Layer[]): Layer[] {
    const linkRows = rememberRowLinks(layers);
    const made = Project.copyLayers(layers);
    for (const [i, copy] of made.entries()) {
      insertAt(layers[i]!, copy);
      Tracks.moveToNewRow([copy], layers[i]!.row ?? null);
    }
    linkRows(made, { isHome: true });
    Tracks.normalize();
    passRefsOn(new Map(layers.map(({ id }, i) => [id, made[i]!.id])));
    App.setSelection(made.map(({ id }) => id));
    changedStructure();
    return made;
  },
} satisfies Partial<ProjectApi>;
