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
function outsideReferences(clip: LayerClipboard): Required<Pick<RefMaps, "layer" | "media" | "comp">> {
  const { comp } = App.project;
  const isOpenProject = isFromOpenProject(clip);
  const isSameComp = isOpenProject && clip.compId === comp.id;
  return {
    layer(id, ifUncopied) {
      // With "together", the pasted layer only refers to the other layer if both were copied.
      if (ifUncopied === "together") return null;
      // The layers were copied from another project. If the layer `id` was pasted into the open project too, return
      // its new id.
      if (!isOpenProject) return mappingFor(clip).layers.get(id) ?? null;
      if (!ifUncopied) return isSameComp && App.getLayer(id) ? id : null;
      // With "namesake", the pasted layer refers to a layer of the open composition that has the same type and name
      // as the layer `id`, if there is one.
      return (!isSameComp && ifUncopied === "namesake" && namesakeOf(id)) || id;
    },
    media: (id) => mediumInOpenProject(clip, id) ?? (isOpenProject ? id : null),
    // If a copied layer refers to the composition from which it was copied, the pasted layer refers to the
    // composition into which it is pasted.
    comp: (id) =>
      id === clip.compId ? comp.id : (compInOpenProject(clip, id) ?? (isOpenProject ? id : null)),
  };
}

function wouldLoop(clip: LayerClipboard, layer: Layer): boolean {
  const shown = compInOpenProject(clip, hostedComp(layer) ?? "");
  return shown !== null && Project.compUses(shown, App.project.comp.id);
}

/**
 * Some layers were copied only because the chosen ones need them. Returns whether the original of such a layer still
 * exists, so that the pasted layers can use it.
 */
const isHereAlready = (clip: LayerClipboard, { id }: Layer): boolean =>
  clip.neededIds.has(id) && isFromOpenProject(clip) && App.getLayer(id) !== null;

function timeFor({ layers, neededIds }: LayerClipboard, { original, time }: PasteOptions): number {
  const chosen = layers.filter(({ id }) => !neededIds.has(id));
  const earliest = Math.min(...chosen.map(({ start }) => start));
  return original ? 0 : (time ?? App.state.time) - earliest;
}

/** Creates the pasted layers, and the compositions that they need and that don't exist in the open project. */
function copiesOf(clip: LayerClipboard, sources: readonly Layer[]): Layer[] {
  const outside = outsideReferences(clip);
  const mapping = mappingFor(clip);
  const missing = missingFor(clip, sources).comps;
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
function leaveInPlace(clip: LayerClipboard, sources: readonly Layer[], layers: readonly Layer[]): void {
  const moves = layers.map((layer, i) => ({
    layer,
    restorePlace: clip.restorePlace[clip.layers.indexOf(sources[i]!)]!,
  }));
  const isChild = ({ layer }: { layer: Layer }) => Number(Boolean(layer.parent));
  for (const { layer, restorePlace } of moves.toSorted((a, b) => isChild(a) - isChild(b)))
    restorePlace(layer);
}

export const pasting = {
  bring() {
    const clip = LayerClip.get();
    return clip && bring(clip);
  },

  paste(options = {}) {
    const clip = LayerClip.get();
    if (!clip?.layers.length) return [];
    const loops = clip.layers.filter((layer) => wouldLoop(clip, layer));
    const sources = clip.layers.filter((layer) => !loops.includes(layer) && !isHereAlready(clip, layer));
    const layers = copiesOf(clip, sources);
    if (!layers.length) return [];
    for (const layer of layers) layer.row = Tracks.newRowId();
    App.project.layers.splice(Project.insertIndex(null, layers), 0, ...layers);
    leaveInPlace(clip, sources, layers);
    const shift = timeFor(clip, options);
    const isHome = isFromOpenProject(clip) && clip.compId === App.project.openId;
    const copyOf = (source: Layer) => layers[sources.indexOf(source)];
    clip.linkRows(clip.layers.map(copyOf), { isHome, isShifted: shift !== 0 });
    for (const layer of layers) {
      layer.start += shift;
      Anim.shiftKeys(layer, shift);
      // The layers may come from a composition with another frame rate.
      Project.snapLayerTiming(layer);
    }
    const copies = new Map(sources.map(({ id }, i) => [id, layers[i]!.id]));
    if (isFromOpenProject(clip)) passRefsOn(copies, { copied: !clip.isCut });
    Tracks.normalize();
    App.setSelection(layers.map(({ id }) => id));
    History.announce({ structure: true });
    if (loops.length) {
      UI.toast(`Bỏ qua lớp comp gây vòng lặp: ${loops.map(({ name }) => name).join(", ")}`, "warn");
    }
    return layers;
  },
} satisfies Partial<LayerClipApi>;
