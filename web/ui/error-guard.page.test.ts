/*
 * Dispatches error and rejection events on the window and checks the bar, the `app:error` event
 * and the emergency save. The bar and its last message are module state shared by all tests, so
 * the order counts. The harmless report comes first, while no bar exists, and the last test clicks
 * a button of the bar that the earlier errors created.
 */
import { afterEach, expect, test, vi } from "vitest";
import { App } from "../core/app";
import "./error-guard";

// The test runner logs every error event, also those that the tests send on purpose.
vi.spyOn(console, "error").mockImplementation(() => {});

const told = vi.fn();
App.on("app:error", told);

afterEach(() => told.mockClear());

const bar = () => document.getElementById("kivrel-error-bar");
const shownText = () => bar()?.querySelector(".eg-msg div")?.textContent;
/** Sends an error event. Returns whether the browser would still report the error itself. */
const fail = (message?: string, error?: unknown) =>
  window.dispatchEvent(new ErrorEvent("error", { message, error, cancelable: true }));
/**
 * The handler reads only `reason`, so a resolved promise will do. A rejected one without a handler
 * would make the browser send its own event too.
 */
const reject = (reason?: unknown) =>
  window.dispatchEvent(
    new PromiseRejectionEvent("unhandledrejection", { promise: Promise.resolve(), reason, cancelable: true }),
  );
const press = (act: string) => bar()?.querySelector<HTMLElement>(`[data-act=${act}]`)?.click();

test("harmless reports are left to the browser", () => {
  expect(fail("resizeobserver LOOP completed")).toBe(true);
  expect([bar(), App.ErrorGuard.shown(), told.mock.calls.length]).toEqual([null, false, 0]);
});

test.each([
  { cause: () => fail("<b>x"), text: "<b>x" },
  { cause: () => fail("", new Error("trong")), text: "trong" },
  { cause: () => fail(), text: "Lỗi script" },
  { cause: () => reject("chữ"), text: "chữ" },
  { cause: () => reject(), text: "Promise bị từ chối" },
  { cause: () => fail("d".repeat(1000)), text: "d".repeat(400) },
])("the bar shows $text and comes back after it was hidden", ({ cause, text }) => {
  expect(cause()).toBe(false);
  expect(shownText()).toBe(text);
  expect(told).toHaveBeenCalledExactlyOnceWith({ message: text });
  // The bar's style sheet pads the body by at least 46 pixels, whether or not the bar's height has
  // been measured yet.
  expect(Number.parseFloat(getComputedStyle(document.body).paddingTop)).toBeGreaterThanOrEqual(46);
  press("hide");
  expect(bar()?.hidden).toBe(true);
  expect(document.body.classList).not.toContain("kivrel-has-error-bar");
  // Hiding changes only the element; `shown` and the last message stay. The next row reuses this
  // hidden bar and so proves that it comes back.
  expect([App.ErrorGuard.shown(), App.ErrorGuard.lastMessage()]).toEqual([true, text]);
});

test("the emergency save asks for a new file, or downloads the document while nothing can save it", async () => {
  const alert = vi.spyOn(window, "alert").mockImplementation(() => {});
  const download = vi.spyOn(App.util, "download").mockResolvedValue({ via: "download", name: "a.kivrel" });
  expect(await App.ErrorGuard.emergencySave()).toBe(false);

  App.Project = { toJSON: () => ({ a: 1 }) } as never;
  expect(await App.ErrorGuard.emergencySave()).toBe(true);
  const [blob, name] = download.mock.calls[0];
  // The time stamp has a four-digit year and five two-digit parts, from month to second, all
  // joined by hyphens.
  expect(name).toMatch(/^khoi-phuc-khan-\d{4}(-\d\d){5}\.kivrel$/);
  expect([blob.type, await blob.text()]).toEqual(["application/json", '{"a":1}']);

  const save = vi.fn().mockRejectedValue(new Error("đầy"));
  App.ProjectFile = { save } as never;
  // `ProjectFile` now takes precedence over the download. The bar is still hidden, but `click()`
  // works on hidden buttons too.
  press("save");
  await vi.waitFor(() => expect(alert).toHaveBeenCalledWith("Không lưu được: đầy"));
  expect(save).toHaveBeenCalledWith(true);
});
