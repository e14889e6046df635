import { App } from "../../core/app";
import type { CompData, Composition, Layer } from "../../core/records";
import { Anim } from "../anim/api";
import { Tracks } from "../tracks/api";
import { Project, type ProjectApi } from "./api";
import { changedStructure } from "./layers";

const MIN_DURATION = 0.5;

/** Parents and mattes cannot reach into another composition. Layers that lose a parent stay in place. */
function cutLinks(inside: ReadonlySet<Layer>): void {
  for (const layer of App.project.layers) {
    const parent = App.getLayer(layer.parent);
    if (layer.parent && !parent) layer.parent = null;
    if (parent && inside.has(parent) !== inside.has(layer)) Project.setParent(layer, null, true);
    const source = App.getLayer(layer.matte?.src);
    if (layer.matte && (!source || inside.has(source) !== inside.has(layer))) delete layer.matte;
  }
}

/** Rows keep their names and their links to each other. The row rules drop what leads out of the composition. */
function carryRows(moved: readonly Layer[], from: Composition, to: Composition): void {
  const carried = new Set(moved.map(({ row }) => row));
  const rows = Object.entries(from.rows ?? {}).filter(([id]) => carried.has(id));
  if (rows.length) to.rows = App.util.clone(Object.fromEntries(rows));
}

function hostLayer({ comp }: CompData, start: number): Layer {
  const host = Project.makeBase("comp", comp.name);
  host.data = { compId: comp.id };
  host.start = start;
  host.dur = comp.duration;
  Project.ensureRt(host);
  return host;
}

export const precomposing = {
  precompose(given: Layer[], name?: string): Layer | null {
    const { project } = App;
    const moved = Project.withCompanions(given);
    const [top] = moved;
    if (!top) return null;
    cutLinks(new Set(moved));
    const start = Math.min(...moved.map((layer) => layer.start));
    const end = Math.max(...moved.map(Project.layerEnd));
    const id = Project.createComp({
      name: name || `Pre-comp ${project.nextCompId}`,
      duration: Math.max(MIN_DURATION, end - start),
    });
    const inner = Project.getCompData(id) as CompData;
    carryRows(moved, project.comp, inner.comp);
    const index = project.layers.indexOf(top);
    project.layers = project.layers.filter((layer) => !moved.includes(layer));
    for (const layer of moved) {
      layer.start = App.util.exactTime(layer.start - start);
      Anim.shiftKeys(layer, -start);
    }
    inner.layers.push(...moved);
    const host = hostLayer(inner, start);
    project.layers.splice(index, 0, host);
    Tracks.normalize();
    Tracks.normalize(inner.layers, inner.comp);
    App.setSelection([host.id]);
    App.emit("comps:changed");
    changedStructure();
    return host;
  },
} satisfies Partial<ProjectApi>;
