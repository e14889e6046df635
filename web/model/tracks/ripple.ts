import type { Layer } from "../../core/records";
import type { Shift, ShiftOptions } from "./shift";

export interface RippleContext extends Shift {
  /** Whether later clips only move to close gaps that the edit has created. They then never move to a later time. */
  closeOnly: boolean;
}

/**
 * Which later clips move when an edit changes the length of a clip. 0: none, 1: only clips of the edited row, 2:
 * clips of all rows.
 */
export type RippleMode = 0 | 1 | 2;

/**
 * Moves later clips along when a clip is trimmed or deleted. This feature is optional: without it, later clips stay
 * in place.
 */
export interface RippleApi {
  /**
   * Finds the clips that must move to an earlier or later time when an edit removes or inserts time at `t`. Returns
   * null if ripple editing is off.
   */
  prepare(
    layer: Layer | null,
    t: number,
    options?: { mode?: RippleMode; rowId?: string } & Pick<ShiftOptions, "exclude" | "shortened">,
  ): RippleContext | null;
  /**
   * Trims layers at time `t` and moves later clips along. Returns the layers that were not trimmed: locked ones, or
   * all if ripple editing is off.
   */
  trimAllAt(layers: readonly Layer[], t: number, side: "in" | "out"): Layer[];
  /**
   * Returns which later clips an edit moves: 0 for none, 1 for those on the same row, 2 for those on all rows. Also
   * returns 1 if ripple editing is off but magnetic snapping is on.
   */
  editMode(): RippleMode;
  /** Returns the ripple mode that the user has chosen, whether or not magnetic snapping is on. */
  mode(): RippleMode;
  /** Removes clips and closes their gaps. If ripple editing is off, removes nothing and returns false. */
  rippleDelete(ids: readonly string[]): boolean;
}

declare module "../../core/app" {
  interface Namespaces {
    Ripple?: RippleApi;
  }
}
