/*
 * Groups the flat layer list into timeline rows, and reads and writes the settings that a
 * composition stores per row id in `comp.rows`. Lookups by id go through `Tracks.rows`, so they
 * share its order and its sorting of clips. Settings are kept sparse: a missing entry means that
 * nothing is set, and `meta` then returns null.
 */
import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import type { RowMeta } from "../comp";
import { type Row, Tracks, type TracksApi } from "./api";

/** Returns the row id of a layer. A new layer without a row counts as a row of its own. */
const rowIdOf = (layer: Layer): string => layer.row || `?${layer.id}`;

/**
 * Part of `Tracks` that lists rows and clips. The lists are computed from the layers at each call, so they are always
 * current.
 */
export const rows = {
  rows(layers: Layer[] = App.project.layers): Row[] {
    // The map keeps insertion order, so a row's index is the place where its first layer appears,
    // and that layer also sets the type. Layers on R2, R1, R2 give R2 index 0 and R1 index 1.
    const byId = new Map<string, Row>();
    for (const layer of layers) {
      const id = rowIdOf(layer);
      const row = byId.get(id);
      if (row) row.clips.push(layer);
      else byId.set(id, { id, clips: [layer], index: byId.size, type: layer.type });
    }
    const all = [...byId.values()];
    for (const row of all) row.clips.sort((a, b) => a.start - b.start);
    return all;
  },

  rowById(rowId: string, layers?: Layer[]): Row | null {
    return Tracks.rows(layers).find((row) => row.id === rowId) ?? null;
  },

  clipsOf(rowId: string, layers?: Layer[]): Layer[] {
    return Tracks.rowById(rowId, layers)?.clips ?? [];
  },

  rowOf(layer: Layer): Row | null {
    return layer.row ? Tracks.rowById(layer.row) : null;
  },

  rowIndex(rowId: string): number {
    return Tracks.rowById(rowId)?.index ?? -1;
  },

  rowName(row: Row): string {
    const own = Tracks.meta(row.id)?.name;
    if (own) return own;
    const name = row.clips[0]?.name;
    // Clips with different names get a numbered label instead: the row with index 2 becomes "Hàng
    // 3".
    const shared = row.clips.length === 1 || (name && row.clips.every((clip) => clip.name === name));
    return shared && name !== undefined ? name : `Hàng ${row.index + 1}`;
  },

  hasCustomName(rowId: string): boolean {
    return Boolean(Tracks.meta(rowId)?.name);
  },

  setRowName(rowId: string, name: string): void {
    // An empty name removes the setting, so `rowName` derives the name from the clips again.
    Tracks._setMeta(rowId, "name", name || null);
  },

  newRowId(comp: Composition = App.project.comp): string {
    // The counter only goes up here, so the id of a deleted row isn't handed out again. With
    // `nextRow` 4, this returns "R4" and stores 5.
    const number = Math.max(1, comp.nextRow || 1);
    comp.nextRow = number + 1;
    return `R${number}`;
  },

  meta(rowId: string, comp: Composition = App.project.comp): RowMeta | null {
    return comp.rows?.[rowId] ?? null;
  },

  metaOf(layer: Layer, comp?: Composition): RowMeta | null {
    return layer.row ? Tracks.meta(layer.row, comp) : null;
  },

  _setMeta<K extends keyof RowMeta>(
    rowId: string,
    key: K,
    value: RowMeta[K] | null,
    comp: Composition = App.project.comp,
  ): void {
    const all = (comp.rows ??= {});
    const meta = (all[rowId] ??= {});
    if (value === undefined || value === null) delete meta[key];
    else meta[key] = value;
    // Empty objects are removed again, also those created just above when a value is cleared that
    // was never set.
    if (!Object.keys(meta).length) delete all[rowId];
    if (!Object.keys(all).length) delete comp.rows;
  },

  isShyRow(row: Row): boolean {
    // `every` is true for an empty list, so the length check keeps a row without clips from
    // counting as shy.
    return row.clips.length > 0 && row.clips.every((clip) => clip.shy);
  },

  shyHidden(): boolean {
    return Boolean(App.project.comp.shyHide);
  },

  hiddenRows(): Row[] {
    return Tracks.shyHidden() ? Tracks.rows().filter(Tracks.isShyRow) : [];
  },
} satisfies Partial<TracksApi>;
