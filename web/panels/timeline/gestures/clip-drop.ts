import type { Layer } from "../../../core/records";
import { type Row, Tracks } from "../../../model/tracks/api";
import type { TimelineView } from "../api";
import type { ClipBefore } from "./held";
import { rowAt, rowBoxes, rowsEnd } from "./rows-at";

/** Where dragged clips go when they are released. */
export type ClipDropTarget =
  { kind: "same" } | { kind: "join"; row: string } | { kind: "new"; above: string | null; y: number };

/** Dragged clips stay in their row if the pointer moves vertically by less than this many pixels. */
const MIN_ROW_CHANGE = 8;

export const SAME_ROW: ClipDropTarget = { kind: "same" };

/** Whether the clips, shifted by `delta` seconds, fit into the row. */
function fits(clips: readonly ClipBefore[], delta: number, row: Row | null): row is Row {
  if (!row || row.clips.some((clip) => clip.locked)) return false;
  const ids = clips.map(({ layer }) => layer.id);
  return clips.every(
    ({ layer, start, dur }) =>
      Tracks.sameKind(layer, row.type) && Tracks.isFree(row.id, start + delta, dur, ids),
  );
}

/**
 * Whether moving the clips into a new row above `rowBelow` would change nothing, because they are the only clips of
 * their row and the new row would be next to it. The clips then stay in their row, which keeps its name.
 */
function replacesOwnRow(clips: readonly ClipBefore[], rowBelow: string | null): boolean {
  const rows = Tracks.rows();
  const index = rows.findIndex(({ id }) => id === clips[0]?.layer.row);
  const isAdjacent = rowBelow === rows[index]?.id || rowBelow === (rows[index + 1]?.id ?? null);
  return isAdjacent && rows[index]?.clips.length === clips.length;
}

/**
 * Finds the row into which dragged clips of one row would be dropped. `delta` is the shift of the clips in seconds,
 * `pressY` the client y where the drag started.
 */
export function findDrop(
  tl: TimelineView,
  pointer: { clientY: number },
  clips: readonly ClipBefore[],
  delta: number,
  sourceRow: string,
  pressY: number,
): ClipDropTarget {
  const y = pointer.clientY;
  const rows = Math.abs(y - pressY) > MIN_ROW_CHANGE ? rowBoxes(tl.api.rowEls()) : [];
  if (!rows.length) return SAME_ROW;
  const opens = (above: string | null, at: number): ClipDropTarget =>
    replacesOwnRow(clips, above) ? SAME_ROW : { kind: "new", above, y: at };
  const hit = rowAt(rows, y, Math.max(rowsEnd(tl), rows.at(-1)!.bottom));
  if (hit.kind === "new") return opens(hit.above, hit.y);
  if (hit.row === sourceRow) return SAME_ROW;
  if (fits(clips, delta, Tracks.rowById(hit.row))) return { kind: "join", row: hit.row };
  return opens(hit.row, rows.find(({ id }) => id === hit.row)!.top);
}

/** Moves the clips to their target row. */
export function dropClips(clips: Layer[], target: ClipDropTarget): void {
  if (!clips.length || target.kind === "same") return;
  if (target.kind === "join") Tracks.moveToRow(clips, target.row);
  else Tracks.moveToNewRow(clips, target.above);
}
