import { firstInput } from "./first-input";

/**
 * How far a notch of an ordinary mouse wheel scrolls, by the unit of the event (`deltaMode`): in pixels, lines or
 * pages.
 */
const NOTCH = [100, 3, 1];
/**
 * Each notch of a mouse wheel changes `wheelDelta` by this number, whatever the system's scaling and scrolling speed
 * are.
 */
const PARTS_OF_NOTCH = 120;
/** macOS reports a slow notch of a mouse wheel as this number of pixels, and a faster one as a multiple of it. */
const MAC_NOTCH_PX = 4.000244140625;
/** Browsers report a pinch as wheel events. This number of pixels changes the size by the factor e. */
const PINCH_PX = 100;
/** Steps of one pinch follow each other within this number of milliseconds. */
const PINCH_PAUSE_MS = 1000;

/**
 * Whether the user holds the Ctrl key. Wheel events don't tell this, because browsers also set `ctrlKey` in the wheel
 * events of a pinch.
 */
let ctrlHeld = false;
firstInput.add({
  id: "ctrl-key",
  // Touch mode has an on-screen Ctrl key, which also sets `ctrlKey` in these events. Read the events before that,
  // because only the real key counts here.
  order: -110,
  events: ["keydown", "keyup", "pointermove", "pointerdown", "blur"],
  see(event) {
    ctrlHeld = !!(event as KeyboardEvent).ctrlKey;
  },
});

/** Time stamp of the last wheel event that came from a pinch. */
let lastPinch = Number.NEGATIVE_INFINITY;

/**
 * Whether a wheel event comes from a pinch. While the page is busy, the browser joins several steps of a pinch into one
 * event, which may be as large as a notch of a mouse wheel. But the first step always arrives alone and is small.
 */
function isPinch(event: WheelEvent, isNotch: boolean): boolean {
  if (!event.ctrlKey || ctrlHeld) return false;
  if (isNotch && event.timeStamp - lastPinch > PINCH_PAUSE_MS) return false;
  lastPinch = event.timeStamp;
  return true;
}

/**
 * Returns the factor by which a wheel event changes the zoom. A notch of an ordinary mouse wheel changes it by
 * `perNotch`. Touchpads and finer wheels send many small steps, which count as parts of a notch. A pinch changes the
 * zoom as much as the fingers spread.
 */
export function wheelZoom(event: WheelEvent, perNotch: number): number {
  const delta = event.deltaY || event.deltaX;
  if (!delta) return 1;
  const size = Math.abs(delta) / NOTCH[event.deltaMode]!;
  const isMacNotch = delta % MAC_NOTCH_PX === 0;
  // Depending on the system's settings, one notch of a mouse wheel is reported as a larger or smaller distance than
  // `NOTCH`, but always as more than half of it.
  const isNotch = size > 0.5 || isMacNotch;
  if (isPinch(event, isNotch)) return Math.exp(-delta / PINCH_PX);
  const { wheelDeltaX = 0, wheelDeltaY = 0 } = event as Partial<
    Record<"wheelDeltaX" | "wheelDeltaY", number>
  >;
  const parts = Math.abs(wheelDeltaY || wheelDeltaX) / PARTS_OF_NOTCH || size;
  const notches = isMacNotch ? 1 : isNotch ? Math.max(1, Math.round(parts)) : parts;
  return perNotch ** (delta < 0 ? notches : -notches);
}
