/*
 * Checks the order in which `FileQueue` runs its tasks, and that one failed task neither stops the
 * others nor blocks later ones.
 */
import { expect, test } from "vitest";
import { FileQueue } from "./queue";

test("files are read one at a time, the urgent one first, also after a failure", async () => {
  const queue = new FileQueue();
  const files = Array.from({ length: 4 }, () => new Blob());
  const steps: string[] = [];
  const results = files.map((file, i) =>
    queue.add(file, async () => {
      steps.push(`begin ${i}`);
      await new Promise((resolve) => setTimeout(resolve));
      steps.push(`end ${i}`);
      if (i === 3) throw new Error("không đọc được");
      return i;
    }),
  );
  // The first `add` has already begun file 0 by now, so file 3 overtakes only the waiting files 1
  // and 2.
  queue.hurry(files[3]!);
  const outcomes = await Promise.allSettled(results);
  expect(steps).toEqual([0, 3, 1, 2].flatMap((i) => [`begin ${i}`, `end ${i}`]));
  expect(outcomes.map(({ status }) => status === "fulfilled")).toEqual([true, true, true, false]);
  expect(await queue.add(files[0]!, async () => "later")).toBe("later");
});
