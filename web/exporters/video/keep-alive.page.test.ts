/*
 * Tests that an export shows its state in the page title, holds a browser lock while it runs, and
 * lets the page work even if animation frames and timeouts never come. The project is set up once,
 * and the title that results from it is the one to which the page must return.
 */
import "../../model";
import "../../engine";
import { afterEach, expect, it, vi } from "vitest";
import { App } from "../../core/app";
import { defaultComp } from "../../model/comp";
import { updateTitle } from "../../shell/title";
import { ExportKeepAlive } from "./api";
import { yieldUI } from "./keep-alive";

App.project.replace([{ comp: { ...defaultComp(), id: "C1", name: "Phim" }, layers: [] }], "C1");
updateTitle();
const title = document.title;

function setHidden(hidden: boolean): void {
  // Replacing the getter doesn't fire an event, so the event is dispatched by hand.
  vi.spyOn(document, "hidden", "get").mockReturnValue(hidden);
  document.dispatchEvent(new Event("visibilitychange"));
}

afterEach(() => vi.restoreAllMocks());

it("tells in the title how far the film is, and in a hidden window that it is done", () => {
  const first = ExportKeepAlive.start();
  first.progress(0.416);
  // 0.416 is 41.6 percent, which is rounded to 42.
  expect(document.title).toBe(`(42%) Đang xuất video — ${title}`);
  first.stop("Xuất video xong: Phim.mp4");
  expect(document.title).toBe(title);

  const second = ExportKeepAlive.start();
  setHidden(true);
  second.progress(1);
  second.stop("Xuất video xong: Phim.mp4");
  expect(document.title).toBe(`✓ Xuất video xong: Phim.mp4 — ${title}`);
  // The message stays in the title until the page becomes visible again.
  setHidden(false);
  expect(document.title).toBe(title);
});

it("holds its lock as long as the export and no longer", async () => {
  const held = async () => (await navigator.locks.query()).held?.length;
  const handle = ExportKeepAlive.start();
  // The browser grants and releases locks asynchronously, so the test has to poll.
  await vi.waitFor(async () => expect(await held()).toBe(1));
  handle.stop();
  await vi.waitFor(async () => expect(await held()).toBe(0));
});

it("lets the page work without animation frames or timers", async () => {
  vi.spyOn(window, "requestAnimationFrame").mockReturnValue(0);
  // Now only the message channel and the worker's ticks can end a pause.
  vi.spyOn(window, "setTimeout").mockReturnValue(0 as never);
  let clicked = false;
  document.addEventListener("click", () => {
    clicked = true;
  });
  queueMicrotask(() => document.body.click());
  for (let i = 0; i < 50; i++) await yieldUI();
  expect(clicked).toBe(true);
});
