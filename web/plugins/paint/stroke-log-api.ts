import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import type { StrokeRecord } from "../../layers/drawing/api";

export type { StrokeRecord } from "../../layers/drawing/api";

/** Stores the strokes that were painted on each drawing, so that an animation can draw them again. */
export interface StrokeLogApi {
  /** Maximum number of recorded points per layer. */
  MAX: number;
  /** Returns the layer's stroke log itself, not a copy. It must not be changed. */
  list(layer: Layer | null | undefined): readonly StrokeRecord[];
  /** Whether any brush strokes of the drawing were recorded. Eraser strokes don't count. */
  has(layer: Layer | null | undefined): boolean;
  /** Returns the number of recorded brush strokes, without eraser strokes. */
  count(layer: Layer | null | undefined): number;
  /** Replaces the layer's whole stroke log. */
  set(layer: Layer, records: readonly StrokeRecord[] | undefined): void;
  /** Returns the number of recorded points of all strokes on the layer. */
  _pts(layer: Layer): number;
  _remove(layerId: string, recordId: string): void;
  _insert(layerId: string, record: StrokeRecord, index: number): void;
}

declare module "../../core/records" {
  interface LayerRuntime {
    /** Increases with every change of the stroke log. */
    strokeVer?: number;
    /** Whether the layer's stroke log is full. Strokes are then no longer recorded. */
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
