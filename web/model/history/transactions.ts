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
import { changed, documentStep, endGrowth, grow, isDocumentStep } from "./steps";

/** Edits of one key that follow each other faster than this become one step; those of a drag always do. */
const MERGE_MS = 1000;

function follows(top: HistoryEntry | undefined, key: string | undefined): top is HistoryEntry {
  if (!key || !top?.after || top.key !== key || (top.drag ?? 0) !== dragNumber()) return false;
  return dragNumber() > 0 || Date.now() - (top.time ?? 0) < MERGE_MS;
}

const open = new Set<Transaction>();

/** How many edits run now, one inside the other, and what they have to tell when the outermost is done. */
let running = 0;
let untold: ProjectChange | null = null;

/** What is left of the source and of `places` when several changes are told as one: they speak of all of them. */
function together(first: ProjectChange | null, second: ProjectChange): ProjectChange {
  const both = { ...first, ...second };
  if (first && first.source !== second.source) delete both.source;
  if (first && !(first.places && second.places)) delete both.places;
  return both;
}

function tellLater<T>(work: () => T): T {
  running++;
  try {
    return work();
  } finally {
    running--;
    const change = untold;
    if (!running) untold = null;
    if (!running && change) App.emit("project:changed", change);
  }
}

/** Whether an edit with the option `whole` runs. */
let isWhole = false;

/** What each work notes when an edit begins. */
function beginWorks(): ReadonlyMap<string, unknown> {
  const noted = new Map<string, unknown>();
  commitWorks.each((work) => noted.set(work.id, work.begin?.()));
  return noted;
}

const runWorks = (noted: ReadonlyMap<string, unknown>) =>
  commitWorks.each((work) => work.run?.(noted.get(work.id)));

/** An edit inside one with the option `whole`. It takes no snapshots, which cost more than most edits themselves. */
function part<T>(fn: () => T, { change = { structure: true } }: EditOptions = {}): T {
  commitWorks.each((work) => work.finish?.());
  const noted = beginWorks();
  const result = fn();
  runWorks(noted);
  History.announce(change);
  return result;
}

/** Runs the function of an edit with the option `whole`. */
function wholly<T>(fn: () => T): T {
  isWhole = true;
  try {
    return fn();
  } finally {
    isWhole = false;
  }
}

class Transaction implements HistoryTx {
  readonly #top = History.undoStack.at(-1);
  /** The step before its own: what it goes on with is the same step. */
  readonly #since: HistoryEntry | undefined;
  readonly #redo = History.redoStack;
  /** The step of the drag that it goes on with. */
  readonly #drag: HistoryEntry | null;
  readonly #before: ProjectSnapshot;
  readonly #noted: ReadonlyMap<string, unknown>;

  constructor(
    readonly label: string,
    coalesce?: string,
  ) {
    this.#drag = dragNumber() && follows(this.#top, coalesce) ? this.#top : null;
    this.#since = this.#drag ? History.undoStack.at(-2) : this.#top;
    if (!this.#drag) endGrowth();
    // Another snapshot for each motion of the pointer would make drags in large projects stutter.
    this.#before = this.#drag?.before ?? Project.snapshot();
    this.#noted = beginWorks();
  }

  commit = ({ coalesce, change = { structure: true } }: EditOptions = {}): boolean =>
    tellLater(() => {
      const recorded = open.has(this) && this.#record(coalesce);
      if (recorded) History.announce(change);
      return recorded;
    });

  #record(coalesce?: string): boolean {
    try {
      runWorks(this.#noted);
      if (this.#drag) {
        this.#merge(this.#drag, this.#takeOver());
        grow(this.#drag);
        return true;
      }
      const after = Project.snapshot();
      const chained = this.#takeOver();
      if (after.equals(this.#before) && !chained.length) return false;
      const top = History.undoStack.at(-1);
      if (follows(top, coalesce)) {
        top.after = after;
        this.#merge(top, chained);
      } else {
        const step = documentStep(this.label, coalesce ?? null, this.#before, after);
        History.push(Object.assign(step, { chained, drag: dragNumber() }));
      }
      return true;
    } finally {
      open.delete(this);
    }
  }

  #merge(step: HistoryEntry, chained: readonly StepActions[]): void {
    Object.assign(step, { time: Date.now(), chained: [...(step.chained ?? []), ...chained] });
    History.redoStack = [];
    changed(step);
  }

  /** The steps of edits inside of this one would have nothing left to undo: it spans them. */
  #takeOver(): StepActions[] {
    const inside = (step: HistoryEntry) =>
      (step.number ?? 0) > (this.#top?.number ?? 0) && isDocumentStep(step);
    const inner = History.undoStack.filter(inside);
    if (!inner.length) return [];
    History.undoStack = History.undoStack.filter((step) => !inner.includes(step));
    App.emit("history:changed");
    return inner.flatMap((step) => step.chained ?? []);
  }

  cancel = (): void => {
    if (!open.delete(this) || Project.snapshot().equals(this.#before)) return;
    App.markDirty(true);
    History.announce({ structure: true });
  };

  takeBack = (): void => {
    if (!open.delete(this)) return;
    History.takeBack(this.#since);
    if (!Project.snapshot().equals(this.#before)) Project.restore(this.#before);
    if (History.redoStack === this.#redo) return;
    History.redoStack = this.#redo;
    App.emit("history:changed");
  };

  /** With steps of others on top, a step of its own would take those back as well. */
  interrupt(): void {
    if (History.undoStack.at(-1) === this.#top) this.commit();
    else this.cancel();
  }
}

export const transactions = {
  get open(): number {
    return open.size;
  },

  /** A transaction that outlives its project must not bring the old one back with its step. */
  clear(): void {
    open.clear();
    History.undoStack = [];
    History.redoStack = [];
    App.emit("history:changed");
  },

  interrupt(): void {
    App.emit("drag:interrupt");
    for (const transaction of [...open].reverse()) transaction.interrupt();
  },

  begin(label: string, { coalesce }: EditOptions = {}): HistoryTx {
    commitWorks.each((work) => work.finish?.());
    const transaction = new Transaction(label, coalesce);
    open.add(transaction);
    return transaction;
  },

  commit<T>(label: string, fn: () => T, options?: EditOptions): T {
    if (isWhole) return part(fn, options);
    return tellLater(() => {
      const before = untold;
      const transaction = History.begin(label, options);
      try {
        const result = options?.whole ? wholly(fn) : fn();
        transaction.commit(options);
        return result;
      } catch (error) {
        untold = before;
        transaction.takeBack();
        throw error;
      }
    });
  },

  announce(change) {
    if (running) untold = together(untold, change);
    else App.emit("project:changed", change);
  },
} satisfies Partial<HistoryApi>;

/** Every recorded state obeys the row rules. */
commitWorks.add({ id: "rows", order: 90, run: () => Tracks.normalize() });
