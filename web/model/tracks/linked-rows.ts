/**
 * A timeline row can have another row as its parent or matte. If this other row contains several clips one after
 * another, each clip is the parent or matte while it is visible.
 *
 * When a clip is copied or gets a row of its own, the functions of this file link its new row to the same parent and
 * matte rows. Otherwise the clip would only keep the parent and matte that were visible at its start.
 */

import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import type { RowMeta } from "../comp";
import { isPiece } from "../pieces";
import { Tracks } from "./api";

type Links = Pick<RowMeta, "parent" | "matte">;

/**
 * Whether the row contains several clips that take turns as the parent or matte of another row. The parts of a cut
 * clip count as one clip.
 */
function takesTurns(row: string, layers: Layer[]): boolean {
  const [first, ...others] = Tracks.clipsOf(row, layers);
  return others.some((clip) => !isPiece(clip, first!));
}

function linksOf(row: string | undefined, comp: Composition, layers: Layer[]): Links {
  const { parent, matte } = (row && Tracks.meta(row, comp)) || {};
  return {
    ...(parent && takesTurns(parent, layers) && { parent }),
    ...(matte && takesTurns(matte.row, layers) && { matte: { ...matte } }),
  };
}

/** Returns the id of a new row for clips of the row `sourceRow`, with the same parent and matte. */
export function newRowLike(
  sourceRow: string | undefined,
  comp: Composition = App.project.comp,
  layers: Layer[] = App.project.layers,
): string {
  const { parent, matte } = linksOf(sourceRow, comp, layers);
  const row = Tracks.newRowId(comp);
  if (parent) Tracks._setMeta(row, "parent", parent, comp);
  if (matte) Tracks._setMeta(row, "matte", matte, comp);
  return row;
}

/**
 * Called after clips were copied whose parent or matte is the timeline row `row`. Returns the row that becomes the
 * parent or matte of the copies. If all clips of `row` were copied too, this is the row of their copies, otherwise
 * `row`. For example, if an arm was copied together with the whole body, the new arm follows the new body. Returns
 * undefined if `row` no longer exists or is in another composition.
 *
 * `clipIdsBefore`: ids of the clips in `row` before the copying. `copies`: copies of these clips. `isHome`: whether the
 * copies are in the composition of the original clips.
 */
function linkedRowForCopies(
  row: string,
  clipIdsBefore: readonly string[],
  copies: readonly Layer[],
  isHome: boolean,
): string | undefined {
  const isUnchanged = isHome && clipIdsBefore.every((id) => App.getLayer(id)?.row === row);
  if (!copies.length || (isUnchanged && copies.length < clipIdsBefore.length))
    return isHome && Tracks.rowById(row) ? row : undefined;
  for (const copy of copies) copy.row = copies[0]!.row;
  return copies[0]!.row;
}

/** Gives a row a new id. Its settings stay, and it remains the parent or matte of other rows. Returns the new id. */
function renewRow(oldRow: string): string {
  const { comp } = App.project;
  const row = Tracks.newRowId(comp);
  const { [oldRow]: own, ...rows } = comp.rows ?? {};
  if (own) comp.rows = { ...rows, [row]: own };
  for (const meta of Object.values(comp.rows ?? {})) {
    if (meta.parent === oldRow) meta.parent = row;
    if (meta.matte?.row === oldRow) meta.matte = { ...meta.matte, row };
  }
  return row;
}

/** Returns the id of a new row to which these clips are going to be moved. */
export function newRowFor(clips: readonly Layer[]): string {
  const [oldRow, ...others] = new Set(clips.map(({ row }) => row));
  if (!oldRow || others.length) return Tracks.newRowId();
  return Tracks.clipsOf(oldRow).every((clip) => clips.includes(clip)) ? renewRow(oldRow) : newRowLike(oldRow);
}

export interface CopiedRowsOptions {
  /** Whether the copies are in the composition of the original layers. */
  isHome: boolean;
  /** Whether the copies begin at another time than the original layers. */
  isShifted?: boolean;
}

/**
 * Call this after layers were copied. Links the timeline rows of the copies to the same parents and mattes as the
 * rows of the original layers. `copies` has the order of the original layers, with undefined for layers that weren't
 * copied.
 */
export type RowLinker = (copies: readonly (Layer | undefined)[], options: CopiedRowsOptions) => void;

/**
 * Returns the links of the given rows, which are their parent and matte rows, and the ids of the clips in each linked
 * row.
 */
function currentLinks(rows: readonly (string | undefined)[]) {
  const { comp, layers: all } = App.project;
  const links = rows.map((row) => linksOf(row, comp, all));
  const linked = links
    .flatMap(({ parent, matte }) => [parent, matte?.row])
    .filter((row) => row !== undefined);
  const clipsBefore = new Map(linked.map((row) => [row, Tracks.clipsOf(row, all).map(({ id }) => id)]));
  return { links, clipsBefore };
}

/**
 * Call this before `layers` are copied, and the returned function afterwards. The returned function gives the timeline
 * rows of the copies the same parents and mattes as the rows of the original layers. `isHome`: whether the copies are
 * in the composition of the originals. `isShifted`: whether they begin at another time.
 *
 * The clipboard keeps the returned function even after the project is closed. So the function contains only ids, and
 * the memory of the layers can be freed.
 */
export function rememberRowLinks(layers: readonly Layer[]): RowLinker {
  const sourceRows = layers.map(({ row }) => row);
  const { links, clipsBefore } = currentLinks(sourceRows);
  return (copies, { isHome, isShifted }) => {
    const copiesFrom = (row: string) =>
      copies.filter((copy, i): copy is Layer => sourceRows[i] === row && copy !== undefined);
    const rows = new Map(
      Array.from(clipsBefore, ([row, before]) => [
        row,
        linkedRowForCopies(row, before, copiesFrom(row), isHome),
      ]),
    );
    for (const [i, copy] of copies.entries()) {
      const { parent, matte } = links[i]!;
      const matteRow = matte && rows.get(matte.row);
      const parentRow = parent && rows.get(parent);
      if (!copy?.row) continue;
      if (matteRow) Tracks._setMeta(copy.row, "matte", { ...matte, row: matteRow });
      // If the copy begins at another time than the original clip (`isShifted`), the parent row may show another clip
      // there. Following this clip would move the copy away from its place, so the copy isn't linked to the original
      // parent row.
      if (parentRow && !(isShifted && parentRow === parent)) Tracks._setMeta(copy.row, "parent", parentRow);
    }
  };
}
