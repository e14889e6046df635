import { App, type EditOptions } from "../core/app";
import type { ProjectSnapshot } from "./project-api";

/** One undo step. Features add fields of their own by declaration merging. */
export interface HistoryEntry {
  label: string;
  /** Merges quick successive snapshot steps. */
  key?: string | null;
  before?: ProjectSnapshot;
  after?: ProjectSnapshot;
  time?: number;
  undo(): void;
  redo(): void;
  /** The step does not change the project. */
  noDirty?: boolean;
  kind?: string;
  /** The layer of a pixel step, and the memory held by its two pictures. */
  pixLayer?: string;
  _bytes?: number;
}

export interface HistoryTx {
  /** Closes the transaction; true when a step was recorded or merged. */
  commit(options?: EditOptions): boolean;
  /** Ends the transaction without a step; what was changed stays. */
  cancel(): void;
}

export interface Rect {
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface HistoryApi {
  undoStack: HistoryEntry[];
  redoStack: HistoryEntry[];
  limit: number;
  /** Transactions that are open now. */
  readonly open: number;
  clear(): void;
  push(entry: HistoryEntry): HistoryEntry;
  begin(label: string): HistoryTx;
  commit<T>(label: string, fn: () => T, options?: EditOptions): T;
  pushPixel(
    layerId: string,
    rect: Rect,
    before: HTMLCanvasElement,
    after: HTMLCanvasElement,
    label?: string,
  ): HistoryEntry;
  _applyPixels(layerId: string, rect: Rect, picture: HTMLCanvasElement): void;
  undo(): void;
  redo(): void;
  /** Keeps only the newest steps and forgets what was undone. */
  trim(keep: number): void;
  /** Work that belongs into every step, by `order`, before the row rules (90) and the after-snapshot. */
  beforeCommit(entry: { id: string; order?: number; run(): void }): () => void;
}

declare module "../core/app" {
  interface Namespaces {
    History: HistoryApi;
  }
}

/** Undo and redo; implemented by `history.ts`. */
export const History = {} as HistoryApi;
App.History = History;
