/**
 * A page that changes its size, as on a tablet that is turned, moves everything away from under the hand. What fingers,
 * pen and mouse are doing then ends where it was, and they have to be lifted before they do anything more.
 */
import { App } from "../core/app";
import { firstInput } from "./first-input";

/** Bars that the system shows and hides take less of the page than so many pixels. */
const BAR = 120;

const sizeNow = () => ({ width: window.innerWidth, height: window.innerHeight });

const pressed = new Map<number, PointerEvent>();
/** Those that have not been lifted since. */
const stopped = new Set<number>();
/** The page under the first press. */
let size = { width: 0, height: 0 };
/** What has been pressed hears the end, and nobody here. */
let ending = false;

/** The browser itself moves these. From a mouse they let go when they are switched off; of a finger they must not hear. */
function stopSlider(input: HTMLInputElement): void {
  if (input.disabled) return;
  input.disabled = true;
  input.disabled = false;
  const listening = new AbortController();
  const { signal } = listening;
  input.addEventListener("touchmove", (event) => event.preventDefault(), { signal, passive: false });
  for (const type of ["touchend", "touchcancel", "pointerdown"] as const)
    input.addEventListener(type, () => listening.abort(), { signal });
}

function stop({ target, pointerId, pointerType, isPrimary, clientX, clientY }: PointerEvent): void {
  const held = target instanceof Element && target.isConnected ? target : document.body;
  const at = { pointerId, pointerType, isPrimary, clientX, clientY, bubbles: true };
  held.dispatchEvent(new PointerEvent("pointercancel", at));
  if (held instanceof HTMLInputElement) stopSlider(held);
}

function check(): void {
  if (!pressed.size) return;
  const now = sizeNow();
  if (Math.abs(now.width - size.width) < BAR && Math.abs(now.height - size.height) < BAR) return;
  const presses = [...pressed.values()];
  pressed.clear();
  ending = true;
  try {
    App.emit("drag:interrupt");
    for (const press of presses) {
      stopped.add(press.pointerId);
      stop(press);
    }
  } finally {
    ending = false;
  }
}

function see(given: Event): void {
  const event = given as PointerEvent;
  // Others, too, tell of the end of what a finger was doing that is still down.
  if (ending || !event.isTrusted) return;
  const { type, pointerId } = event;
  // A move may be the first to tell of the new size.
  check();
  if (type === "pointerdown") {
    if (!pressed.size) size = sizeNow();
    pressed.set(pointerId, event);
    stopped.delete(pointerId);
    return;
  }
  if (stopped.has(pointerId)) event.stopPropagation();
  if (type === "pointermove") return;
  pressed.delete(pointerId);
  stopped.delete(pointerId);
}

if (typeof window !== "undefined") {
  firstInput.add({
    id: "page-size",
    order: -200,
    events: ["pointerdown", "pointermove", "pointerup", "pointercancel"],
    see,
  });
  window.addEventListener("resize", check);
}
