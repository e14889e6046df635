/** Entering and leaving the mode: what it changes elsewhere is put back at the end. */
import { App } from "../../../core/app";
import type { ViewerApi } from "../../../core/ports";
import { History } from "../../../model/history/api";
import { Viewer } from "../../../panels/viewer/api";
import { notifyResize } from "../../../shell/docks/render";
import { Brush } from "../../../tools/brush/api";
import type { TouchApi } from "../../../ui/touch";
import { Touch } from "../touch-mode-api";
import { buildBar, coveredTop, fitAgain, removeBar } from "./bar/bar";
import { markDrawers, watchDocks } from "./drawers";
import { dropFingers, fingerHook } from "./fingers";
import { dropMods } from "./mods";
import { dropPinch } from "./timeline-pinch";

/** Small devices have little memory. */
const STEPS = 80;

/** The picture asks for the keys whenever it needs them. */
const liveMods: NonNullable<ViewerApi["mods"]> = {
  get shift() {
    return Touch.modActive("shift");
  },
  get ctrl() {
    return Touch.modActive("ctrl");
  },
  get alt() {
    return Touch.modActive("alt");
  },
};

/** What was there before the mode; null while it is off. */
let before: { brush: Partial<typeof Brush>; limit: number } | null = null;

function enter(): void {
  const { usePressure, pressureOpacity, useTilt, _sizeByPressure } = Brush;
  before ??= { brush: { usePressure, pressureOpacity, useTilt, _sizeByPressure }, limit: History.limit };
  Viewer.inputHook = fingerHook;
  Viewer.mods = liveMods;
  Viewer.coveredTop = coveredTop;
  Touch.applyPen();
  History.limit = Math.min(History.limit, STEPS);
  buildBar();
}

function leave(): void {
  Object.assign(Brush, before?.brush);
  History.limit = before?.limit ?? History.limit;
  before = null;
  dropFingers();
  dropPinch();
  dropMods();
  Viewer.inputHook = null;
  Viewer.mods = null;
  Viewer.coveredTop = null;
  if (Viewer.rot) Viewer.fit();
  else fitAgain();
  removeBar();
}

export const mode = {
  detect() {
    const { maxTouchPoints, userAgent } = navigator;
    const tablet = maxTouchPoints > 1 && /Macintosh|iPad/.test(userAgent);
    return matchMedia("(pointer: coarse)").matches || tablet || /iPad|iPhone|Android/.test(userAgent);
  },

  shouldBeOn: () => Touch.st.mode === "on" || (Touch.st.mode === "auto" && Touch.detect()),

  set(choice) {
    Touch.st.mode = choice;
    Touch.save();
    Touch.apply(Touch.shouldBeOn());
  },

  apply(on) {
    if (on === Touch.on) return;
    Touch.on = on;
    document.documentElement.classList.toggle("svl-ipad", on);
    if (on) enter();
    else leave();
    watchDocks(on);
    markDrawers();
    notifyResize();
    App.emit("ipad:changed", { on });
  },

  applyPen() {
    if (!Touch.on) return;
    const { pressureSize, pressureOpacity, tilt, pSens, pMin, pSmooth } = Touch.st;
    Object.assign(Brush, {
      usePressure: pressureSize || pressureOpacity,
      pressureOpacity,
      useTilt: tilt,
      _sizeByPressure: pressureSize,
      pressureCfg: { sens: Number(pSens), min: Number(pMin), smooth: Number(pSmooth) },
    });
  },
} satisfies Partial<TouchApi>;
