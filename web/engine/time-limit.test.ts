/*
 * Tests `limited` under fake timers with work that never settles, so only the limit or the signal
 * can end a wait.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { noteStep } from "../core/movement";
import { limited } from "./time-limit";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const never = new Promise<never>(() => {});

it("a limit counts only the time in which nothing gets on", async () => {
  const outcome = vi.fn();
  limited(never, 2000, "too late").catch(outcome);
  // 15 seconds pass in all, but the idle time never exceeds 1500 ms.
  for (let i = 0; i < 10; i++) {
    await vi.advanceTimersByTimeAsync(1500);
    noteStep();
  }
  expect(outcome).not.toHaveBeenCalled();
  // The first check after the last step only resets the idle time, so the rejection comes after
  // 2250 ms, not 2000.
  await vi.advanceTimersByTimeAsync(2500);
  expect(outcome.mock.calls[0]![0]).toMatchObject({ message: "too late", timeout: true });
});

it("a cancelled wait ends at once, also one that was cancelled before it began", async () => {
  const stop = new AbortController();
  const waiting = limited(never, 2000, "", stop.signal);
  stop.abort();
  await expect(waiting).rejects.toMatchObject({ aborted: true });
  await expect(limited(never, 2000, "", stop.signal)).rejects.toMatchObject({ aborted: true });
  expect(vi.getTimerCount()).toBe(0);
});
