/*
 * Runs files through the delivery chain, with a fake native download standing in for the desktop
 * program's.
 */
import { afterEach, expect, test, vi } from "vitest";
import { deliveries, handOver } from "./deliveries";

const file = new Blob(["phim"]);
const write = vi.fn(async (name: string) => `${name} (2)`);
// Stubbing after the import is early enough, because `svlNative` is looked up at each delivery.
vi.stubGlobal("svlNative", { download: write });
afterEach(() => {
  deliveries.remove("dialog");
  write.mockClear();
});

test("who takes files first may rename them for the next or turn them down", async () => {
  expect(await handOver(file, "a.mp4")).toEqual({ via: "download", name: "a.mp4 (2)" });
  deliveries.add({ id: "dialog", order: 10, deliver: (blob, name, next) => next(blob, `tết-${name}`) });
  // Order 10 runs before the desktop method's 50, so the prefix is added first and " (2)" last.
  expect(await handOver(file, "a.mp4")).toEqual({ via: "download", name: "tết-a.mp4 (2)" });
  expect(write).toHaveBeenLastCalledWith("tết-a.mp4", file);
  write.mockClear();
  deliveries.add({ id: "dialog", order: 10, deliver: async () => null });
  expect(await handOver(file, "a.mp4")).toBeNull();
  expect(write).not.toHaveBeenCalled();
});

test("a failure reaches whoever wants to save", async () => {
  // A rejection passes straight through `handOver`; the browser download doesn't step in.
  write.mockRejectedValueOnce(new Error("đĩa đầy"));
  await expect(handOver(file, "a.mp4")).rejects.toThrow("đĩa đầy");
});
