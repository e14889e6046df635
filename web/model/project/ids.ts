import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { layersAside } from "../comp";
import { Project, type ProjectApi } from "./api";

/**
 * Ids with numbers above this are ignored. Adding 1 to a much larger number would have no effect, so the search for a
 * free id would never end.
 */
const MAX_ID_NUMBER = 1e15;

function nextFree(prefix: string, from: number, used: Set<string>): number {
  let number = from;
  while (used.has(prefix + number)) number++;
  return number;
}

function highest(ids: Iterable<string>): number {
  let max = 0;
  for (const id of ids) max = Math.max(max, Project.idNum(id));
  return max;
}

/**
 * Highest numbers that the ids of compositions (`C`) and layers (`L`) have had in the open project, which `mark`
 * identifies. Numbers are never used again, even after undo: the clipboard may still refer to an undone layer.
 */
const lastGiven = { mark: Symbol("none"), C: 0, L: 0 };

function alloc(prefix: "C" | "L", next: number, used: Set<string>): number {
  const { mark } = App.project;
  if (lastGiven.mark !== mark) Object.assign(lastGiven, { mark, C: 0, L: 0 });
  lastGiven[prefix] = nextFree(prefix, Math.max(next || 1, lastGiven[prefix] + 1), used);
  return lastGiven[prefix];
}

/**
 * Creates ids for copies of the layers. The copies are numbered in the order of their originals, because the numbers tell
 * which layer is newer.
 */
export const idsForCopies = <T extends Pick<Layer, "id">>(layers: readonly T[]): Map<T, string> =>
  new Map(
    layers
      .toSorted((a, b) => Project.idNum(a.id) - Project.idNum(b.id))
      .map((layer) => [layer, Project.allocLayerId()]),
  );

/** Creates ids of compositions ("C1", "C2" …) and layers ("L1", "L2" …). */
export const ids = {
  idNum(id: string | number): number {
    const text = String(id);
    let number = 0;
    for (let i = 0; i < text.length; i++) {
      const digit = text.charCodeAt(i) - 48;
      if (digit >= 0 && digit <= 9) number = 10 * number + digit;
    }
    return number < MAX_ID_NUMBER ? number : 0;
  },

  usedCompIds(): Set<string> {
    return new Set(App.project.comps.keys());
  },

  usedLayerIds(): Set<string> {
    return new Set([...Project.storedLayers(), ...layersAside()].map((layer) => layer.id));
  },

  allocCompId(): string {
    const number = alloc("C", App.project.nextCompId, Project.usedCompIds());
    App.project.nextCompId = number + 1;
    return `C${number}`;
  },

  allocLayerId(): string {
    const number = alloc("L", App.project.nextLayerId, Project.usedLayerIds());
    App.project.nextLayerId = number + 1;
    return `L${number}`;
  },

  syncIdCounters() {
    const { project } = App;
    const maxC = highest([project.rootId, ...Project.usedCompIds()]);
    const maxL = highest(Project.usedLayerIds());
    project.nextCompId = Math.max(Project.idNum(project.nextCompId) || 2, maxC + 1);
    project.nextLayerId = Math.max(Project.idNum(project.nextLayerId) || 1, maxL + 1);
    return { maxC, maxL, nextCompId: project.nextCompId, nextLayerId: project.nextLayerId };
  },

  compIdOf(layer: Layer | string | null | undefined): string | null {
    if (!layer) return null;
    const id = typeof layer === "string" ? layer : layer.id;
    return Project.storedComps().find((data) => data.layers.some((one) => one.id === id))?.id ?? null;
  },
} satisfies Partial<ProjectApi>;
