/*
 * Checks when `copyPixels` starts, keeps and stops its workers, using a fake `Worker` and fake
 * timers. The fake answers a copy only on demand, so a test decides which copies are still pending
 * while time passes. `copying.ts` keeps its worker list between tests, so each test has to leave
 * it empty.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { copyPixels } from "./copying";

/** The workers that have been started. They answer only when the test calls `answer`. */
const started: SlowWorker[] = [];

class SlowWorker {
  onmessage: ((event: { data: unknown }) => void) | null = null;
  onerror: ((event: Event) => void) | null = null;
  readonly ids: number[] = [];
  readonly terminate = vi.fn();

  constructor() {
    started.push(this);
  }

  postMessage({ id, frame }: { id: number; frame: VideoFrame }): void {
    frame.close();
    this.ids.push(id);
  }

  answer(): void {
    this.onmessage!({ data: { id: this.ids.shift(), pixels: "copied" } });
  }
}

const copyOne = () =>
  copyPixels(
    new VideoFrame(new Uint8Array(64), { format: "RGBA", codedWidth: 4, codedHeight: 4, timestamp: 0 }),
    0,
  );

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("Worker", SlowWorker);
});

afterEach(() => {
  // Fires the pending idle timeout, so that `copying.ts` drops its workers. This must happen
  // before the fake timers are removed.
  vi.runAllTimers();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  started.length = 0;
});

test("a picture that takes long is waited for; workers end when nobody has needed them for a while", async () => {
  const [first, second] = [copyOne(), copyOne()];
  started[0]!.answer();
  // Twelve times the idle timeout, but one copy is still pending.
  vi.advanceTimersByTime(60_000);
  expect(started.map(({ terminate }) => terminate.mock.calls.length)).toEqual([0, 0]);
  started[1]!.answer();
  expect(await Promise.all([first, second])).toEqual(["copied", "copied"]);
  vi.advanceTimersByTime(60_000);
  expect(started.map(({ terminate }) => terminate.mock.calls.length)).toEqual([1, 1]);
});

test("nobody waits for a worker that has failed, and the next picture gets a new one", async () => {
  const waiting = [copyOne(), copyOne()];
  // One failure stops both workers, so the other worker's copy resolves to null too.
  started[0]!.onerror!(new Event("error"));
  expect(await Promise.all(waiting)).toEqual([null, null]);
  const next = copyOne();
  started.at(-1)!.answer();
  expect(await next).toBe("copied");
});
