import { App } from "../../core/app";
import type { TimelineGapsApi } from "../../panels/timeline/api";

/** An empty stretch before a clip. */
export interface RowGap {
  t0: number;
  t1: number;
  /** It lies before the first clip of the row. */
  lead: boolean;
}

declare module "../../panels/timeline/api" {
  interface TimelineGapsApi {
    /** From left to right. There is none after the last clip. */
    gaps(rowId: string): RowGap[];
    gapAt(rowId: string, t: number): RowGap | null;
    /** Closes one gap, as one undo step; true when something moved. */
    close(rowId: string, gap: RowGap | null): boolean;
    /** Closes the gaps of a row, as one undo step; answers how many became shorter. */
    closeAll(rowId: string, withLead: boolean): number;
  }
}

export const TimelineGaps = {} as TimelineGapsApi;
App.TimelineGaps = TimelineGaps;
