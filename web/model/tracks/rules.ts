import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import { unknownLayersIn } from "../comp";
import { Project } from "../project/api";
import { Tracks, type TracksApi } from "./api";
import { newRowLike } from "./linked-rows";
import { deleteUnusedMeta, rowsInUse } from "./links";
import { replaceItems } from "./place";

const MAX_SWEEPS = 500;

/** Raises the row counter above all used row ids. Doesn't change a correct document. */
function raiseCounter(layers: readonly Layer[], comp: Composition): void {
  let next = Project.idNum(comp.nextRow ?? 1) || 1;
  // Skip repeated rows: this runs with each render, and clips of one row are mostly next to each other.
  let last: string | undefined;
  for (const { row } of layers) {
    if (row === last) continue;
    last = row;
    const number = row && /^R\d+$/.test(row) ? Project.idNum(row) : 0;
    if (number >= next) next = number + 1;
  }
  if (next !== (comp.nextRow || 1)) comp.nextRow = next;
}

function rowsForAll(layers: readonly Layer[], comp: Composition): boolean {
  const without = layers.filter((layer) => !layer.row);
  for (const layer of without) layer.row = Tracks.newRowId(comp);
  return without.length > 0;
}

function oneKindPerRow(layers: Layer[], comp: Composition): boolean {
  const kinds = new Map<string, string>();
  let changed = false;
  for (const layer of layers) {
    const kind = Tracks.kindOf(layer);
    const row = layer.row!;
    const settled = kinds.get(row) ?? kind;
    kinds.set(row, settled);
    if (settled === kind) continue;
    layer.row = newRowLike(row, comp, layers);
    changed = true;
  }
  return changed;
}

/** Whether the clips of each row follow each other, sorted by their start. */
function areRowsTogether(layers: readonly Layer[]): boolean {
  const seen = new Set<string | undefined>();
  let last: Layer | undefined;
  for (const layer of layers) {
    if (last?.row !== layer.row) {
      if (seen.has(layer.row)) return false;
      seen.add(layer.row);
    } else if (last && layer.start < last.start) return false;
    last = layer;
  }
  return true;
}

/** Returns the first clip that overlaps an earlier one in its row. */
function overlapping(layers: Layer[]): Layer | null {
  const clips = areRowsTogether(layers) ? layers : Tracks.rows(layers).flatMap((row) => row.clips);
  let row: string | undefined;
  let end = Number.NEGATIVE_INFINITY;
  for (const clip of clips) {
    if (clip.row !== row) end = Number.NEGATIVE_INFINITY;
    if (clip.start < end - Tracks.EPS) return clip;
    row = clip.row;
    end = Math.max(end, clip.start + clip.dur);
  }
  return null;
}

function noOverlap(layers: Layer[], comp: Composition): boolean {
  for (let sweep = 0; sweep < MAX_SWEEPS; sweep++) {
    const clip = overlapping(layers);
    if (!clip) return sweep > 0;
    const row = clip.row;
    layers.splice(layers.indexOf(clip), 1);
    clip.row = newRowLike(row, comp, layers);
    const above = layers.findIndex((layer) => layer.row === row);
    layers.splice(above, 0, clip);
  }
  return true;
}

function rowsTogether(layers: Layer[]): boolean {
  if (areRowsTogether(layers)) return false;
  replaceItems(
    layers,
    Tracks.rows(layers).flatMap((row) => row.clips),
  );
  return true;
}

/**
 * Called after every edit: `normalize` makes sure that the clips of a timeline row don't overlap and are of the same
 * kind, for example only sounds. With `soft`, no clip is moved to another row.
 */
export const rules = {
  normalize(
    layers: Layer[] | null = App.project.layers,
    comp: Composition | null = App.project.comp,
    options: { soft?: boolean } = {},
  ): boolean {
    if (!layers || !comp) return false;
    raiseCounter(comp.aside ? [...layers, ...unknownLayersIn(comp)] : layers, comp);
    let changed = rowsForAll(layers, comp);
    if (!options.soft) {
      changed = oneKindPerRow(layers, comp) || changed;
      changed = noOverlap(layers, comp) || changed;
      changed = rowsTogether(layers) || changed;
    }
    if (comp.rows) changed = deleteUnusedMeta(comp, rowsInUse(layers, comp)) || changed;
    changed = Tracks.applyRowLinks(layers, comp) || changed;
    return Tracks._autoName(layers) || changed;
  },

  normalizeAll(options?: { soft?: boolean }): void {
    for (const { comp, layers } of Project.storedComps()) Tracks.normalize(layers, comp, options);
  },
} satisfies Partial<TracksApi>;
