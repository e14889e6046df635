/**
 * Ends all drags when the page changes its size, for example because a tablet was turned. Everything has then moved
 * away from under the pointers. A pointer must be lifted before it can do anything more.
 */
import { App } from "../core/app";
import { firstInput } from "./first-input";
import { stopSlider } from "./slider";

/**
 * Changes of the page's size up to this many pixels don't end a drag, because they come from system bars that appear
 * or disappear.
 */
const MAX_SYSTEM_BAR_PX = 120;

const sizeNow = () => ({ width: window.innerWidth, height: window.innerHeight });

const pressedPointers = new Map<number, PointerEvent>();
/** Pointers whose drag was ended and which have not been lifted since. */
const stoppedPointers = new Set<number>();
/** Size of the page when the first pointer was pressed. */
let size = { width: 0, height: 0 };
/** True while this module itself sends `pointercancel` events, which its own listener must ignore. */
let ending = false;

function stop({ target, pointerId, pointerType, isPrimary, clientX, clientY }: PointerEvent): void {
  const held = target instanceof Element && target.isConnected ? target : document.body;
  const at = { pointerId, pointerType, isPrimary, clientX, clientY, bubbles: true };
  held.dispatchEvent(new PointerEvent("pointercancel", at));
  if (held instanceof HTMLInputElement) stopSlider(held);
}

function endDragsIfResized(): void {
  if (!pressedPointers.size) return;
  const now = sizeNow();
  if (
    Math.abs(now.width - size.width) < MAX_SYSTEM_BAR_PX &&
    Math.abs(now.height - size.height) < MAX_SYSTEM_BAR_PX
  )
    return;
  const presses = [...pressedPointers.values()];
  pressedPointers.clear();
  ending = true;
  try {
    App.emit("drag:interrupt");
    for (const press of presses) {
      stoppedPointers.add(press.pointerId);
      stop(press);
    }
  } finally {
    ending = false;
  }
}

function see(given: Event): void {
  const event = given as PointerEvent;
  // Other scripts also send events that end a drag while the finger is still down. Only the browser's own events
  // (`isTrusted`) tell which pointers are pressed.
  if (ending || !event.isTrusted) return;
  const { type, pointerId } = event;
  // When the page changes its size, all drags must end. A pointer event may arrive before the window's `resize`
  // event, so compare the size now. Otherwise this event would still continue the drag.
  endDragsIfResized();
  if (type === "pointerdown") {
    if (!pressedPointers.size) size = sizeNow();
    pressedPointers.set(pointerId, event);
    stoppedPointers.delete(pointerId);
    return;
  }
  if (stoppedPointers.has(pointerId)) event.stopPropagation();
  if (type === "pointermove") return;
  pressedPointers.delete(pointerId);
  stoppedPointers.delete(pointerId);
}

if (typeof window !== "undefined") {
  firstInput.add({
    id: "page-size",
    order: -200,
    events: ["pointerdown", "pointermove", "pointerup", "pointercancel"],
    see,
  });
  window.addEventListener("resize", endDragsIfResized);
}
