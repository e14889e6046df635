/*
 * Tries the file lock with real files in a temporary folder. Work that fails must free the lock, a
 * lock left behind must be taken over, and three works started together must not overlap.
 */
import { existsSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, it } from "vitest";
import { alone } from "./alone.mjs";

it("lets one work after the other, also after one that failed and one that was killed", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kivrel-alone-"));
  const lock = join(folder, "new/setup.lock");
  const steps: string[] = [];
  const work = (name: string) =>
    alone(lock, async () => {
      steps.push(`${name} begins`);
      await pause(30);
      steps.push(`${name} ends`);
    });
  try {
    await expect(alone(lock, () => Promise.reject(new Error("no")))).rejects.toThrow("no");
    expect(existsSync(lock)).toBe(false);
    writeFileSync(lock, "");
    // Dates the lock decades back, far past the limit of 5000 ms, so it counts as left by a
    // crashed process.
    utimesSync(lock, 1e9, 1e9);
    await Promise.all(["a", "b", "c"].map(work));
    expect(steps).toHaveLength(6);
    // Any of the three may go first, but each beginning must be followed directly by its own end.
    for (let i = 0; i < 6; i += 2) expect(steps[i + 1]).toBe(steps[i]!.replace("begins", "ends"));
  } finally {
    rmSync(folder, { recursive: true });
  }
});
