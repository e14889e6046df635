import { App } from "../../../core/app";
import type { RippleApi, RippleMode } from "../../../core/ports";

declare module "../../../core/ports" {
  interface RippleApi {
    /** The names of the modes. */
    NAMES: readonly string[];
    setMode(mode: number): void;
    /** Goes on to the next mode and answers it. */
    cycle(): RippleMode;
    /** Ripple editing is off, and magnetic snapping closes the gaps that edits open. */
    closeOnly(): boolean;
    /** Whether a clip on that row of the open composition is locked. */
    rowLocked(rowId: string): boolean;
  }
}

declare module "../../../core/events" {
  interface Events {
    "ripple:changed": { mode: RippleMode };
  }
}

export const Ripple = {} as RippleApi;
App.Ripple = Ripple;
