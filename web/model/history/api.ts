import { App, type EditOptions } from "../../core/app";
import type { Bitmap } from "../../core/bitmap";
import type { ProjectChange } from "../../core/events";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { ProjectSnapshot } from "../project/api";
import type { Tile } from "./packed";

/**
 * A changed rectangle of a drawing, with its pixels before and after the edit. One undo step may contain several such
 * rectangles. `x` and `y` are relative to the top left corner of the area that contains them all.
 */
export interface PixelChange {
  x: number;
  y: number;
  before: Bitmap;
  after: Bitmap;
}

/** A changed rectangle with only the old pixels. The new ones are read from the bitmap when the edit is undone. */
export interface KeptPixels {
  x: number;
  y: number;
  tiles: Tile[];
}

/** One undo step. Features add fields by declaration merging. */
export interface HistoryEntry {
  label: string;
  /** Quick successive steps with the same key become a single step. */
  key?: string | null;
  /** Snapshots of the whole document before and after the edit. */
  before?: ProjectSnapshot;
  after?: ProjectSnapshot;
  /** Actions that run after undo or redo has restored the document. `History.chain` adds them. */
  chained?: StepActions[];
  /** The time of `performance.now()` when the step was added or last extended. */
  time?: number;
  /** Running number of the undo step. Later steps have higher numbers. */
  number?: number;
  undo(): void;
  redo(): void;
  /**
   * Whether the undo step leaves the saved project unchanged, as a change of the selection does. The project then
   * needn't be saved.
   */
  noDirty?: boolean;
  kind?: string;
  /** Id of the layer whose pixels the step has changed. */
  pixLayer?: string;
  /**
   * Changed rectangle in the layer's bitmap. The undo step uses this same object, so a feature that modifies the
   * object also changes where undo restores the pixels.
   */
  rect?: Rect;
  /** Memory in bytes used by pictures and other large data of the step. `History.maxBytes` limits the total. */
  _bytes?: number;
  /** Compresses a part of the step's data. Returns true if there is more to compress. */
  pack?(): boolean;
}

export interface HistoryTx {
  /** Ends the transaction and reports the change. Returns true if an undo step was added or extended. */
  commit(options?: EditOptions): boolean;
  /** Ends the transaction without an undo step. The changes stay. Does nothing after a commit. */
  cancel(): void;
  /** Ends the transaction and restores the document as it was before. Does nothing after a commit. */
  takeBack(): void;
}

export interface Rect {
  x: number;
  y: number;
  w: number;
  h: number;
}

/**
 * Work that is part of every edit that can be undone. `run` is called at the end of the edit, right before the undo
 * step is stored, so the step includes the changes of `run`.
 */
// biome-ignore lint/suspicious/noExplicitAny: each entry chooses the type of its own data
export interface CommitWork<T = any> extends Ordered {
  /** Finishes a running operation, such as a brush stroke, before a new transaction begins. */
  finish?(): void;
  /**
   * Whether the user is in the middle of an edit that isn't an undo step yet, such as a brush stroke. Redo does
   * nothing meanwhile, because it would change the drawing under the unfinished stroke.
   */
  isUnderWay?(): boolean;
  /** Called when an edit begins. The returned value is passed to `run` at the end of the edit. */
  begin?(): T;
  run?(beginResult: T): void;
}

/** Actions that a feature runs after a step was undone or redone. */
export interface StepActions {
  undo(): void;
  redo(): void;
}

export interface HistoryApi {
  /**
   * Undo steps, the oldest first. Don't keep a reference to `undoStack` or `redoStack`, because the program may
   * replace these arrays by new ones.
   */
  undoStack: HistoryEntry[];
  redoStack: HistoryEntry[];
  /** Maximum number of steps and maximum total size in bytes. The oldest steps are deleted first. */
  limit: number;
  maxBytes: number;
  /** Number of open transactions. */
  readonly open: number;
  /** Deletes all steps and closes open transactions. */
  clear(): void;
  push(entry: HistoryEntry): HistoryEntry;
  /** Ends all open transactions. Each one keeps the changes made so far as an undo step. */
  interrupt(): void;
  /**
   * Starts an undo step. All changes until `commit` of the returned object is called belong to this step.
   *
   * External plugins may replace this function, call the original, and replace `commit` of the returned
   * object by a function that changes the document first. Every edit calls the replacement, including those
   * of `App.edit`.
   */
  begin(label: string): HistoryTx;
  /** Runs `fn` as one undo step. If `fn` throws, its changes are undone and the error is passed on. */
  commit<T>(label: string, fn: () => T, options?: EditOptions): T;
  /**
   * Emits `project:changed`. Inside an edit, the event is emitted once after the undo step was recorded; during a
   * drag and outside of edits, immediately.
   */
  announce(change: ProjectChange): void;
  /**
   * Creates a step that restores pixels inside a rectangle of a drawing's bitmap. The step isn't added to the history
   * yet.
   */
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
   * Undoes all steps after the step `since` (all steps if undefined) and forgets them, so they can't be redone. `redo`
   * is the new list of steps that can be redone; by default, this list stays as it is. Returns false if there was
   * nothing to undo.
   */
  takeBack(since: HistoryEntry | undefined, redo?: HistoryEntry[]): boolean;
  /** Adds actions to an undo step. They run after the step's own undo and redo. */
  chain(step: HistoryEntry, actions: StepActions): void;
  /** Replaces the newest undo step by `entry`. */
  replaceTop(entry: HistoryEntry): HistoryEntry;
  /**
   * Merges all undo steps after the step `since` (all steps if undefined) into one. Without `label`, the merged step
   * gets the label of the first one.
   */
  mergeTop(since: HistoryEntry | undefined, label?: string): HistoryEntry | undefined;
  /**
   * Keeps only the newest `keep` undo steps and deletes the redo steps. Does nothing if there are no more than `keep`
   * undo steps.
   */
  trim(keep: number): void;
}

/**
 * Functions of features that run in every edit that can be undone. One of them, for example, makes sure that clips on
 * the same timeline row don't overlap.
 */
export const commitWorks = new OrderedList<CommitWork>("Ghi bước hoàn tác");

declare module "../../core/app" {
  interface Namespaces {
    History: HistoryApi;
  }
}

/** Undo and redo. The files of `model/history/` add the functions. */
export const History = {} as HistoryApi;
App.History = History;

/** Whether the user is in the middle of an edit, such as a drag or a brush stroke. */
export const isEditing = (): boolean =>
  History.open > 0 || Boolean(commitWorks.first((work) => work.isUnderWay?.()));
