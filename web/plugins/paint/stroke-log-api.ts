import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import type { StrokeRecord } from "../../layers/drawing/api";

export type { StrokeRecord } from "../../layers/drawing/api";

/** What was painted on each drawing, stroke by stroke. */
export interface StrokeLogApi {
  /** Points that a layer remembers at most; one is an x and a y. */
  MAX: number;
  /** The live list; readers don't change it. */
  list(layer: Layer | null | undefined): readonly StrokeRecord[];
  /** There is a brush stroke to draw again; erasing ones don't count, also not in `count`. */
  has(layer: Layer | null | undefined): boolean;
  count(layer: Layer | null | undefined): number;
  /** Exchanges the whole list. */
  set(layer: Layer, records: readonly StrokeRecord[] | undefined): void;
  _pts(layer: Layer): number;
  _remove(layerId: string, recordId: string): void;
  _insert(layerId: string, record: StrokeRecord, index: number): void;
}

declare module "../../core/records" {
  interface LayerRuntime {
    /** Rises with every change of the log. */
    strokeVer?: number;
    /** A stroke was left out because the log was full; so are all that follow. */
    strokeTrunc?: boolean;
  }
}

declare module "../../core/app" {
  interface Namespaces {
    StrokeLog?: StrokeLogApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "strokelog:changed": { id: string };
  }
}

export const StrokeLog = {} as StrokeLogApi;
App.StrokeLog = StrokeLog;
