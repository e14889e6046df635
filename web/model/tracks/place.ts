/*
 * Decides whether clips fit on a timeline row, and moves clips and whole rows. A clip belongs to a
 * row only through its `row` field, and the order of rows follows from the order of the project's
 * layer list, so a move rewrites that field, that list or both. `moveToRow` doesn't check the
 * target: `canJoin` does that beforehand, and `Tracks.normalize` settles overlaps and mixed kinds
 * afterwards.
 */
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { Tracks, type TracksApi } from "./api";
import { newRowFor } from "./linked-rows";

const idsOf = (clips: readonly Layer[]): string[] => clips.map((clip) => clip.id);

/** Replaces the content of a list but keeps the array, because other code refers to it. */
export function replaceItems(list: Layer[], order: readonly Layer[]): void {
  for (const [index, layer] of order.entries()) list[index] = layer;
  list.length = order.length;
}

/** Part of `Tracks` that finds out where clips can be placed, and moves them there. */
export const place = {
  EPS: 0.0001,
  STILL: ["image", "drawing"],

  kindOf(typeOrLayer: string | Layer): string {
    const type = typeof typeOrLayer === "string" ? typeOrLayer : typeOrLayer.type;
    return Tracks.STILL.includes(type) ? "still" : type;
  },

  sameKind(a: string | Layer, b: string | Layer): boolean {
    return Tracks.kindOf(a) === Tracks.kindOf(b);
  },

  // Clips that only touch don't collide, because both comparisons leave a tolerance of `EPS`. Next
  // to a clip from 2 to 5, a start at 5 is free, but one at 4.9 is not.
  isFree(rowId: string, start: number, dur: number, ignoreIds: readonly string[] = []): boolean {
    const { EPS } = Tracks;
    const hits = (clip: Layer) =>
      start < clip.start + clip.dur - EPS && start + dur > clip.start + EPS && !ignoreIds.includes(clip.id);
    return !Tracks.clipsOf(rowId).some(hits);
  },

  gapAround(
    rowId: string,
    start0: number,
    end0: number,
    ignoreIds: readonly string[] = [],
    layers?: Layer[],
  ) {
    // A clip that overlaps the range limits neither side. With clips from 0 to 2 and from 6 to 8,
    // the range 3 to 5 gives `lo` 2 and `hi` 6.
    const gap = { lo: 0, hi: Number.POSITIVE_INFINITY };
    for (const clip of Tracks.clipsOf(rowId, layers)) {
      if (ignoreIds.includes(clip.id)) continue;
      const end = clip.start + clip.dur;
      if (end <= start0 + Tracks.EPS) gap.lo = Math.max(gap.lo, end);
      else if (clip.start >= end0 - Tracks.EPS) gap.hi = Math.min(gap.hi, clip.start);
    }
    return gap;
  },

  canJoin(clips: Layer[], rowId: string): boolean {
    const row = Tracks.rowById(rowId);
    if (!row || !clips.length || row.clips.some((clip) => clip.locked)) return false;
    // Ignoring the moved clips keeps one that is already on this row from blocking itself.
    const moved = idsOf(clips);
    return clips.every(
      (clip) => Tracks.sameKind(clip, row.type) && Tracks.isFree(rowId, clip.start, clip.dur, moved),
    );
  },

  moveToRow(clips: Layer[], rowId: string): void {
    for (const clip of clips) clip.row = rowId;
    Tracks.normalize();
  },

  moveToNewRow(clips: Layer[], aboveRowId: string | null): string | null {
    if (!clips.length) return null;
    const list = App.project.layers;
    const row = newRowFor(clips);
    const moved = list.filter((layer) => clips.includes(layer));
    const rest = list.filter((layer) => !clips.includes(layer));
    // The index must come from `rest`, where the moved clips no longer count. Without a matching
    // row it is -1, and the clips go to the end of the list.
    const above = aboveRowId ? rest.findIndex((layer) => layer.row === aboveRowId) : -1;
    for (const clip of moved) clip.row = row;
    rest.splice(above < 0 ? rest.length : above, 0, ...moved);
    replaceItems(list, rest);
    Tracks.normalize();
    return row;
  },

  moveRowTo(rowId: string, toIndex: number): void {
    const rows = Tracks.rows();
    const from = rows.findIndex((row) => row.id === rowId);
    if (from < 0) return;
    const [row] = rows.splice(from, 1);
    // `toIndex` counts the rows without the moved one: in A, B, C, moving A to 1 gives B, A, C.
    rows.splice(util.clamp(toIndex, 0, rows.length), 0, row!);
    replaceItems(
      App.project.layers,
      rows.flatMap((one) => one.clips),
    );
  },

  moveRowBy(rowId: string, delta: number): void {
    const index = Tracks.rowIndex(rowId);
    if (index >= 0) Tracks.moveRowTo(rowId, index + delta);
  },
} satisfies Partial<TracksApi>;
