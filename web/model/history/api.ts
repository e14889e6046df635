import { App, type EditOptions } from "../../core/app";
import type { Bitmap } from "../../core/bitmap";
import type { ProjectChange } from "../../core/events";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { ProjectSnapshot } from "../project/api";
import type { Tile } from "./packed";

/** A piece of a bitmap before and after an edit, and where it lies in the step's rectangle. */
export interface PixelChange {
  x: number;
  y: number;
  before: Bitmap;
  after: Bitmap;
}

/** The same where only what was there before is kept; the bitmap holds the rest when the edit is taken back. */
export interface KeptPixels {
  x: number;
  y: number;
  tiles: Tile[];
}

/** One undo step. Features add fields of their own by declaration merging. */
export interface HistoryEntry {
  label: string;
  /** Merges quick successive snapshot steps. */
  key?: string | null;
  /** The document around a snapshot step; read when the step is undone or redone. */
  before?: ProjectSnapshot;
  after?: ProjectSnapshot;
  /** What runs after the document was exchanged; `chain` adds to it. */
  chained?: StepActions[];
  /** The drag that made the step, by its number. */
  drag?: number;
  /** When the step was pushed or last merged into. */
  time?: number;
  /** Rises with each pushed step. */
  number?: number;
  undo(): void;
  redo(): void;
  /** The step does not change the project. */
  noDirty?: boolean;
  kind?: string;
  /** A pixel step's layer and its rectangle in the bitmap. */
  pixLayer?: string;
  /** Held by reference: moving it moves where the step writes. */
  rect?: Rect;
  /** The memory that pictures and other large things of the step take; the history keeps within `maxBytes`. */
  _bytes?: number;
  /** Makes the step take less memory, a bit at each call; true when there is more to do. */
  pack?(): boolean;
}

export interface HistoryTx {
  /** Closes the transaction and tells of the change; true when a step was recorded or merged. */
  commit(options?: EditOptions): boolean;
  /** Ends the transaction without a step; what was changed stays. Nothing happens after a commit. */
  cancel(): void;
  /** Ends the transaction and brings back the document of its beginning. Nothing happens after a commit. */
  takeBack(): void;
}

export interface Rect {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** Work that belongs into every recorded edit: it runs at the commit, before the state after is taken. */
// biome-ignore lint/suspicious/noExplicitAny: each work notes what it likes
export interface CommitWork<T = any> extends Ordered {
  /** Finishes what is half done in the document: called before a transaction takes the state before it. */
  finish?(): void;
  /** Something is half done that follows on the present state: nothing can be redone before it has ended. */
  isUnderWay?(): boolean;
  /** Called when a transaction begins; `run` gets the answer. */
  begin?(): T;
  run?(noted: T): void;
}

/** What a feature does after a step's own undo and redo. */
export interface StepActions {
  undo(): void;
  redo(): void;
}

export interface HistoryApi {
  /** Oldest first. Both lists are exchanged at times: reach them through the namespace. */
  undoStack: HistoryEntry[];
  redoStack: HistoryEntry[];
  /** The most steps that are kept, and the most bytes that they may hold; the oldest ones go first. */
  limit: number;
  maxBytes: number;
  /** How many transactions are open now. */
  readonly open: number;
  /** Forgets all steps and ends the open transactions. */
  clear(): void;
  push(entry: HistoryEntry): HistoryEntry;
  /** Ends the open transactions, each with the step that it has made so far. */
  interrupt(): void;
  /** `options`: those that the commit will get, as far as they are known. */
  begin(label: string, options?: EditOptions): HistoryTx;
  /** An edit that fails is taken back, and its error goes on to the caller. */
  commit<T>(label: string, fn: () => T, options?: EditOptions): T;
  /**
   * Emits `project:changed`: at once for what a drag has done so far and for what is no edit; inside an edit once for
   * all, after its step has been recorded.
   */
  announce(change: ProjectChange): void;
  /** A step that takes back changes inside a rectangle of a drawing's bitmap, not pushed yet. */
  pixelStep(
    layerId: string,
    rect: Rect,
    changes: readonly (PixelChange | KeptPixels)[],
    label?: string,
  ): HistoryEntry;
  pushPixel(layerId: string, rect: Rect, before: Bitmap, after: Bitmap, label?: string): HistoryEntry;
  _applyPixels(layerId: string, rect: Rect, picture: Bitmap): void;
  undo(): void;
  redo(): void;
  /**
   * Undoes what was pushed after `since` (undefined: everything) for good: it can't be redone. False when there
   * was nothing.
   */
  takeBack(since: HistoryEntry | undefined): boolean;
  /** Adds actions to a step, which run after its own. */
  chain(step: HistoryEntry, actions: StepActions): void;
  /** Puts a step in the place of the newest one. */
  replaceTop(entry: HistoryEntry): HistoryEntry;
  /**
   * Makes one step of all that were pushed after `since`, the newest step before them (undefined when there
   * was none). Without a label it keeps the first one's.
   */
  mergeTop(since: HistoryEntry | undefined, label?: string): HistoryEntry | undefined;
  /** Keeps only the newest steps and forgets what was undone; nothing happens when there are no more. */
  trim(keep: number): void;
}

/** Work that belongs into every recorded edit; the row rules have the order 90. */
export const commitWorks = new OrderedList<CommitWork>("Ghi bước hoàn tác");

declare module "../../core/app" {
  interface Namespaces {
    History: HistoryApi;
  }
}

/** Undo and redo; implemented by the files of `history/`. */
export const History = {} as HistoryApi;
App.History = History;
