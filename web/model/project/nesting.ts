import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { UI } from "../../ui/api";
import { unknownLayersIn } from "../comp";
import { Project, type ProjectApi } from "./api";

declare module "../../core/defs" {
  interface LayerTypeDef {
    /** Whether layers of this type show the composition `data.compId`. */
    hostsComp?: boolean;
  }
}

/** Compositions that are nested deeper than this are treated as a loop. */
const MAX_DEPTH = 10;

/** Returns the id of the composition that the layer shows; null if it shows none. */
export function hostedComp(layer: Layer): string | null {
  const id = layer.data?.compId;
  return id && App.layerType(layer)?.hostsComp ? id : null;
}

/**
 * Returns the id of the composition that the user can open through this layer; null if there is none. A layer that
 * shows one of several pictures, such as mouth shapes, has a hidden composition (`swOf`), which can't be opened.
 */
export function openableComp(layer: Layer | null | undefined): string | null {
  const id = layer ? hostedComp(layer) : null;
  return Project.getCompData(id)?.comp.swOf ? null : id;
}

function hostedBy(compId: string): string[] {
  const layers = Project.getCompData(compId)?.layers ?? [];
  return layers.map(hostedComp).filter((id) => id !== null);
}

/** Adds to `ids` all ids that `next` returns for an id in this set. The same is done for the added ids. */
function addReached(
  ids: Set<string>,
  next: (id: string) => readonly (string | null | undefined)[],
): Set<string> {
  for (const id of ids) for (const one of next(id)) if (one) ids.add(one);
  return ids;
}

/** Returns these compositions and all that are nested in them. */
export const compsWithin = (ids: readonly string[]): Set<string> => addReached(new Set(ids), hostedBy);

/**
 * Returns the compositions that are nested directly in hidden ones. Keys: ids of the nested compositions. Values: ids
 * of the hidden compositions around them.
 */
function hiddenHosts(): Map<string | null | undefined, string> {
  const hidden = Project.storedComps().filter(({ comp }) => comp.hidden);
  return new Map(hidden.flatMap(({ id, layers }) => layers.map((layer) => [hostedComp(layer), id])));
}

/**
 * Returns these compositions and all that are needed with them: nested ones, and the hidden copies that keep what a cut
 * has taken from a composition.
 */
export function compsNeededBy(ids: readonly string[]): Set<string> {
  const hosts = hiddenHosts();
  return addReached(new Set(ids), (id) => {
    const comp = Project.getCompData(id)?.comp;
    const unknownLayerComps = comp ? unknownLayersIn(comp).map(({ data }) => data.compId) : [];
    const whole = comp?.cut?.whole;
    return [...hostedBy(id), ...unknownLayerComps, whole, hosts.get(whole)];
  });
}

/**
 * Returns the ids of all compositions that must be saved. Hidden compositions contain the pictures of a switch layer (a
 * layer that shows one of several pictures, such as mouth shapes), or what a cut has taken from another composition.
 * They are only saved if they are still needed.
 */
export function compsInReach(): Set<string> {
  const { rootId, openId } = App.project;
  const listed = Project.allComps().filter(({ comp }) => !comp.swOf);
  return compsNeededBy([rootId, openId, ...listed.map(({ id }) => id)]);
}

/** Whether the composition may be added to the open one. If it would then contain itself, the user is told. */
export function mayEnter(compId: string): boolean {
  if (!Project.compUses(compId, App.project.comp.id)) return true;
  UI.toast("Không thể đặt bố cục vào chính nó (vòng lặp).", "error");
  return false;
}

/** Finds out which compositions are nested in which. */
export const nesting = {
  compUses(id: string, target: string): boolean {
    let level = new Set([id]);
    for (let depth = 0; level.size; depth++) {
      if (depth > MAX_DEPTH || level.has(target)) return true;
      level = new Set([...level].flatMap(hostedBy));
    }
    return false;
  },

  compPath(from: string, to: string): Layer[] | null {
    if (from === to) return [];
    const paths = new Map<string, Layer[]>([[from, []]]);
    for (const [id, path] of paths) {
      for (const layer of Project.getCompData(id)?.layers ?? []) {
        const next = hostedComp(layer);
        if (!next || paths.has(next)) continue;
        if (next === to) return [...path, layer];
        paths.set(next, [...path, layer]);
      }
    }
    return null;
  },
} satisfies Partial<ProjectApi>;
