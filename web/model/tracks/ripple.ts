import type { Layer } from "../../core/records";
import type { Shift } from "./shift";

export interface RippleContext extends Shift {
  /** Whether later clips only close gaps that the edit has created. They then never move to a later time. */
  closeOnly: boolean;
}

/** 0: off, 1: only clips of the edited row follow, 2: clips of all rows follow. */
export type RippleMode = 0 | 1 | 2;

/**
 * Moves later clips along when a clip is trimmed or deleted. This feature is optional: without it, later clips stay
 * in place.
 */
export interface RippleApi {
  /** Returns null if ripple editing is off. */
  prepare(
    layer: Layer | null,
    t: number,
    options?: { mode?: RippleMode; rowId?: string; exclude?: readonly string[] },
  ): RippleContext | null;
  /** Trims several layers as one edit. Returns the layers that must be trimmed normally. */
  trimAllAt(layers: readonly Layer[], t: number, side: "in" | "out"): Layer[];
}

declare module "../../core/app" {
  interface Namespaces {
    Ripple?: RippleApi;
  }
}
