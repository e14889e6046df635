/*
 * Checks when the hover action of a menu row runs at once and when it waits, without a real page.
 * Plain objects stand for pointer events and the submenu, since the code under test reads only
 * coordinates, a time stamp and a bounding box. `followAim` records the path, `whenMeant` then
 * judges the row against it, and `pass` moves the time on between them. The recorded path lives in
 * the module and outlasts a test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { followAim, forgetAim, whenMeant } from "./menu-aim";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  // Drops an action that still waits, while its timer's fake clock is in place. The recorded path
  // stays.
  forgetAim();
  vi.useRealTimers();
});

/** A submenu to the right of a menu that is 100 pixels wide. */
const submenu = {
  getBoundingClientRect: () => ({ left: 100, right: 200, top: 0, bottom: 200 }),
} as unknown as HTMLElement;

/**
 * Not reset between tests, so that time stamps keep rising along with the path that is kept from
 * the test before.
 */
let now = 0;
const at = (clientX: number, clientY: number) => ({ clientX, clientY, timeStamp: now }) as PointerEvent;
/**
 * Two clocks must advance together: the time stamps, by which old points leave the path, and the
 * fake timers, which end the wait.
 */
function pass(ms: number): void {
  now += ms;
  vi.advanceTimersByTime(ms);
}

test("the row under a pointer on its way to the submenu waits as long as it comes nearer, however slowly", () => {
  const run = vi.fn();
  followAim(at(20, 10));
  pass(250);
  whenMeant(at(26, 24), submenu, run);
  // Ten movements, from x = 30 to x = 84. Each comes 250 ms after the last and restarts the wait
  // of 300 ms, so the action is held back for 2500 ms in total. The pauses also exceed the 80 ms
  // of the path, so the direction comes from the last older point that was kept.
  for (let x = 30; x < 90; x += 6) {
    followAim(at(x, 20 + x / 4));
    pass(250);
  }
  expect(run).not.toHaveBeenCalled();
  // 250 ms have passed since the last movement. Another 100 make 350, which is more than the 300
  // allowed.
  pass(100);
  expect(run).toHaveBeenCalledOnce();
});

test("a row counts at once for a pointer that goes elsewhere", () => {
  const run = vi.fn();
  followAim(at(60, 10));
  pass(20);
  // At x = 50 the pointer is 50 pixels from the submenu's left edge, farther than the 40 at x =
  // 60, so it isn't approaching and no timer starts.
  whenMeant(at(50, 30), submenu, run);
  expect(run).toHaveBeenCalledOnce();
});
