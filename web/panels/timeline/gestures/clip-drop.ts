import type { Layer } from "../../../core/records";
import { type Row, Tracks } from "../../../model/tracks/api";
import type { TimelineView } from "../api";
import type { HeldClip } from "./held";
import { rowAt, rowBoxes, rowsEnd } from "./rows-at";

/** Where dragged clips go at the release. */
export type ClipDropTarget =
  { kind: "same" } | { kind: "join"; row: string } | { kind: "new"; above: string | null; y: number };

/** Less vertical motion than this keeps clips in their row. */
const LEAVES_ROW = 8;

export const SAME: ClipDropTarget = { kind: "same" };

/** Whether clips shifted by `delta` may join a row of another place. */
function fits(clips: readonly HeldClip[], delta: number, row: Row | null): row is Row {
  if (!row || row.clips.some((clip) => clip.locked)) return false;
  const ids = clips.map(({ layer }) => layer.id);
  return clips.every(
    ({ layer, start, dur }) =>
      Tracks.sameKind(layer, row.type) && Tracks.isFree(row.id, start + delta, dur, ids),
  );
}

/** A new row beside the one that the clips fill alone: it would only take its name and links from them. */
function isOwnPlace(clips: readonly HeldClip[], above: string | null): boolean {
  const rows = Tracks.rows();
  const index = rows.findIndex(({ id }) => id === clips[0]?.layer.row);
  const here = above === rows[index]?.id || above === (rows[index + 1]?.id ?? null);
  return here && rows[index]?.clips.length === clips.length;
}

/** Where clips of one row go that were pressed at `pressY` and shifted by `delta` since. */
export function findDrop(
  tl: TimelineView,
  pointer: { clientY: number },
  clips: readonly HeldClip[],
  delta: number,
  sourceRow: string,
  pressY: number,
): ClipDropTarget {
  const y = pointer.clientY;
  const rows = Math.abs(y - pressY) > LEAVES_ROW ? rowBoxes(tl.api.rowEls()) : [];
  if (!rows.length) return SAME;
  const opens = (above: string | null, at: number): ClipDropTarget =>
    isOwnPlace(clips, above) ? SAME : { kind: "new", above, y: at };
  const hit = rowAt(rows, y, Math.max(rowsEnd(tl), rows.at(-1)!.bottom));
  if (hit.kind === "new") return opens(hit.above, hit.y);
  if (hit.row === sourceRow) return SAME;
  if (fits(clips, delta, Tracks.rowById(hit.row))) return { kind: "join", row: hit.row };
  return opens(hit.row, rows.find(({ id }) => id === hit.row)!.top);
}

/** Puts clips where they were let go. */
export function dropClips(clips: Layer[], target: ClipDropTarget): void {
  if (!clips.length || target.kind === "same") return;
  if (target.kind === "join") Tracks.moveToRow(clips, target.row);
  else Tracks.moveToNewRow(clips, target.above);
}
