import { type Ordered, OrderedList } from "../core/ordered";

/** Somebody who is told of input anywhere in the page before tools, menus and panels get it. */
export interface InputWatcher extends Ordered {
  /** Some of `INPUT_EVENTS`. */
  events: readonly InputEventName[];
  /** May change what the event reports for all who come later, or stop it: then nobody else gets it. */
  see(event: Event): void;
}

/** What fingers, pens, mice and keys can do, and the loss of them all. */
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

/** The touch interface comes first: it adds its modifier keys to the events. Who only takes notice comes last. */
export const firstInput = new OrderedList<InputWatcher>("Đầu vào");

function tell(event: Event): void {
  for (const watcher of firstInput) {
    if (!watcher.events.includes(event.type as InputEventName)) continue;
    try {
      watcher.see(event);
    } catch (error) {
      console.error(`[${firstInput.tag} ${watcher.id}]`, error);
    }
    // Also true after stopPropagation; whoever stops an event here means everybody.
    if (!event.cancelBubble) continue;
    event.stopImmediatePropagation();
    return;
  }
}

if (typeof window !== "undefined") {
  // A listener that can't prevent scrolling lets the page scroll at once.
  for (const type of INPUT_EVENTS)
    window.addEventListener(type, tell, { capture: true, passive: type === "wheel" });
}
