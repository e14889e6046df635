/** The keys on the screen, and the events that report them as if a keyboard were there. */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { firstInput } from "../../../ui/first-input";
import type { TouchApi } from "../../../ui/touch";
import { type ModKey, Touch, type VirtualMods } from "../touch-mode-api";

const KEYS: readonly ModKey[] = ["shift", "ctrl", "alt"];
/** Two taps within this time lock a key. */
const DOUBLE = 350;
/** The click that follows a release still has the key. */
const RELEASE = 60;

/** What a press adds to or takes from the selection. */
const SELECTABLE = [
  ".kf",
  ".tl-row.prop .tl-track",
  ".tl-rows :is(.tl-head, .tl-bar, .tl-clip)",
  ".layer-item",
].join();
const PRESSES = ["pointerdown", "mousedown", "click", "pointerup", "mouseup"];
/** The controls of the touch interface are never pressed with a key. */
export const OWN_CONTROLS = ".svl-mods, .svl-touchbar, .svl-rail, .svl-keybar";

const taps: Partial<Record<ModKey, number>> = {};
let release: ReturnType<typeof setTimeout> | undefined;

export const noMods = (): VirtualMods => ({ shift: 0, ctrl: 0, alt: 0 });

export const mods = {
  setMod(key, state) {
    Touch.mods[key] = state;
    App.emit("touchmods:changed", Touch.mods);
  },

  modActive: (key) => Touch.on && Touch.mods[key] > 0,
} satisfies Partial<TouchApi>;

/** A tap: for the next press, or off again; two quick ones: locked. */
export function tapMod(key: ModKey): void {
  const now = util.inputTime();
  const again = now - (taps[key] ?? Number.NEGATIVE_INFINITY) < DOUBLE;
  const state = Touch.mods[key];
  taps[key] = now;
  Touch.setMod(key, state === 2 ? 0 : again ? 2 : 1 - state);
}

/** Forgets the keys when the mode is left. */
export function dropMods(): void {
  clearTimeout(release);
  Touch.mods = noMods();
  Touch.multi = false;
}

function releaseOnce(): void {
  clearTimeout(release);
  release = setTimeout(() => {
    const used = KEYS.filter((key) => Touch.mods[key] === 1);
    for (const key of used) Touch.mods[key] = 0;
    if (used.length) App.emit("touchmods:changed", Touch.mods);
  }, RELEASE);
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
