import { App } from "../../../core/app";
import { History, type HistoryEntry } from "../../../model/history/api";
import type { SelectionOp, SelectionSnapshot } from "../selection-api";
import { maskOfRuns, runsOf } from "./masks/mask";
import { select, selectionState } from "./state";
import { sizeOf, supported } from "./target";

const SUFFIX = { replace: "", add: " (cộng)", sub: " (trừ)" } satisfies Record<SelectionOp, string>;

export const opLabel = (base: string, op: SelectionOp): string => base + SUFFIX[op];

/**
 * The last compressed copy of the selection. It is reused until the selection changes, because compressing a large
 * mask takes milliseconds.
 */
let lastSnapshot: { version: number; snapshot: SelectionSnapshot | null } = { version: 0, snapshot: null };

export function takeSnapshot(): SelectionSnapshot | null {
  const { selection, version } = selectionState;
  if (lastSnapshot.version !== version) {
    const { layerId, w, h, mask } = selection ?? {};
    lastSnapshot = { version, snapshot: mask ? { layerId: layerId!, w: w!, h: h!, r: runsOf(mask) } : null };
  }
  return lastSnapshot.snapshot;
}

export function restore(snapshot: SelectionSnapshot | null): void {
  const layer = App.getLayer(snapshot?.layerId);
  const size = supported(layer) ? sizeOf(layer) : null;
  if (!snapshot || size?.w !== snapshot.w || size.h !== snapshot.h) {
    select(null);
    return;
  }
  const { layerId, w, h, r } = snapshot;
  select({ layerId, w, h, mask: maskOfRuns(r, w * h) });
}

function isSameSelection(a: SelectionSnapshot | null, b: SelectionSnapshot | null): boolean {
  if (!a || !b || a === b) return a === b;
  if (a.layerId !== b.layerId || a.w !== b.w || a.h !== b.h || a.r.length !== b.r.length) return false;
  return a.r.every((v, i) => v === b.r[i]);
}

/**
 * Returns the newest undo step, or null if there is none. The result must not be undefined, because `record` would
 * replace it by its default argument.
 */
const newestStep = (): HistoryEntry | null => History.undoStack.at(-1) ?? null;

/**
 * Creates an undo step for a change of the selection, which doesn't count as a change of the project. `before`: the
 * selection before the change. `top`: the newest undo step before the change. If a newer step exists now, the change
 * of the selection is added to this newer step.
 */
export function record(
  label: string,
  before: SelectionSnapshot | null,
  top: HistoryEntry | null = newestStep(),
): HistoryEntry | null {
  const after = takeSnapshot();
  if (isSameSelection(before, after)) return null;
  const actions = { undo: () => restore(before), redo: () => restore(after) };
  const newestNow = newestStep();
  if (newestNow && newestNow !== top) {
    History.chain(newestNow, actions);
    return newestNow;
  }
  const _bytes = (before?.r.byteLength ?? 0) + (after?.r.byteLength ?? 0);
  return History.push({ label, kind: "pixelsel", noDirty: true, _bytes, ...actions });
}

let depth = 0;

/** Runs a change of the selection as one undo step. Nested calls become part of the same step. */
export function step<T>(label: string, change: () => T): T {
  const before = takeSnapshot();
  const top = newestStep();
  let result: T;
  depth++;
  try {
    result = change();
  } finally {
    depth--;
  }
  if (!depth) record(label, before, top);
  return result;
}
