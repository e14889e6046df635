import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import type { RippleApi, RippleMode } from "../../model/tracks/ripple";

declare module "../../model/tracks/ripple" {
  interface RippleApi {
    /**
     * Cuts off the beginning ("in") or end ("out") of a clip at the time `t`, and closes the gap. Returns false if
     * ripple editing is off or the clip is locked.
     */
    trimAt(layer: Layer, t: number, side: "in" | "out"): boolean;
    /** Names of the ripple modes, by their number. */
    NAMES: readonly string[];
    setMode(mode: number): void;
    /** Switches to the next mode and returns it. */
    cycle(): RippleMode;
    /** Whether ripple editing is off, but magnetic snapping closes the gaps that edits leave. */
    closeOnly(): boolean;
    /** Whether a clip on this row of the open composition is locked. */
    rowLocked(rowId: string): boolean;
  }
}

declare module "../../core/events" {
  interface Events {
    "ripple:changed": { mode: RippleMode };
  }
}

export const Ripple = {} as RippleApi;
App.Ripple = Ripple;
