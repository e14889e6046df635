import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import type { RippleApi, RippleMode } from "../../model/tracks/ripple";

declare module "../../model/tracks/ripple" {
  interface RippleApi {
    /** How far edits reach now. Magnetic snapping alone lets the edited row close up. */
    editMode(): RippleMode;
    mode(): RippleMode;
    /** Removes clips and closes their time; false when no ripple edit is on, and nothing is removed. */
    rippleDelete(ids: readonly string[]): boolean;
    /** Trims at a time and closes the gap; false when the layer is left to an ordinary trim. */
    trimAt(layer: Layer, t: number, side: "in" | "out"): boolean;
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

declare module "../../core/events" {
  interface Events {
    "ripple:changed": { mode: RippleMode };
  }
}

export const Ripple = {} as RippleApi;
App.Ripple = Ripple;
