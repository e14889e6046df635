/*
 * Tests the estimate of the remaining time with a simulated clock.
 */
import { afterEach, expect, test, vi } from "vitest";
import "../../engine";
import { ExportProgress } from "./progress";

afterEach(() => vi.restoreAllMocks());

test("a slow first picture doesn't count for the remaining time", () => {
  const now = vi.spyOn(performance, "now").mockReturnValue(0);
  const texts: string[] = [];
  const progress = new ExportProgress((_, text) => texts.push(text!), 101, 10);
  const draw = (i: number, seconds: number) => {
    now.mockReturnValue(seconds * 1000);
    progress.at(i);
    progress.step("vẽ lớp...");
  };
  draw(0, 0);
  draw(1, 20);
  draw(2, 20.1);
  draw(51, 25);
  // At picture 2, one picture took 0.1 s and 99 are left, which gives 9.9 s. At picture 51, 50
  // pictures took 5 s and 50 are left.
  expect(texts.map((text) => /còn ~.*/.exec(text)?.[0])).toEqual([
    undefined,
    undefined,
    "còn ~10 giây",
    "còn ~5 giây",
  ]);
});
