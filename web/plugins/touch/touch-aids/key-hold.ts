/**
 * Gestures with one finger on a property's row in the timeline. Dragging scrolls. Holding the finger still and then
 * dragging selects keyframes. Holding the finger still without dragging opens a menu.
 */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { timelineAt } from "../../../panels/timeline/focus";
import { pickKeys } from "../../../shell/commands/targets";
import { firstInput } from "../../../ui/first-input";
import { refreshSoon } from "./selection";
import { ignoreNextClick } from "./tips";

/** Milliseconds that a finger must rest on the timeline to select keyframes instead of scrolling. */
const HOLD_MS = 420;
const MIN_SCROLL_PX = 8;
const MIN_SELECT_PX = 6;
/** Diameter of the ring that appears around the finger when it has rested long enough. */
const RING_DIAMETER_PX = 44;
/** CSS selector for keyframes and motion blocks (blocks of ready-made movement). */
const DRAGGABLE = ".kf, .mblk";

interface KeyHoldGesture {
  press: PointerEvent;
  last: { x: number; y: number };
  scroller: HTMLElement;
  mode: "wait" | "hold" | "pan" | "box";
  timer: ReturnType<typeof setTimeout>;
  ring: HTMLElement | null;
}

let gesture: KeyHoldGesture | null = null;

function endGesture(): void {
  clearTimeout(gesture?.timer);
  gesture?.ring?.remove();
  gesture = null;
}

/** Keeps an event of the gesture from the browser and from other parts of the program. */
function claim(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

function startHold(): void {
  if (gesture?.mode !== "wait") return;
  if (App.Touch?.tlPinching()) {
    endGesture();
    return;
  }
  const { clientX, clientY } = gesture.press;
  const style = { left: `${clientX - RING_DIAMETER_PX / 2}px`, top: `${clientY - RING_DIAMETER_PX / 2}px` };
  gesture.mode = "hold";
  gesture.ring = util.h("div", { class: "svl-hold-ring", style });
  document.body.append(gesture.ring);
  navigator.vibrate?.(10);
}

function down(event: PointerEvent): void {
  if (gesture) {
    // A second finger ends the gesture, because two fingers zoom and scroll the timeline.
    endGesture();
    return;
  }
  const pressed = event.target as Element;
  const track = pressed.closest?.(".tl-row.prop > .tl-track");
  // Keyframes and motion blocks handle their own presses and drags.
  if (track && pressed.closest(DRAGGABLE)) return;
  const tl = track && event.button === 0 ? timelineAt(track) : undefined;
  // If the pressed timeline isn't active, the press opens its composition instead of beginning a gesture.
  if (!tl?.active || App.Touch?.tlPinching()) return;
  claim(event);
  const last = { x: event.clientX, y: event.clientY };
  gesture = {
    press: event,
    last,
    scroller: tl.scroll,
    mode: "wait",
    timer: setTimeout(startHold, HOLD_MS),
    ring: null,
  };
}

function startBox(press: PointerEvent): void {
  const { Touch, KeySel } = App;
  const adds = Touch?.multi || Touch?.modActive("shift");
  if (adds && !press.shiftKey) Object.defineProperty(press, "shiftKey", { value: true });
  KeySel?.startMarquee(press);
}

function move(held: KeyHoldGesture, event: PointerEvent): void {
  if (held.mode === "box") return;
  if (App.Touch?.tlPinching()) {
    endGesture();
    return;
  }
  const { press, last, scroller } = held;
  const [x, y] = [event.clientX, event.clientY];
  const distance = Math.hypot(x - press.clientX, y - press.clientY);
  if (held.mode === "wait" && distance > MIN_SCROLL_PX) {
    clearTimeout(held.timer);
    held.mode = "pan";
  }
  if (held.mode === "pan") scroller.scrollBy(last.x - x, last.y - y);
  held.last = { x, y };
  if (held.mode === "hold" && distance > MIN_SELECT_PX) {
    held.mode = "box";
    held.ring?.remove();
    startBox(press);
    return;
  }
  claim(event);
}

function deselect(): void {
  if (App.Touch?.multi || !App.state.selectedKeys.length) return;
  pickKeys([]);
  App.emit("keys:selected", { ids: [] });
  App.Timeline?.schedule();
}

function up(held: KeyHoldGesture, event: PointerEvent): void {
  const { mode, press } = held;
  endGesture();
  refreshSoon();
  if (mode === "box") return;
  claim(event);
  if (event.type === "pointercancel") return;
  if (mode === "hold") {
    ignoreNextClick();
    App.KeySel?.emptyMenu(press.clientX, press.clientY);
  } else if (mode === "wait") deselect();
}

firstInput.add({
  id: "touch-keys",
  order: -80,
  events: ["pointerdown", "pointermove", "pointerup", "pointercancel"],
  see(given) {
    const event = given as PointerEvent;
    if (!App.Touch?.on || event.pointerType !== "touch") return;
    if (event.type === "pointerdown") down(event);
    else if (!gesture || event.pointerId !== gesture.press.pointerId) return;
    else if (event.type === "pointermove") move(gesture, event);
    else up(gesture, event);
  },
});

App.on("ipad:changed", endGesture);
// End the gesture when a second finger begins to zoom. The zoom stops the second finger's own events, so this module
// doesn't receive them.
App.on("ipad:tlpinch", endGesture);
