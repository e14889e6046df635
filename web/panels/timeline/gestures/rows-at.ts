import { Inplace } from "../../../model/inplace/api";
import type { TimelineView } from "../api";

/** Vertical range of a timeline row in client pixels. */
export interface RowBox {
  id: string;
  top: number;
  bottom: number;
}

export type RowHit =
  /** The pointer is over a layer row, or over the extra rows below it that show its keyframes. */
  | { kind: "on"; row: string }
  /** The pointer is between rows. A new row would open at `y`, above the row `above`; null means below all rows. */
  | { kind: "new"; above: string | null; y: number };

/** A pointer within this many pixels below a row's top edge means a new row above it. */
const NEW_ROW_ZONE = 6;

/**
 * Returns the row at the height `y` of the pointer, or the place where a new row would be inserted. `bottom` is the
 * end of the last row. If the pointer is below `bottom`, or less than `margin` pixels above it, the new row comes
 * last.
 */
export function rowAt(rows: readonly RowBox[], y: number, bottom: number, margin = 0): RowHit {
  const first = rows[0];
  if (!first || y >= Math.max(first.top + NEW_ROW_ZONE, bottom - margin))
    return { kind: "new", above: null, y: bottom };
  const row = rows.findLast(({ top }) => top <= y) ?? first;
  return y < row.top + NEW_ROW_ZONE
    ? { kind: "new", above: row.id, y: row.top }
    : { kind: "on", row: row.id };
}

/** Returns the vertical ranges of timeline rows, to find the row under the pointer. */
export function rowBoxes(elements: readonly HTMLElement[]): RowBox[] {
  return elements.map((el) => {
    const { top, bottom } = el.getBoundingClientRect();
    return { id: el.dataset["row"]!, top, bottom };
  });
}

/**
 * Returns the client y where the last row of the edited composition ends, including the rows of compositions nested
 * in it.
 *
 * Each row's element stores in `data-ipctx` the ids of the layers in which its composition is nested. `ctxKey`
 * returns these ids for the edited composition.
 */
export function rowsEnd(tl: TimelineView): number {
  const editedChain = Inplace.ctxKey();
  const isInEditedComp = ({ dataset }: HTMLElement) =>
    !editedChain || `${dataset["ipctx"]},`.startsWith(`${editedChain},`);
  const lines = [...tl.rows.querySelectorAll<HTMLElement>(".tl-row")];
  return lines.findLast(isInEditedComp)?.getBoundingClientRect().bottom ?? 0;
}
