import { type Ordered, OrderedList } from "../core/ordered";

/** A listener that receives input events anywhere in the page before tools, menus and panels do. */
export interface InputWatcher extends Ordered {
  /** The event types that the watcher wants. */
  events: readonly InputEventName[];
  /**
   * Receives each event. The watcher may change the event's values for all later listeners. If the watcher stops the
   * event, no other listener receives it.
   */
  see(event: Event): void;
}

/** All events of pointers and keys, and the window's loss of focus. */
const INPUT_EVENTS = [
  "pointerdown",
  "pointermove",
  "pointerup",
  "pointercancel",
  "touchend",
  "mousedown",
  "mouseup",
  "click",
  "dblclick",
  "contextmenu",
  "wheel",
  "keydown",
  "keyup",
  "blur",
] as const;

export type InputEventName = (typeof INPUT_EVENTS)[number];

/**
 * Watchers in the order in which they are called. Touch mode comes first, since it adds its on-screen
 * modifier keys to the events. Watchers that only observe come last.
 */
export const firstInput = new OrderedList<InputWatcher>("Đầu vào");

function tell(event: Event): void {
  for (const watcher of firstInput) {
    if (!watcher.events.includes(event.type as InputEventName)) continue;
    try {
      watcher.see(event);
    } catch (error) {
      console.error(`[${firstInput.tag} ${watcher.id}]`, error);
    }
    // `cancelBubble` is also true after `stopPropagation`. If a watcher stops an event, no other listener receives
    // the event.
    if (!event.cancelBubble) continue;
    event.stopImmediatePropagation();
    return;
  }
}

if (typeof window !== "undefined") {
  // Wheel listeners are passive: otherwise the browser would wait for them before it scrolls.
  for (const type of INPUT_EVENTS)
    window.addEventListener(type, tell, { capture: true, passive: type === "wheel" });
}
