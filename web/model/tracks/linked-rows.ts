/**
 * A timeline row can have another row as its parent or matte. If that row contains several clips, they take turns. A
 * clip that gets a row of its own, or the copy of a clip, keeps them all with the functions of this file. Otherwise it
 * would only keep the one that was active at its start.
 */

import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import type { RowMeta } from "../comp";
import { isPiece } from "../pieces";
import { Tracks } from "./api";

type Links = Pick<RowMeta, "parent" | "matte">;

/** Whether different clips of the row take turns. A single clip, even if it was cut, is known by its own id. */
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

/** Returns the id of a new row for clips of the row `from`, with the same parent and matte. */
export function newRowLike(
  from: string | undefined,
  comp: Composition = App.project.comp,
  layers: Layer[] = App.project.layers,
): string {
  const { parent, matte } = linksOf(from, comp, layers);
  const row = Tracks.newRowId(comp);
  if (parent) Tracks._setMeta(row, "parent", parent, comp);
  if (matte) Tracks._setMeta(row, "matte", matte, comp);
  return row;
}

/**
 * Returns the row that is parent or matte of copies if `row` was that of the originals. `before` contains the clips that
 * `row` had, and `copies` the copies of them, which are put on one row.
 */
function successorOf(
  row: string,
  before: readonly Layer[],
  copies: readonly Layer[],
  isHome: boolean,
): string | undefined {
  const isIntact = isHome && before.every(({ id }) => App.getLayer(id)?.row === row);
  if (!copies.length || (isIntact && copies.length < before.length))
    return isHome && Tracks.rowById(row) ? row : undefined;
  for (const copy of copies) copy.row = copies[0]!.row;
  return copies[0]!.row;
}

/** Gives a row a new id. Its settings stay, and it remains the parent or matte of other rows. Returns the new id. */
function renewRow(from: string): string {
  const { comp } = App.project;
  const row = Tracks.newRowId(comp);
  const { [from]: own, ...rows } = comp.rows ?? {};
  if (own) comp.rows = { ...rows, [row]: own };
  for (const meta of Object.values(comp.rows ?? {})) {
    if (meta.parent === from) meta.parent = row;
    if (meta.matte?.row === from) meta.matte = { ...meta.matte, row };
  }
  return row;
}

/** Returns the id of a new row to which these clips are going to be moved. */
export function newRowFor(clips: readonly Layer[]): string {
  const [from, ...others] = new Set(clips.map(({ row }) => row));
  if (!from || others.length) return Tracks.newRowId();
  return Tracks.clipsOf(from).every((clip) => clips.includes(clip)) ? renewRow(from) : newRowLike(from);
}

export interface CopiedRowsOptions {
  /** Whether the copies are in the composition of the original layers. */
  isHome: boolean;
  /** Whether the copies begin at another time than the original layers. */
  isShifted?: boolean;
}

/**
 * Gives the rows of copied layers the same parents and mattes. `copies` has the order of the original layers, with gaps
 * for layers that weren't copied.
 */
export type RowLinker = (copies: readonly (Layer | undefined)[], options: CopiedRowsOptions) => void;

/** Remembers the parents and mattes of the layers' rows, until the layers have been copied. */
export function rememberRowLinks(layers: readonly Layer[]): RowLinker {
  const { comp, layers: all } = App.project;
  const from = layers.map(({ row }) => row);
  const links = from.map((row) => linksOf(row, comp, all));
  const linked = links
    .flatMap(({ parent, matte }) => [parent, matte?.row])
    .filter((row) => row !== undefined);
  const clipsBefore = new Map(linked.map((row) => [row, Tracks.clipsOf(row, all)]));
  return (copies, { isHome, isShifted }) => {
    const copiesFrom = (row: string) =>
      copies.filter((copy, i): copy is Layer => from[i] === row && copy !== undefined);
    const rows = new Map(
      Array.from(clipsBefore, ([row, before]) => [row, successorOf(row, before, copiesFrom(row), isHome)]),
    );
    for (const [i, copy] of copies.entries()) {
      const { parent, matte } = links[i]!;
      const matteRow = matte && rows.get(matte.row);
      const parentRow = parent && rows.get(parent);
      if (!copy?.row) continue;
      if (matteRow) Tracks._setMeta(copy.row, "matte", { ...matte, row: matteRow });
      // At another time, another clip of the parent's row would move the copy away from its place.
      if (parentRow && !(isShifted && parentRow === parent)) Tracks._setMeta(copy.row, "parent", parentRow);
    }
  };
}
