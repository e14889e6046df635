import { util } from "../core/util";

/**
 * Milliseconds after a click on a button in which a double click on the surrounding element is ignored. The user
 * wanted to click the button twice, not to double-click the element.
 */
const IGNORE_AFTER_USE_MS = 700;
const DOUBLE_TAP = { ms: 500, px: 30 };

let tap: { key: string; time: number; x: number; y: number } | null = null;
let lastUseTime = Number.NEGATIVE_INFINITY;

/**
 * Call this when a button inside a double-clickable element was used, so that quick clicks on the button don't count
 * as a double click on the element.
 */
export function noteUse(): void {
  lastUseTime = util.inputTime();
}

/**
 * Calls `run` after a double click or double tap on `el`. For a mouse the browser's `dblclick` decides.
 * Fingers and pens move further between two taps than `dblclick` allows, so taps are measured here. Presses
 * on buttons inside `el` don't count.
 *
 * `key` identifies the element. It stays the same if the element is rebuilt between the two taps.
 */
export function onDouble(el: HTMLElement, key: string, run: () => void): void {
  const onButton = (event: Event) => !!(event.target as Element).closest("button");
  el.addEventListener("dblclick", (event) => {
    if (!onButton(event) && util.inputTime() - lastUseTime >= IGNORE_AFTER_USE_MS) run();
  });
  el.addEventListener("pointerdown", (event) => {
    if (event.pointerType === "mouse" || onButton(event)) return;
    const { clientX: x, clientY: y } = event;
    const time = util.inputTime();
    const first = tap;
    tap = { key, time, x, y };
    if (first?.key !== key || time - first.time >= DOUBLE_TAP.ms) return;
    if (Math.hypot(x - first.x, y - first.y) >= DOUBLE_TAP.px) return;
    tap = null;
    noteUse();
    event.preventDefault();
    run();
  });
}
