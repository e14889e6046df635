import { util } from "../core/util";

/** A double click so soon after a use was meant for what has just been used. */
const AFTER_USE = 700;
const TAPS = { ms: 500, px: 30 };

let tap: { key: string; time: number; x: number; y: number } | null = null;
let used = Number.NEGATIVE_INFINITY;

/** For a button inside that does the same as the double click. */
export function noteUse(): void {
  used = util.inputTime();
}

/**
 * Mouse: the browser's double click. Fingers and pens move more between two taps than it allows. Buttons inside are
 * left alone. `key` tells the element from others, also when it was built anew between the two.
 */
export function onDouble(el: HTMLElement, key: string, run: () => void): void {
  const onButton = (event: Event) => !!(event.target as Element).closest("button");
  el.addEventListener("dblclick", (event) => {
    if (!onButton(event) && util.inputTime() - used >= AFTER_USE) run();
  });
  el.addEventListener("pointerdown", (event) => {
    if (event.pointerType === "mouse" || onButton(event)) return;
    const { clientX: x, clientY: y } = event;
    const time = util.inputTime();
    const first = tap;
    tap = { key, time, x, y };
    if (first?.key !== key || time - first.time >= TAPS.ms) return;
    if (Math.hypot(x - first.x, y - first.y) >= TAPS.px) return;
    tap = null;
    noteUse();
    event.preventDefault();
    run();
  });
}
