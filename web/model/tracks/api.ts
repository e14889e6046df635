import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import type { RowMeta } from "../comp";

/** A row of the timeline. Its clips are next to each other in the layer list. */
export interface Row {
  id: string;
  /** Clips of the row, sorted by start time. */
  clips: Layer[];
  /** Position of the row in the timeline, counted from 0 at the top. */
  index: number;
  /** Type of the row's first clip in the layer list. */
  type: string;
}

export interface TracksApi {
  /**
   * Clips that overlap by less than this many seconds only count as touching, because times contain rounding errors.
   */
  EPS: number;
  /** Layer types that count as one kind ("still"), so that their clips can share a timeline row. */
  STILL: string[];
  /** The 16 label colours for clips (`c`), with their names (`n`). */
  LABELS: { n: string; c: string }[];
  /** Returns the kind of a layer. Only clips of the same kind share a timeline row. */
  kindOf(typeOrLayer: string | Layer): string;
  /** Returns the rows of the timeline with their clips. */
  rows(layers?: Layer[]): Row[];
  rowById(rowId: string, layers?: Layer[]): Row | null;
  clipsOf(rowId: string, layers?: Layer[]): Layer[];
  rowOf(layer: Layer): Row | null;
  rowIndex(rowId: string): number;
  rowName(row: Row): string;
  hasCustomName(rowId: string): boolean;
  setRowName(rowId: string, name: string): void;
  newRowId(comp?: Composition): string;
  meta(rowId: string, comp?: Composition): RowMeta | null;
  metaOf(layer: Layer, comp?: Composition): RowMeta | null;
  _setMeta<K extends keyof RowMeta>(
    rowId: string,
    key: K,
    value: RowMeta[K] | null,
    comp?: Composition,
  ): void;
  activeClip(rowId: string, t: number, layers?: Layer[]): Layer | null;
  rowParentAt(layer: Layer, t: number, layers?: Layer[], comp?: Composition): Layer | null | undefined;
  rowMatteAt(layer: Layer, t: number, layers?: Layer[], comp?: Composition): Layer | null | undefined;
  applyRowLinks(layers: Layer[], comp: Composition): boolean;
  setRowParent(rowId: string, parent: Layer | null, compensate?: boolean): boolean;
  setRowMatte(rowId: string, source: Layer | null, options?: { mode?: string }): boolean;
  sameKind(a: string | Layer, b: string | Layer): boolean;
  isFree(rowId: string, start: number, dur: number, ignoreIds?: readonly string[]): boolean;
  gapAround(
    rowId: string,
    start: number,
    end: number,
    ignoreIds?: readonly string[],
    layers?: Layer[],
  ): { lo: number; hi: number };
  canJoin(clips: Layer[], rowId: string): boolean;
  moveToRow(clips: Layer[], rowId: string): void;
  moveToNewRow(clips: Layer[], aboveRowId: string | null): string | null;
  moveRowTo(rowId: string, toIndex: number): void;
  moveRowBy(rowId: string, delta: number): void;
  /**
   * Repairs the timeline rows of a composition, for example if clips on the same row overlap. With `soft`, no clip is
   * moved to another row. Returns true if anything has changed.
   */
  normalize(layers?: Layer[], comp?: Composition, options?: { soft?: boolean }): boolean;
  normalizeAll(options?: { soft?: boolean }): void;
  /**
   * Returns the name with the lowest free number: "Null 2" for "Null". Skips names of deleted layers that an
   * expression, for example, still uses.
   */
  nextName(base: string, layers?: Layer[], except?: Layer): string;
  /**
   * Returns the automatic name of a new layer. This is the proposed name, or one with another number if the proposed
   * one belongs to another layer, or to a deleted layer that an expression, for example, still uses.
   */
  nameForNew(proposed: string): string;
  _autoName(layers: Layer[]): boolean;
  resetRowMarks(): void;
  /** Whether the user has marked the row as shy. Shy rows can be hidden all at once; `shyHidden` tells if they are. */
  isShyRow(row: Row): boolean;
  shyHidden(): boolean;
  hiddenRows(): Row[];
  labelIndex(hex: string | null | undefined): number;
  clipColor(layer: Layer): string;
}

declare module "../../core/app" {
  interface Namespaces {
    Tracks: TracksApi;
  }
}

/** Rows of the timeline and the rules for them. The files of `model/tracks/` add the functions. */
export const Tracks = {} as TracksApi;
App.Tracks = Tracks;
