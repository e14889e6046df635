/** Handles a finger that rests: on a button it shows the tooltip, elsewhere it opens the context menu. */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Viewer } from "../../../panels/viewer/api";
import { Keyboard } from "../../../shell/keyboard/api";
import { firstInput } from "../../../ui/first-input";

const HOLD_MS = 520;
const MAX_HOLD_MOVE_PX = 10;
/** Maximum milliseconds between a long press and the browser's click event for this press. */
const CLICK_DELAY_MS = 900;
const TIP_DURATION_MS = 3500;
const WINDOW_MARGIN_PX = 6;
const GAP_PX = 8;

const BUTTONS = "button, select, .tool-btn, .dock-tab, .mb-item, .menu-item, [data-cmd], .scrub";
const TEXTS = "input:not([type=range], [type=checkbox], [type=color]), textarea, [contenteditable=true]";

interface Hold {
  x: number;
  y: number;
  target: Element;
  timer: ReturnType<typeof setTimeout>;
}

let hold: Hold | null = null;
let longPressTime = Number.NEGATIVE_INFINITY;
let tip: HTMLElement | null = null;

function textOf(element: Element): string {
  const { title, dataset } = element as HTMLElement;
  const text = title || dataset["tip"] || element.getAttribute("aria-label") || element.textContent?.trim();
  const key = dataset["cmd"] ? Keyboard.label(dataset["cmd"]) : "";
  return text && key && !text.includes(key) ? `${text}  (${key})` : (text ?? "");
}

function hideTip(): void {
  tip?.remove();
  tip = null;
}

export function showTip(element: Element): void {
  hideTip();
  const text = textOf(element);
  if (!text) return;
  const shown = util.h("div", { class: "svl-tip", role: "tooltip", text });
  tip = shown;
  document.body.append(shown);
  const box = element.getBoundingClientRect();
  const { width, height } = shown.getBoundingClientRect();
  const rightmost = Math.max(WINDOW_MARGIN_PX, window.innerWidth - width - WINDOW_MARGIN_PX);
  const above = box.top - height - GAP_PX;
  shown.style.left = `${util.clamp(box.left + (box.width - width) / 2, WINDOW_MARGIN_PX, rightmost)}px`;
  shown.style.top = `${above < WINDOW_MARGIN_PX ? box.bottom + GAP_PX : above}px`;
  setTimeout(() => tip === shown && hideTip(), TIP_DURATION_MS);
}

/**
 * Opens the context menu of the element under the finger. If the panel has replaced this element since the press,
 * uses the element that is now at the same position.
 */
function openMenu({ target, x, y }: Hold): void {
  const element = target.isConnected ? target : (document.elementFromPoint(x, y) ?? document.body);
  const at = { clientX: x, clientY: y, button: 2, bubbles: true, cancelable: true };
  const opened = !element.dispatchEvent(new MouseEvent("contextmenu", at));
  // If a menu has opened, end the drag that the press began. Sliders open no menu and can still be dragged.
  if (opened) App.emit("drag:interrupt");
}

/**
 * Ignores the click that the browser sends after a long press. The click would hit whatever has just opened under the
 * finger.
 */
export function ignoreNextClick(): void {
  longPressTime = util.inputTime();
}

function forget(): void {
  clearTimeout(hold?.timer);
  hold = null;
}

function fire(): void {
  const held = hold;
  hold = null;
  if (!held || !App.Touch?.on) return;
  ignoreNextClick();
  const button = held.target.closest(BUTTONS);
  if (button) showTip(button);
  else openMenu(held);
}

function press({ target, pointerType, clientX: x, clientY: y }: PointerEvent): void {
  hideTip();
  forget();
  longPressTime = Number.NEGATIVE_INFINITY;
  if (!App.Touch?.on || pointerType !== "touch" || !(target instanceof Element)) return;
  if (target === Viewer.overlay || target.closest(TEXTS)) return;
  hold = { x, y, target, timer: setTimeout(fire, HOLD_MS) };
}

function see(event: Event): void {
  const pointer = event as PointerEvent;
  if (event.type === "pointerdown") press(pointer);
  else if (event.type !== "pointermove") forget();
  else if (hold && Math.hypot(pointer.clientX - hold.x, pointer.clientY - hold.y) > MAX_HOLD_MOVE_PX)
    forget();
}

function swallow(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

firstInput.add({
  id: "touch-tips",
  order: -70,
  events: ["pointerdown", "pointermove", "pointerup", "pointercancel"],
  see,
});
firstInput.add({
  id: "touch-tips-click",
  order: -105,
  events: ["click"],
  see(event) {
    if (!event.isTrusted || util.inputTime() - longPressTime >= CLICK_DELAY_MS) return;
    longPressTime = Number.NEGATIVE_INFINITY;
    swallow(event);
  },
});
// Suppresses the browser's own context menu after a long press. Some browsers open it slightly earlier or later than
// the editor opens its menu.
firstInput.add({
  id: "touch-tips-menu",
  order: -95,
  events: ["contextmenu"],
  see(event) {
    const { isTrusted, pointerType, target } = event as PointerEvent;
    const isFromFinger = App.Touch?.on && isTrusted && pointerType === "touch";
    if (isFromFinger && !(target as Element).closest?.(TEXTS)) swallow(event);
  },
});
