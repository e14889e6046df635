import type { Layer } from "../../core/records";
import type { Shift } from "./shift";

export interface RippleContext extends Shift {
  /** Only gaps that the edit opens close; nothing is pushed later. */
  closeOnly: boolean;
}

/** 0 off, 1 along the edited row, 2 along all rows. */
export type RippleMode = 0 | 1 | 2;

/** Edits that let the later clips follow. Without the feature, those stay where they are. */
export interface RippleApi {
  /** Null when no ripple edit is on. */
  prepare(
    layer: Layer | null,
    t: number,
    options?: { mode?: RippleMode; rowId?: string; exclude?: readonly string[] },
  ): RippleContext | null;
  /** Trims several layers as one edit; answers those that are left to an ordinary trim. */
  trimAllAt(layers: readonly Layer[], t: number, side: "in" | "out"): Layer[];
}

declare module "../../core/app" {
  interface Namespaces {
    Ripple?: RippleApi;
  }
}
