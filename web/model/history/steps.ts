import { App } from "../../core/app";
import { UI } from "../../ui/api";
import { Project, type ProjectSnapshot } from "../project/api";
import { commitWorks, History, type HistoryApi, type HistoryEntry, type StepActions } from "./api";

/** The undo of each step that exchanges the document, to tell whether a feature has put its own in the place. */
const plainUndo = new WeakMap<HistoryEntry, () => void>();

export const isDocumentStep = (step: HistoryEntry): boolean => plainUndo.get(step) === step.undo;

/** The bitmaps of layers that the edit has removed live on in the step alone. */
function removedBytes(before: ProjectSnapshot, after: ProjectSnapshot): number {
  let bytes = 0;
  for (const [id, { canvas }] of before.rts) {
    if (canvas && !after.rts.has(id)) bytes += canvas.width * canvas.height * 4;
  }
  return bytes;
}

/** The step of a drag under way. The document changes at every motion, so it is looked at when something needs it. */
let growing: HistoryEntry | null = null;

export function grow(step: HistoryEntry): void {
  growing = step;
}

/** From here on the document may change by something else than the drag. */
export function endGrowth(): void {
  const step = growing;
  growing = null;
  if (step) step.after = Project.snapshot();
}
App.on("drag:ended", endGrowth);

let pushed = 0;

const bytesOf = (steps: readonly HistoryEntry[]): number =>
  steps.reduce((sum, step) => sum + (step._bytes ?? 0), 0);

/** Forgets the oldest steps beyond both limits. The newest one stays in any case. */
function forgetOld(): void {
  const { undoStack, limit, maxBytes } = History;
  // Nothing is forgotten for lack of a pause in which it could have been made smaller.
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

/** A step that restores the whole document. */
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
  plainUndo.set(step, step.undo);
  return step;
}

export function changed(step: HistoryEntry): void {
  if (!step.noDirty) App.markDirty(true);
  App.emit("history:changed");
}

/** A step that fails stays where it was, so that nothing is lost and it can be tried again. */
function play(action: "undo" | "redo", toast: string): void {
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

function inOne(steps: readonly HistoryEntry[], label: string): HistoryEntry {
  const [first] = steps as [HistoryEntry];
  if (steps.every(isDocumentStep)) {
    const chained = steps.flatMap((step) => step.chained ?? []);
    return Object.assign(first, {
      label,
      after: steps.at(-1)?.after,
      chained,
      _bytes: bytesOf(steps),
      time: Date.now(),
    });
  }
  return {
    label,
    time: Date.now(),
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
    endGrowth();
    entry.time = Date.now();
    entry.number = ++pushed;
    History.undoStack.push(entry);
    forgetOld();
    History.redoStack = [];
    changed(entry);
    return entry;
  },

  /** In the middle of a drag it takes the drag back; the rest of the drag then finds its layers gone. */
  undo(): void {
    History.interrupt();
    endGrowth();
    play("undo", "Hoàn tác: ");
  },

  /** An edit under way follows on the present state: there is nothing to redo after it. */
  redo(): void {
    const isBusy = History.open || commitWorks.first((work) => work.isUnderWay?.());
    if (!isBusy) play("redo", "Làm lại: ");
  },

  takeBack(since: HistoryEntry | undefined): boolean {
    endGrowth();
    const { undoStack } = History;
    const isLater = (step: HistoryEntry | undefined) => (step?.number ?? 0) > (since?.number ?? 0);
    if (!isLater(undoStack.at(-1))) return false;
    while (isLater(undoStack.at(-1))) undoStack.pop()?.undo();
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
    endGrowth();
    const stack = History.undoStack;
    // By number, as the earlier step itself may have left the full stack meanwhile.
    const index = stack.findIndex((step) => (step.number ?? 0) > (since?.number ?? 0));
    if (index < 0 || index === stack.length - 1) return stack[index];
    const merged = inOne(stack.slice(index), label ?? (stack[index] as HistoryEntry).label);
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
