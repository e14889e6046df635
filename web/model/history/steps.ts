import { App } from "../../core/app";
import type { LayerRuntime } from "../../core/records";
import { bitmapBytes, bitmapInMemory, bitmapSize, packedOf } from "../../core/resting";
import { UI } from "../../ui/api";
import { Project, type ProjectSnapshot } from "../project/api";
import { History, type HistoryApi, type HistoryEntry, isEditing, type StepActions } from "./api";

/**
 * The original `undo` function of each undo step that restores the whole document. A feature may have replaced a
 * step's function by one that does something else. The step then no longer counts as a document step.
 */
const originalUndo = new WeakMap<HistoryEntry, () => void>();

export const isDocumentStep = (step: HistoryEntry): boolean => originalUndo.get(step) === step.undo;

/** Returns an object that identifies the pixels of a drawing: its bitmap, or the compressed pixels. */
const pixelsIn = (rt: LayerRuntime) => packedOf(rt) ?? bitmapInMemory(rt);

/**
 * Returns the size in bytes of the bitmaps whose layers the edit has deleted. Only the undo step keeps these bitmaps
 * in memory.
 */
function removedBytes(before: ProjectSnapshot, after: ProjectSnapshot): number {
  const removed = new Map<unknown, number>();
  for (const rt of before.runtimes()) if (bitmapSize(rt)) removed.set(pixelsIn(rt), bitmapBytes(rt));
  if (removed.size) for (const rt of after.runtimes()) removed.delete(pixelsIn(rt));
  return [...removed.values()].reduce((sum, bytes) => sum + bytes, 0);
}

let lastNumber = 0;

const bytesOf = (steps: readonly HistoryEntry[]): number =>
  steps.reduce((sum, step) => sum + (step._bytes ?? 0), 0);

/**
 * Deletes the oldest undo steps until the number of steps and their memory are within the limits. The newest step
 * always stays.
 */
function forgetOld(): void {
  const { undoStack, limit, maxBytes } = History;
  // Compress all undo steps before deleting any, because the compressed steps may fit into the memory limit.
  for (const step of undoStack) {
    if (bytesOf(undoStack) <= maxBytes) break;
    while (step.pack?.());
  }
  let bytes = 0;
  const tooMany = undoStack.findLastIndex((step, i) => {
    bytes += step._bytes ?? 0;
    const kept = undoStack.length - i;
    return kept > 1 && (kept > limit || bytes > maxBytes);
  });
  undoStack.splice(0, tooMany + 1);
}

/** Creates a step that restores the whole document. */
export function documentStep(
  label: string,
  key: string | null,
  before: ProjectSnapshot,
  after: ProjectSnapshot,
): HistoryEntry {
  const step: HistoryEntry = {
    label,
    key,
    before,
    after,
    _bytes: removedBytes(before, after),
    undo() {
      Project.restore(step.before as ProjectSnapshot);
      for (const actions of step.chained ?? []) actions.undo();
    },
    redo() {
      Project.restore(step.after as ProjectSnapshot);
      for (const actions of step.chained ?? []) actions.redo();
    },
  };
  originalUndo.set(step, step.undo);
  return step;
}

export function changed(step: HistoryEntry): void {
  if (!step.noDirty) App.markDirty(true);
  App.emit("history:changed");
}

/**
 * Runs the undo or redo of the newest step. If it fails, the step stays in its list, so that it can be tried again.
 */
function runNewest(action: "undo" | "redo", toast: string): void {
  const [from, to] =
    action === "undo" ? (["undoStack", "redoStack"] as const) : (["redoStack", "undoStack"] as const);
  const step = History[from].pop();
  if (!step) return;
  try {
    step[action]();
  } catch (error) {
    History[from].push(step);
    throw error;
  }
  History[to].push(step);
  changed(step);
  UI.toast(toast + step.label);
}

function mergedStep(steps: readonly HistoryEntry[], label: string): HistoryEntry {
  const [first] = steps as [HistoryEntry];
  if (steps.every(isDocumentStep)) {
    const chained = steps.flatMap((step) => step.chained ?? []);
    return Object.assign(first, {
      label,
      after: steps.at(-1)?.after,
      chained,
      _bytes: bytesOf(steps),
      time: performance.now(),
    });
  }
  return {
    label,
    time: performance.now(),
    number: first.number,
    noDirty: steps.every((step) => step.noDirty),
    get _bytes() {
      return bytesOf(steps);
    },
    pack: () => steps.some((step) => step.pack?.()),
    undo: () => {
      for (const step of steps.toReversed()) step.undo();
    },
    redo: () => {
      for (const step of steps) step.redo();
    },
  };
}

export const steps = {
  undoStack: [],
  redoStack: [],
  limit: 120,
  maxBytes: 512 * 1_048_576,

  push(entry: HistoryEntry): HistoryEntry {
    entry.time = performance.now();
    entry.number = ++lastNumber;
    History.undoStack.push(entry);
    forgetOld();
    History.redoStack = [];
    changed(entry);
    return entry;
  },

  /** During a drag, ends the drag and undoes what it has changed. */
  undo(): void {
    History.interrupt();
    runNewest("undo", "Hoàn tác: ");
  },

  /**
   * Redoes the step that was undone last. Does nothing while an edit is open: this edit is based on the present state
   * of the document, and will delete the redo steps when it ends.
   */
  redo(): void {
    if (!isEditing()) runNewest("redo", "Làm lại: ");
  },

  takeBack(since: HistoryEntry | undefined, redo = History.redoStack): boolean {
    const { undoStack } = History;
    const isLater = (step: HistoryEntry | undefined) => (step?.number ?? 0) > (since?.number ?? 0);
    if (!isLater(undoStack.at(-1))) return false;
    while (isLater(undoStack.at(-1))) undoStack.pop()?.undo();
    History.redoStack = redo;
    App.emit("history:changed");
    return true;
  },

  chain(step: HistoryEntry, actions: StepActions): void {
    if (isDocumentStep(step)) {
      step.chained = [...(step.chained ?? []), actions];
      return;
    }
    const { undo, redo } = step;
    step.undo = () => {
      undo.call(step);
      actions.undo();
    };
    step.redo = () => {
      redo.call(step);
      actions.redo();
    };
  },

  replaceTop(entry: HistoryEntry): HistoryEntry {
    History.undoStack.pop();
    return History.push(entry);
  },

  mergeTop(since: HistoryEntry | undefined, label?: string): HistoryEntry | undefined {
    const stack = History.undoStack;
    // Compare numbers instead of searching for `since` itself: that step may already have been deleted, because the
    // history keeps only a limited number of steps.
    const index = stack.findIndex((step) => (step.number ?? 0) > (since?.number ?? 0));
    if (index < 0 || index === stack.length - 1) return stack[index];
    const merged = mergedStep(stack.slice(index), label ?? (stack[index] as HistoryEntry).label);
    stack.splice(index, stack.length, merged);
    App.emit("history:changed");
    return merged;
  },

  trim(keep: number): void {
    const { undoStack } = History;
    if (undoStack.length <= keep) return;
    History.undoStack = undoStack.slice(undoStack.length - keep);
    History.redoStack = [];
    App.emit("history:changed");
  },
} satisfies Partial<HistoryApi>;
