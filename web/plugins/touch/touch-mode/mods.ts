/** The on-screen modifier keys. Input events are changed so that they report these keys like those of a keyboard. */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { firstInput } from "../../../ui/first-input";
import type { TouchApi } from "../../../ui/touch";
import { type ModKey, Touch, type VirtualMods } from "../touch-mode-api";

const KEYS: readonly ModKey[] = ["shift", "ctrl", "alt"];
/** Maximum milliseconds between two taps that lock an on-screen modifier key. */
const DOUBLE_TAP_MS = 350;
/**
 * Milliseconds that an on-screen modifier key stays active after it is released. The browser's click event comes
 * after the release and must still report the key.
 */
const RELEASE_DELAY_MS = 60;

/** Elements on which a press with a modifier key changes the selection. */
const SELECTABLE = [
  ".kf",
  ".tl-row.prop .tl-track",
  ".tl-rows :is(.tl-head, .tl-bar, .tl-clip)",
  ".layer-item",
].join();
const PRESSES = ["pointerdown", "mousedown", "click", "pointerup", "mouseup"];
/**
 * CSS selector for the controls of touch mode. The on-screen modifier keys don't apply to presses on these controls.
 */
export const OWN_CONTROLS = ".svl-mods, .svl-touchbar, .svl-rail, .svl-keybar";

const lastTapTimes: Partial<Record<ModKey, number>> = {};
let releaseTimer: ReturnType<typeof setTimeout> | undefined;

export const noMods = (): VirtualMods => ({ shift: 0, ctrl: 0, alt: 0 });

export const mods = {
  setMod(key, state) {
    Touch.mods[key] = state;
    App.emit("touchmods:changed", Touch.mods);
  },

  modActive: (key) => Touch.on && Touch.mods[key] > 0,
} satisfies Partial<TouchApi>;

/**
 * Handles a tap on an on-screen modifier key. One tap activates the key for the next press, or switches it off. Two
 * quick taps keep it active.
 */
export function tapMod(key: ModKey): void {
  const now = util.inputTime();
  const isDoubleTap = now - (lastTapTimes[key] ?? Number.NEGATIVE_INFINITY) < DOUBLE_TAP_MS;
  const state = Touch.mods[key];
  lastTapTimes[key] = now;
  Touch.setMod(key, state === 2 ? 0 : isDoubleTap ? 2 : 1 - state);
}

/** Switches all on-screen modifier keys off when touch mode ends. */
export function dropMods(): void {
  clearTimeout(releaseTimer);
  Touch.mods = noMods();
  Touch.multi = false;
}

function releaseOnce(): void {
  clearTimeout(releaseTimer);
  releaseTimer = setTimeout(() => {
    const used = KEYS.filter((key) => Touch.mods[key] === 1);
    for (const key of used) Touch.mods[key] = 0;
    if (used.length) App.emit("touchmods:changed", Touch.mods);
  }, RELEASE_DELAY_MS);
}

function report(event: MouseEvent, ...names: ("shiftKey" | "ctrlKey" | "altKey" | "metaKey")[]): void {
  for (const name of names) if (!event[name]) Object.defineProperty(event, name, { value: true });
}

function addKeys(given: Event): void {
  if (!Touch.on) return;
  const event = given as PointerEvent;
  const target = event.target instanceof Element ? event.target : null;
  if (Touch.multi && !event.shiftKey && PRESSES.includes(event.type) && target?.closest(SELECTABLE)) {
    report(event, "shiftKey");
    event.svlMulti = true;
  }
  const { shift, ctrl, alt } = Touch.mods;
  if (!(shift || ctrl || alt) || target?.closest(OWN_CONTROLS)) return;
  if (shift) report(event, "shiftKey");
  if (alt) report(event, "altKey");
  if (ctrl) report(event, "ctrlKey", "metaKey");
  if (event.isPrimary && (event.type === "pointerup" || event.type === "pointercancel")) releaseOnce();
}

firstInput.add({
  id: "touch-mods",
  order: -100,
  events: [
    "pointerdown",
    "pointermove",
    "pointerup",
    "pointercancel",
    "click",
    "dblclick",
    "mousedown",
    "mouseup",
    "contextmenu",
    "wheel",
  ],
  see: addKeys,
});
