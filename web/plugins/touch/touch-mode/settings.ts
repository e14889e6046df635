/*
 * Keeps the touch mode settings as one object in storage, filling gaps with defaults on reading,
 * and supplies the Vietnamese text for the finger setting.
 */
import { stored } from "../../../core/stored";
import type { TouchSettings } from "../../../ui/touch";

const STORE = "svl.ipad.v1";

const DEFAULTS: TouchSettings = {
  mode: "auto",
  finger: "auto",
  pressureSize: true,
  pressureOpacity: true,
  tilt: true,
  proxy: true,
  autosave: true,
  pSens: 60,
  pMin: 22,
  pSmooth: 25,
  modsHidden: false,
  modsPos: null,
  barPos: null,
  tlCollapsed: false,
  barCollapsed: false,
  railCollapsed: false,
};

/** Reads the settings of touch mode. Fields written by other versions of the program are kept. */
export function readSettings(): TouchSettings {
  const saved = stored.read(STORE);
  // Saved fields win over the defaults: a saved `{ pMin: 30 }` gives `pMin` 30 while `pSens` stays
  // 60. Null, arrays and primitives yield a fresh copy of the defaults.
  return { ...DEFAULTS, ...(saved && typeof saved === "object" && !Array.isArray(saved) ? saved : {}) };
}

export const writeSettings = (settings: TouchSettings): void => void stored.write(STORE, settings);

const FINGERS: Record<TouchSettings["finger"], string> = {
  auto: "Tự động (có bút = kéo khung xem, chưa có bút = dùng công cụ)",
  pan: "Kéo khung xem",
  tool: "Dùng công cụ",
};

/**
 * A saved value outside the three choices gets the text for "auto".
 */
export const fingerText = (finger: TouchSettings["finger"]): string => FINGERS[finger] ?? FINGERS.auto;
