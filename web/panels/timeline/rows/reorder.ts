import { App } from "../../../core/app";
import { Inplace } from "../../../model/inplace/api";
import { Tracks } from "../../../model/tracks/api";
import type { Timeline } from "../timeline";

const ROW_TYPE = "text/svl-row";
const CONTEXT_TYPE = "text/svl-rowctx";
const DROP_CLASSES = ["drop-up", "drop-down"];

/** The timeline whose row is being dragged. Rows can't be dropped on another timeline. */
let source: Timeline | null = null;

/**
 * Returns a text that tells to which composition a timeline row belongs. It contains the ids of the layers in which
 * this composition is nested (`ipctx`).
 */
const compositionKeyOf = (row: HTMLElement) => `c:${row.dataset.ipctx ?? ""}`;
const rowAt = (event: Event) => (event.target as Element).closest<HTMLElement>(".tl-row.layer");

function inLowerHalf(row: HTMLElement, { clientY }: DragEvent): boolean {
  const { top, height } = row.getBoundingClientRect();
  return clientY > top + height / 2;
}

function moveRow(rowId: string, target: string, below: boolean): void {
  App.edit("Đổi thứ tự hàng", () => {
    const from = Tracks.rowIndex(rowId);
    const to = Tracks.rowIndex(target) + (below ? 1 : 0);
    Tracks.moveRowTo(rowId, from < to ? to - 1 : to);
  });
}

function drop(tl: Timeline, event: DragEvent): void {
  const row = rowAt(event);
  row?.classList.remove(...DROP_CLASSES);
  const id = event.dataTransfer?.getData(ROW_TYPE);
  if (!row || !id || id === row.dataset.row) return;
  event.preventDefault();
  event.stopPropagation();
  const dragged = event.dataTransfer!.getData(CONTEXT_TYPE) || "c:";
  const here = compositionKeyOf(row);
  if (source !== tl || dragged !== here || here !== `c:${Inplace.ctxKey()}`) return;
  moveRow(id, row.dataset.row!, inLowerHalf(row, event));
}

/** Lets rows be reordered by dragging their headers. */
export function reorderByDrag(tl: Timeline): void {
  const { rows } = tl;
  rows.addEventListener("dragstart", (event) => {
    const row = rowAt(event);
    if (!row?.dataset.row || !event.dataTransfer || !(event.target as Element).matches(".tl-head")) return;
    source = tl;
    event.dataTransfer.setData(ROW_TYPE, row.dataset.row);
    event.dataTransfer.setData(CONTEXT_TYPE, compositionKeyOf(row));
    event.dataTransfer.effectAllowed = "move";
  });
  rows.addEventListener("dragover", (event) => {
    const row = rowAt(event);
    if (!row || !event.dataTransfer?.types.includes(ROW_TYPE)) return;
    event.preventDefault();
    const below = inLowerHalf(row, event);
    row.classList.toggle("drop-down", below);
    row.classList.toggle("drop-up", !below);
  });
  rows.addEventListener("dragleave", (event) => {
    const row = rowAt(event);
    if (row && !row.contains(event.relatedTarget as Node | null)) row.classList.remove(...DROP_CLASSES);
  });
  rows.addEventListener("drop", (event) => drop(tl, event));
  rows.addEventListener("dragend", () => {
    source = null;
  });
}
