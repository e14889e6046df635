import { App, type EditOptions } from "../../core/app";
import type { ProjectChange } from "../../core/events";
import { dragNumber } from "../../ui/drag";
import { Project, type ProjectSnapshot } from "../project/api";
import { Tracks } from "../tracks/api";
import {
  commitWorks,
  History,
  type HistoryApi,
  type HistoryEntry,
  type HistoryTx,
  type StepActions,
} from "./api";
import { changed, documentStep, isDocumentStep } from "./steps";

/** Edits with the same key become one undo step if less than this many milliseconds lie between them. */
const MERGE_MS = 1000;

const extendsStep = (top: HistoryEntry | undefined, key: string | undefined): top is HistoryEntry =>
  Boolean(key && top?.after && top.key === key && performance.now() - (top.time ?? 0) < MERGE_MS);

const openTransactions = new Set<Transaction>();

/** Number of nested edits that are running, and the changes to report when the outermost one ends. */
let runningEdits = 0;
let pendingChange: ProjectChange | null = null;

/**
 * Combines the descriptions of two changes, so that a single event reports both. `source` (what has caused the
 * change) and `places` (only positions, rotations or scales have changed) stay only if they are true for both.
 */
function combineChanges(first: ProjectChange | null, second: ProjectChange): ProjectChange {
  const both = { ...first, ...second };
  if (first && first.source !== second.source) delete both.source;
  if (first && !(first.places && second.places)) delete both.places;
  return both;
}

function withSingleEvent<T>(work: () => T): T {
  runningEdits++;
  try {
    return work();
  } finally {
    runningEdits--;
    const change = pendingChange;
    if (!runningEdits) pendingChange = null;
    if (!runningEdits && change) App.emit("project:changed", change);
  }
}

/**
 * Whether a large edit is running that contains many other edits (option `whole` of `App.edit`). The inner edits then
 * take no snapshots of the document for undo, because only the large edit becomes an undo step.
 */
let isInLargeEdit = false;

/**
 * Features can run functions at the beginning (`begin`) and at the end (`run`) of every edit that can be undone. Calls
 * all `begin` functions, and returns their results by feature id. Each `run` function gets the result of its feature.
 */
function startCommitWorks(): ReadonlyMap<string, unknown> {
  const beginResults = new Map<string, unknown>();
  commitWorks.each((work) => beginResults.set(work.id, work.begin?.()));
  return beginResults;
}

const finishCommitWorks = (beginResults: ReadonlyMap<string, unknown>) =>
  commitWorks.each((work) => work.run?.(beginResults.get(work.id)));

/**
 * Runs `fn`, an edit that is part of a larger edit. Only the larger edit becomes an undo step, so no snapshot of the
 * document is taken here. Snapshots often take longer than the edit itself.
 */
function runInsideLargeEdit<T>(fn: () => T, { change = { structure: true } }: EditOptions = {}): T {
  commitWorks.each((work) => work.finish?.());
  const beginResults = startCommitWorks();
  const result = fn();
  finishCommitWorks(beginResults);
  History.announce(change);
  return result;
}

/**
 * Runs an edit that contains many other edits. While `isInLargeEdit` is true, these inner edits take no snapshots of
 * the document for undo.
 */
function runLargeEdit<T>(fn: () => T): T {
  isInLargeEdit = true;
  try {
    return fn();
  } finally {
    isInLargeEdit = false;
  }
}

class Transaction implements HistoryTx {
  /** The newest undo step when the transaction began. */
  readonly #newestStepBefore = History.undoStack.at(-1);
  readonly #redo = History.redoStack;
  readonly #before: ProjectSnapshot = Project.snapshot();
  readonly #startResults: ReadonlyMap<string, unknown> = startCommitWorks();

  constructor(readonly label: string) {}

  commit = ({ coalesce, change = { structure: true } }: EditOptions = {}): boolean =>
    withSingleEvent(() => {
      const recorded = openTransactions.has(this) && this.#record(coalesce);
      if (recorded) History.announce(change);
      return recorded;
    });

  #record(coalesce?: string): boolean {
    try {
      finishCommitWorks(this.#startResults);
      const after = Project.snapshot();
      const chained = this.#removeInnerSteps();
      if (after.equals(this.#before) && !chained.length) return false;
      const top = History.undoStack.at(-1);
      if (extendsStep(top, coalesce)) {
        top.after = after;
        this.#merge(top, chained);
      } else {
        const step = documentStep(this.label, coalesce ?? null, this.#before, after);
        History.push(Object.assign(step, { chained }));
      }
      return true;
    } finally {
      openTransactions.delete(this);
    }
  }

  #merge(step: HistoryEntry, chained: readonly StepActions[]): void {
    Object.assign(step, { time: performance.now(), chained: [...(step.chained ?? []), ...chained] });
    History.redoStack = [];
    changed(step);
  }

  /**
   * Removes the undo steps of inner edits, because the step of this transaction includes their changes. Steps that
   * restore only pixels stay.
   */
  #removeInnerSteps(): StepActions[] {
    const isInner = (step: HistoryEntry) =>
      (step.number ?? 0) > (this.#newestStepBefore?.number ?? 0) && isDocumentStep(step);
    const inner = History.undoStack.filter(isInner);
    if (!inner.length) return [];
    History.undoStack = History.undoStack.filter((step) => !inner.includes(step));
    App.emit("history:changed");
    return inner.flatMap((step) => step.chained ?? []);
  }

  cancel = (): void => {
    if (!openTransactions.delete(this) || Project.snapshot().equals(this.#before)) return;
    App.markDirty(true);
    History.announce({ structure: true });
  };

  takeBack = (): void => {
    if (!openTransactions.delete(this)) return;
    History.takeBack(this.#newestStepBefore);
    if (!Project.snapshot().equals(this.#before)) Project.restore(this.#before);
    if (History.redoStack === this.#redo) return;
    History.redoStack = this.#redo;
    App.emit("history:changed");
  };

  /**
   * Ends the transaction early, for example because the user presses undo. The document keeps what was changed so far.
   * This becomes an undo step, unless another feature has added a step since the transaction began: undoing this
   * transaction would then also undo that step.
   */
  interrupt(): void {
    if (History.undoStack.at(-1) === this.#newestStepBefore) this.commit();
    else this.cancel();
  }
}

/** Runs a part of an edit. If it throws an error, the whole edit is undone. */
function orTakeBack<T>(transaction: HistoryTx, work: () => T): T {
  const before = pendingChange;
  try {
    return work();
  } catch (error) {
    pendingChange = before;
    transaction.takeBack();
    throw error;
  }
}

/**
 * The edit to which all steps of the current drag of a number or slider belong, and the options for its commit; null if
 * the drag has changed nothing yet. The commit applies rules such as "clips of a row don't overlap". It follows only at
 * the end of the drag, because these rules must not act on the values in between.
 */
let dragEdit: { transaction: HistoryTx; options: EditOptions } | null = null;
let isDragStep = false;

/** Runs one step of a drag. All steps of a drag belong to the same transaction. */
function runDragStep<T>(label: string, fn: () => T, options: EditOptions): T {
  return withSingleEvent(() => {
    const isOpen = dragEdit && openTransactions.has(dragEdit.transaction as Transaction);
    const transaction = isOpen ? dragEdit!.transaction : History.begin(label);
    dragEdit = { transaction, options: { change: options.change } };
    isDragStep = true;
    try {
      return orTakeBack(transaction, () => runInsideDragStep(fn, options));
    } finally {
      isDragStep = false;
    }
  });
}

/** Runs an edit that was started during a step of a drag. The edit becomes a part of the drag's undo step. */
function runInsideDragStep<T>(fn: () => T, { change = { structure: true } }: EditOptions = {}): T {
  const result = fn();
  History.announce(change);
  return result;
}

App.on("drag:ended", ({ cancelled }) => {
  const ended = dragEdit;
  dragEdit = null;
  if (cancelled) ended?.transaction.takeBack();
  else if (ended) orTakeBack(ended.transaction, () => ended.transaction.commit(ended.options));
});

export const transactions = {
  get open(): number {
    return openTransactions.size;
  },

  /**
   * Deletes all undo steps and closes open transactions. Otherwise these transactions would add steps that restore
   * the old project.
   */
  clear(): void {
    openTransactions.clear();
    History.undoStack = [];
    History.redoStack = [];
    App.emit("history:changed");
  },

  interrupt(): void {
    App.emit("drag:interrupt");
    for (const transaction of [...openTransactions].reverse()) transaction.interrupt();
  },

  begin(label: string): HistoryTx {
    commitWorks.each((work) => work.finish?.());
    const transaction = new Transaction(label);
    openTransactions.add(transaction);
    return transaction;
  },

  commit<T>(label: string, fn: () => T, options?: EditOptions): T {
    if (isInLargeEdit) return runInsideLargeEdit(fn, options);
    if (isDragStep) return runInsideDragStep(fn, options);
    if (options?.coalesce && dragNumber() && !runningEdits) return runDragStep(label, fn, options);
    return withSingleEvent(() => {
      const transaction = History.begin(label);
      return orTakeBack(transaction, () => {
        const result = options?.whole ? runLargeEdit(fn) : fn();
        transaction.commit(options);
        return result;
      });
    });
  },

  announce(change) {
    if (runningEdits) pendingChange = combineChanges(pendingChange, change);
    else App.emit("project:changed", change);
  },
} satisfies Partial<HistoryApi>;

/**
 * Puts the timeline rows in order before each undo step is recorded, so that, for example, the clips of a row don't
 * overlap.
 */
commitWorks.add({ id: "rows", order: 90, run: () => Tracks.normalize() });
