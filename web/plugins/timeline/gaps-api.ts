import { App } from "../../core/app";
import type { TimelineGapsApi } from "../../panels/timeline/api";

/** An empty part of a timeline row before a clip, from `t0` to `t1` in seconds. */
export interface RowGap {
  t0: number;
  t1: number;
  /** Whether the gap is before the first clip of the row. */
  lead: boolean;
}

declare module "../../panels/timeline/api" {
  interface TimelineGapsApi {
    /** Returns the gaps from left to right. The space after the last clip isn't a gap. */
    gaps(rowId: string): RowGap[];
    gapAt(rowId: string, t: number): RowGap | null;
    /** Closes a gap as one undo step. Returns true if something was moved. */
    close(rowId: string, gap: RowGap | null): boolean;
    /**
     * Closes the gaps between the clips of a row as one undo step, with `withLead` also the gap before the first
     * clip. Clips on other rows can prevent a gap from closing completely. Returns how many gaps were closed or
     * became shorter.
     */
    closeAll(rowId: string, withLead: boolean): number;
  }
}

export const TimelineGaps = {} as TimelineGapsApi;
App.TimelineGaps = TimelineGaps;
