import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { Project } from "../../../model/project/api";
import { hostedComp } from "../../../model/project/nesting";
import { passRefsOn, type RefMaps } from "../../../model/refs";
import { Tracks } from "../../../model/tracks/api";
import { UI } from "../../../ui/api";
import { LayerClip, type LayerClipApi, type LayerClipboard, type PasteOptions } from "../layer-clipboard-api";
import {
  bring,
  compInOpenProject,
  isFromOpenProject,
  mappingFor,
  mediumInOpenProject,
  missingFor,
} from "./here";

/** Returns the id of a layer in the open composition with the same type and name as the given one. */
function namesakeOf(id: string): string | undefined {
  const wanted = App.findLayer(id);
  const same = ({ type, name }: Layer) => type === wanted?.type && name === wanted.name;
  return App.project.layers.find((layer) => layer.id !== id && same(layer))?.id;
}

/**
 * Copied layers may refer to layers, media and compositions that weren't copied with them. Returns functions that
 * find these objects in the open project.
 */
function outsideReferences(clipboard: LayerClipboard): Required<Pick<RefMaps, "layer" | "media" | "comp">> {
  const { comp } = App.project;
  const isOpenProject = isFromOpenProject(clipboard);
  const isSameComp = isOpenProject && clipboard.compId === comp.id;
  return {
    layer(id, ifUncopied) {
      // A copied layer refers to the layer `id`, which wasn't copied. `ifUncopied` tells what to do: with "together",
      // the pasted layer loses this reference.
      if (ifUncopied === "together") return null;
      // The layers were copied from another project. If the layer `id` was pasted into the open project too, return
      // its new id.
      if (!isOpenProject) return mappingFor(clipboard).layers.get(id) ?? null;
      if (!ifUncopied) return isSameComp && App.getLayer(id) ? id : null;
      // With "namesake", the pasted layer refers to a layer of the open composition that has the same type and name as
      // the layer `id`, if there is one.
      return (!isSameComp && ifUncopied === "namesake" && namesakeOf(id)) || id;
    },
    media: (id) => mediumInOpenProject(clipboard, id) ?? (isOpenProject ? id : null),
    // If a copied layer refers to the composition from which it was copied, the pasted layer refers to the
    // composition into which it is pasted.
    comp: (id) =>
      id === clipboard.compId ? comp.id : (compInOpenProject(clipboard, id) ?? (isOpenProject ? id : null)),
  };
}

function wouldLoop(clipboard: LayerClipboard, layer: Layer): boolean {
  const shown = compInOpenProject(clipboard, hostedComp(layer) ?? "");
  return shown !== null && Project.compUses(shown, App.project.comp.id);
}

/**
 * Some layers were copied only because the chosen ones need them. Returns whether the original of such a layer still
 * exists, so that the pasted layers can use it.
 */
const isHereAlready = (clipboard: LayerClipboard, { id }: Layer): boolean =>
  clipboard.neededIds.has(id) && isFromOpenProject(clipboard) && App.getLayer(id) !== null;

function timeFor({ layers, neededIds }: LayerClipboard, { original, time }: PasteOptions): number {
  const chosen = layers.filter(({ id }) => !neededIds.has(id));
  const earliest = Math.min(...chosen.map(({ start }) => start));
  return original ? 0 : (time ?? App.state.time) - earliest;
}

/**
 * Creates the pasted layers. Also creates the compositions that they show, if these don't exist in the open project.
 */
function copiesOf(clipboard: LayerClipboard, sources: readonly Layer[]): Layer[] {
  const outside = outsideReferences(clipboard);
  const mapping = mappingFor(clipboard);
  const missing = missingFor(clipboard, sources).comps;
  const comps = mapping.ready.filter(({ comp }) => missing.has(comp.id));
  if (!comps.length) return Project.copyLayers(sources, { outside });
  const records = sources.map(({ rt: _rt, origin: _origin, ...record }) => record);
  const { layers, compIds, layerIds } = Project.bringIn({ comps, layers: records, outside });
  for (const [i, source] of sources.entries()) App.layerType(source)?.onDuplicate?.(source, layers[i]!);
  for (const [from, to] of compIds) mapping.comps.set(from, to);
  const inside = comps.flatMap(({ layers }) => layers);
  for (const { id } of inside) mapping.layers.set(id, layerIds.get(id)!);
  return layers;
}

/**
 * Pasted layers may have lost the parent, bone or path that moved them. The functions in `restorePlace` move such
 * layers to the places where their originals were visible. Parents are moved before their children.
 */
function leaveInPlace(clipboard: LayerClipboard, sources: readonly Layer[], layers: readonly Layer[]): void {
  const moves = layers.map((layer, i) => ({
    layer,
    restorePlace: clipboard.restorePlace[clipboard.layers.indexOf(sources[i]!)]!,
  }));
  const isChild = ({ layer }: { layer: Layer }) => Number(Boolean(layer.parent));
  for (const { layer, restorePlace } of moves.toSorted((a, b) => isChild(a) - isChild(b)))
    restorePlace(layer);
}

export const pasting = {
  bring() {
    const clipboard = LayerClip.get();
    return clipboard && bring(clipboard);
  },

  paste(options = {}) {
    const clipboard = LayerClip.get();
    if (!clipboard?.layers.length) return [];
    const loops = clipboard.layers.filter((layer) => wouldLoop(clipboard, layer));
    const sources = clipboard.layers.filter(
      (layer) => !loops.includes(layer) && !isHereAlready(clipboard, layer),
    );
    const layers = copiesOf(clipboard, sources);
    if (!layers.length) return [];
    for (const layer of layers) layer.row = Tracks.newRowId();
    App.project.layers.splice(Project.insertIndex(null, layers), 0, ...layers);
    leaveInPlace(clipboard, sources, layers);
    const shift = timeFor(clipboard, options);
    const isHome = isFromOpenProject(clipboard) && clipboard.compId === App.project.openId;
    const copyOf = (source: Layer) => layers[sources.indexOf(source)];
    clipboard.linkRows(clipboard.layers.map(copyOf), { isHome, isShifted: shift !== 0 });
    for (const layer of layers) {
      layer.start += shift;
      Anim.shiftKeys(layer, shift);
      // The layers may come from a composition with another frame rate.
      Project.snapLayerTiming(layer);
    }
    const copies = new Map(sources.map(({ id }, i) => [id, layers[i]!.id]));
    if (isFromOpenProject(clipboard)) passRefsOn(copies, { copied: !clipboard.isCut });
    Tracks.normalize();
    App.setSelection(layers.map(({ id }) => id));
    History.announce({ structure: true });
    if (loops.length) {
      UI.toast(`Bỏ qua lớp comp gây vòng lặp: ${loops.map(({ name }) => name).join(", ")}`, "warn");
    }
    return layers;
  },
} satisfies Partial<LayerClipApi>;
