/** Switches touch mode on and off. Everything that the mode changes in other modules is restored at the end. */
import { App } from "../../../core/app";
import type { ViewerApi } from "../../../core/ports";
import { History } from "../../../model/history/api";
import { Viewer } from "../../../panels/viewer/api";
import { notifyResize } from "../../../shell/docks/render";
import { Brush } from "../../../tools/brush/api";
import type { TouchApi } from "../../../ui/touch";
import { Touch } from "../touch-mode-api";
import { buildBar, removeBar } from "./bar/bar";
import { markDrawers, watchDocks } from "./drawers";
import { dropFingers, fingerHook } from "./fingers";
import { fitAgain, floating } from "./floating";
import { dropMods } from "./mods";
import { dropPinch } from "./timeline-pinch";

/** Number of undo steps in touch mode. Small devices have little memory. */
const UNDO_STEPS = 80;

/** Reports the state of the on-screen modifier keys to the viewer, which reads it when needed. */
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

/** Settings of the brush and the undo history from before touch mode; null while the mode is off. */
let previousSettings: { brush: Partial<typeof Brush>; limit: number } | null = null;

function enter(): void {
  const { usePressure, pressureOpacity, useTilt, _sizeByPressure } = Brush;
  previousSettings ??= {
    brush: { usePressure, pressureOpacity, useTilt, _sizeByPressure },
    limit: History.limit,
  };
  Viewer.inputHook = fingerHook;
  Viewer.mods = liveMods;
  Viewer.floating = floating;
  Touch.applyPen();
  History.limit = Math.min(History.limit, UNDO_STEPS);
  buildBar();
}

function leave(): void {
  Object.assign(Brush, previousSettings?.brush);
  History.limit = previousSettings?.limit ?? History.limit;
  previousSettings = null;
  dropFingers();
  dropPinch();
  dropMods();
  Viewer.inputHook = null;
  Viewer.mods = null;
  Viewer.floating = null;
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
