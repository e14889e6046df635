import { Inplace } from "../../../model/inplace/api";
import type { TimelineView } from "../api";

/** A row on screen, in client pixels. */
export interface RowBox {
  id: string;
  top: number;
  bottom: number;
}

export type RowHit =
  /** Over a row, or over the lanes below it. */
  | { kind: "on"; row: string }
  /** Between rows: a new one opens above `above`, or at the bottom. `y` is where. */
  | { kind: "new"; above: string | null; y: number };

/** How far below its top edge a row means "above me". */
const EDGE = 6;

/** What a pointer at `y` means among rows that end at `bottom`; `margin` pixels above it count as below. */
export function rowAt(rows: readonly RowBox[], y: number, bottom: number, margin = 0): RowHit {
  const first = rows[0];
  if (!first || y >= Math.max(first.top + EDGE, bottom - margin))
    return { kind: "new", above: null, y: bottom };
  const row = rows.findLast(({ top }) => top <= y) ?? first;
  return y < row.top + EDGE ? { kind: "new", above: row.id, y: row.top } : { kind: "on", row: row.id };
}

/** The rows that can take clips. */
export function rowBoxes(elements: readonly HTMLElement[]): RowBox[] {
  return elements.map((el) => {
    const { top, bottom } = el.getBoundingClientRect();
    return { id: el.dataset["row"]!, top, bottom };
  });
}

/** Where the lines of the edited composition end, in client pixels. The element around them fills the panel. */
export function rowsEnd(tl: TimelineView): number {
  const chain = Inplace.ctxKey();
  const isInside = ({ dataset }: HTMLElement) => !chain || `${dataset["ipctx"]},`.startsWith(`${chain},`);
  const lines = [...tl.rows.querySelectorAll<HTMLElement>(".tl-row")];
  return lines.findLast(isInside)?.getBoundingClientRect().bottom ?? 0;
}
