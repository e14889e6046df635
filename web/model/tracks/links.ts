import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import type { RowMeta } from "../comp";
import { unknownLayersIn } from "../comp";
import { momentOf } from "../moment";
import { isPiece } from "../pieces";
import { Project } from "../project/api";
import { Tracks, type TracksApi } from "./api";

const MAX_STEPS = 50;

/** Sets the clip's parent with `Project.setParent`, or directly if `setParent` refuses. */
function setClipParent(clip: Layer, parent: Layer | null, compensate?: boolean): void {
  let done = false;
  try {
    done = Project.setParent(clip, parent, compensate);
  } catch (error) {
    console.error("[Hàng] setParent", error);
  }
  if (!done) clip.parent = parent?.id ?? null;
}

/**
 * Attaches a clip to the parent of its timeline row, for example after the clip was moved to this row. The clip's
 * picture stays in place at the clip's start.
 *
 * The row's parent (`meta.parent`) moves all clips of the row at once, also this new one. It is removed for a moment,
 * to find out where the clip was before.
 */
function joinParent(clip: Layer, parent: Layer, meta: RowMeta, comp: Composition): void {
  const { state } = App;
  const { time } = state;
  const parentRow = meta.parent;
  delete meta.parent;
  state.time = clip.start;
  try {
    if (App.project.comps.get(comp.id)?.comp === comp) {
      Project.withComp(comp.id, () => setClipParent(clip, parent, true));
    } else setClipParent(clip, parent, true);
  } finally {
    state.time = time;
    meta.parent = parentRow;
  }
}

function dropUnusableLinks(id: string, meta: RowMeta, usedRows: ReadonlySet<string | undefined>): boolean {
  const isUnusable = (row: string | undefined) => !row || row === id || !usedRows.has(row);
  const parent = meta.parent !== undefined && isUnusable(meta.parent);
  const matte = meta.matte !== undefined && isUnusable(meta.matte?.row);
  if (parent) delete meta.parent;
  if (matte) delete meta.matte;
  return parent || matte;
}

/** Gives the clips of one composition the parents and mattes that are set for their timeline rows. */
class RowLinkUpdate {
  changed = false;
  readonly #byId: Map<string, Layer>;

  constructor(
    readonly layers: Layer[],
    readonly comp: Composition,
  ) {
    this.#byId = new Map(layers.map((layer) => [layer.id, layer]));
  }

  /** Returns the layer with this id, if the row contains it or another part of the same cut clip. */
  #layerOnRow(row: string, id: string | null | undefined): Layer | null {
    const layer = id ? this.#byId.get(id) : undefined;
    if (!layer || layer.row === row) return layer ?? null;
    return layer.pieceOf && this.layers.some((one) => one.row === row && isPiece(one, layer)) ? layer : null;
  }

  parent(clip: Layer, meta: RowMeta): void {
    if (!meta.parent || this.#layerOnRow(meta.parent, clip.parent)) return;
    const target = Tracks.activeClip(meta.parent, clip.start, this.layers);
    if (!target) return;
    joinParent(clip, target, meta, this.comp);
    this.changed = true;
  }

  matte(clip: Layer, meta: RowMeta): void {
    if (!meta.matte) return;
    const mode = meta.matte.mode || "alpha";
    const now = this.#layerOnRow(meta.matte.row, clip.matte?.src);
    if (now && (clip.matte?.mode || "alpha") === mode) return;
    const src = now ?? Tracks.activeClip(meta.matte.row, clip.start, this.layers);
    if (!src) return;
    clip.matte = { src: src.id, mode };
    this.changed = true;
  }
}

/** Whether the timeline row would become its own ancestor if `parent` became its parent. */
function closesLoop(rowId: string, parent: Layer): boolean {
  const visited = new Set<string>();
  let row = parent.row;
  for (let step = 0; row && step < MAX_STEPS; step++) {
    if (row === rowId) return true;
    if (visited.has(row)) return false;
    visited.add(row);
    const linked = Tracks.clipsOf(row).find((clip) => clip.parent);
    row = Tracks.meta(row)?.parent ?? App.getLayer(linked?.parent)?.row;
  }
  return false;
}

function linkedClip(row: string | undefined, layer: Layer, t: number, layers?: Layer[]): Layer | null {
  const clip = row ? Tracks.activeClip(row, t, layers) : null;
  return clip?.row === layer.row ? null : clip;
}

/**
 * Part of `Tracks` for timeline rows that have another row as parent or matte. The clips of the other row take turns:
 * `activeClip` returns the one that is the parent or matte at time `t`.
 */
export const links = {
  activeClip(rowId: string, t: number, layers: Layer[] = App.project.layers): Layer | null {
    const { EPS } = Tracks;
    let ended: Layer | null = null;
    let earliest: Layer | null = null;
    for (const clip of layers) {
      if (clip.row !== rowId) continue;
      const end = clip.start + clip.dur;
      if (clip.start - EPS <= t && t < end - EPS) return clip;
      if (end <= t + EPS && (!ended || clip.start > ended.start)) ended = clip;
      if (!earliest || clip.start < earliest.start) earliest = clip;
    }
    return ended ?? earliest;
  },

  rowParentAt(layer: Layer, t: number, layers?: Layer[], comp?: Composition): Layer | null {
    return linkedClip(Tracks.metaOf(layer, comp)?.parent, layer, t, layers);
  },

  rowMatteAt(layer: Layer, t: number, layers?: Layer[], comp?: Composition): Layer | null {
    return linkedClip(Tracks.metaOf(layer, comp)?.matte?.row, layer, t, layers);
  },

  applyRowLinks(layers: Layer[], comp: Composition): boolean {
    if (!comp.rows) return false;
    const update = new RowLinkUpdate(layers, comp);
    const usedRowIds = rowsInUse(layers, comp);
    for (const [id, meta] of Object.entries(comp.rows)) {
      if (dropUnusableLinks(id, meta, usedRowIds)) update.changed = true;
      if (!meta.parent && !meta.matte) continue;
      for (const clip of layers) {
        if (clip.row !== id) continue;
        update.parent(clip, meta);
        update.matte(clip, meta);
      }
    }
    return deleteUnusedMeta(comp, usedRowIds) || update.changed;
  },

  setRowParent(rowId: string, parent: Layer | null, compensate?: boolean): boolean {
    if (parent && (parent.row === rowId || closesLoop(rowId, parent))) return false;
    const row = parent?.row;
    const same = (Tracks.meta(rowId)?.parent ?? undefined) === row;
    for (const clip of Tracks.clipsOf(rowId)) {
      const target = (row && Tracks.activeClip(row, momentOf(clip))) || parent;
      if (same && (clip.parent ?? null) === (target?.id ?? null)) continue;
      setClipParent(clip, target, compensate);
    }
    // Store the row's new parent last. `setClipParent` keeps the clips in place in the picture. To know this place,
    // it needs the row's old parent, which still moves the clips.
    Tracks._setMeta(rowId, "parent", row ?? null);
    return true;
  },

  setRowMatte(rowId: string, source: Layer | null, options: { mode?: string } = {}): boolean {
    if (source && (!source.row || source.row === rowId)) return false;
    const clips = Tracks.clipsOf(rowId);
    if (!source) {
      Tracks._setMeta(rowId, "matte", null);
      for (const clip of clips) delete clip.matte;
      return true;
    }
    const row = source.row!;
    const mode = options.mode || Tracks.meta(rowId)?.matte?.mode || clips[0]?.matte?.mode || "alpha";
    Tracks._setMeta(rowId, "matte", { row, mode });
    for (const clip of clips) {
      clip.matte = { src: (Tracks.activeClip(row, clip.start) ?? source).id, mode };
    }
    for (const clip of Tracks.clipsOf(row)) clip.visible = false;
    return true;
  },
} satisfies Partial<TracksApi>;

export const rowsInUse = (layers: readonly Layer[], comp: Composition): Set<string | undefined> =>
  new Set([...layers, ...unknownLayersIn(comp)].map((layer) => layer.row));

/** Deletes the settings of rows without clips, and empty settings. */
export function deleteUnusedMeta(comp: Composition, usedRowIds: ReadonlySet<string | undefined>): boolean {
  let changed = false;
  for (const [id, meta] of Object.entries(comp.rows ?? {})) {
    if (usedRowIds.has(id) && Object.keys(meta).length) continue;
    delete comp.rows![id];
    changed = true;
  }
  if (comp.rows && !Object.keys(comp.rows).length) {
    delete comp.rows;
    changed = true;
  }
  return changed;
}
