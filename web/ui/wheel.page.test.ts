import { expect, test } from "vitest";
import { wheelZoom } from "./wheel";

/** Browsers also report the step in 120ths of a notch. */
type Turn = WheelEventInit & { wheelDeltaY?: number };

/** Turns the wheel with these events, and returns by how many notches the zoom has changed. */
function notches(...events: Turn[]): number {
  const factors = events.map((event) => wheelZoom(new WheelEvent("wheel", event), 2));
  return Math.log2(factors.reduce((a, b) => a * b));
}
const times = (count: number, event: Turn) => Array<Turn>(count).fill(event);

test.each<[string, Turn[], number]>([
  ["a notch on Windows", [{ deltaY: -100 }], 1],
  ["a notch on Linux, outwards", [{ deltaY: 120 }], -1],
  ["a notch on a scaled screen", [{ deltaY: -53 }], 1],
  ["a slow notch on macOS", [{ deltaY: -4.000244140625 }], 1],
  ["a fast notch on macOS", [{ deltaY: -12.000732421875 }], 1],
  ["a notch in lines", [{ deltaY: 3, deltaMode: 1 }], -1],
  ["a notch in pages", [{ deltaY: -1, deltaMode: 2 }], 1],
  ["a notch of a slowly scrolling mouse", [{ deltaY: -33.3, wheelDeltaY: 120 }], 1],
  ["two notches in one event", [{ deltaY: -200 }], 2],
  ["a notch that Shift turns sideways", [{ deltaX: -100 }], 1],
  ["eight parts of a notch", times(8, { deltaY: -12.5, wheelDeltaY: 15 }), 1],
  ["no movement", [{ deltaY: 0 }], 0],
])("%s changes the zoom by whole notches", (_, events, expected) => {
  const withAlt = events.map((event) => ({ ...event, altKey: true }));
  expect(notches(...withAlt)).toBeCloseTo(expected, 6);
  window.dispatchEvent(new KeyboardEvent("keydown", { key: "Control", ctrlKey: true }));
  expect(notches(...events.map((event) => ({ ...event, ctrlKey: true })))).toBeCloseTo(expected, 6);
  window.dispatchEvent(new KeyboardEvent("keyup", { key: "Control" }));
});

test("a pinch changes the zoom as much as the fingers spread", () => {
  // Browsers report a pinch with Ctrl, and each doubling of the distance as 100 * ln 2 pixels.
  const pinch = times(20, { deltaY: -5 * Math.LN2, ctrlKey: true });
  expect(notches(...pinch)).toBeCloseTo(1, 6);
  // A busy page receives many steps as one.
  const joined = { deltaY: -100 * Math.LN2, wheelDeltaY: 120, ctrlKey: true };
  expect(notches(joined)).toBeCloseTo(1, 6);
});
