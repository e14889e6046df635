/*
 * Recalls the quick-draw options from storage, lays them over the defaults and can write them
 * back.
 */
import { stored } from "../../../core/stored";
import { util } from "../../../core/util";
import { QuickDraw, type QuickDrawApi, type QuickDrawSettings } from "../quick-draw-api";

const KEY = "svl.quickdraw.v1";
const DEFAULT_HOLD_MS = 500;

const DEFAULTS: QuickDrawSettings = {
  holdPick: true,
  holdMs: DEFAULT_HOLD_MS,
  sizeBar: true,
  sizeBarOpen: false,
};

const recalled = stored.read(KEY);

export const settings = {
  st: { ...DEFAULTS, ...(typeof recalled === "object" ? recalled : {}) },
  save: () => void stored.write(KEY, QuickDraw.st),
  // NaN and 0 fall back to 500 before the limits apply, so 0 gives 500, but 100 gives 250.
  holdMs: () => util.clamp(Number(QuickDraw.st.holdMs) || DEFAULT_HOLD_MS, 250, 1500),
} satisfies Partial<QuickDrawApi>;
