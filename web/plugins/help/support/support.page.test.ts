/*
 * Checks both ways of opening the chat, with a stubbed desktop host and with a stubbed
 * `window.open`, and then the button. No real window or message appears.
 */
import "../../../ui";
import ".";
import { expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { UI } from "../../../ui/api";

/**
 * Shared by all tests and never reset. The first test expects no calls so far, so it has to stay
 * ahead of tests that show messages.
 */
const toast = vi.spyOn(UI, "toast").mockReturnValue();
const Support = App.Support!;

test("the host opens the chat; when it can't, the user reads the number to write to", async () => {
  const openExternal = vi.fn().mockResolvedValueOnce({ ok: true, url: Support.url });
  vi.stubGlobal("svlNative", { openExternal });
  expect(await Support.open()).toEqual({ ok: true, url: Support.url });
  expect([openExternal.mock.calls, toast.mock.calls]).toEqual([[[Support.url]], []]);
  // A rejection stands for a host that fails altogether; `open` must still return a reply instead
  // of throwing.
  openExternal.mockRejectedValueOnce(new Error("no browser"));
  expect(await Support.open()).toEqual({ ok: false });
  expect(toast).toHaveBeenCalledWith(expect.stringContaining(Support.phone), "warn");
  vi.unstubAllGlobals();
});

test("in a browser the chat gets a window without a way back; a blocked one is told", async () => {
  const opened = { opener: window };
  const open = vi
    .spyOn(window, "open")
    .mockReturnValueOnce(opened as never)
    .mockReturnValueOnce(null);
  expect(await Support.open()).toMatchObject({ ok: true, win: true });
  expect(opened.opener).toBeNull();
  // The second call gets null from `window.open`, as with a blocked window: `ok` stays true and
  // only `win` tells the difference.
  expect(await Support.open()).toMatchObject({ ok: true, win: false });
  open.mockRestore();
});

test("the button opens the chat and nothing around it", () => {
  // Works because the button calls `open` through `App.Support` at the time of the click, not
  // through a reference of its own.
  const open = vi.spyOn(Support, "open").mockResolvedValue({ ok: true });
  const around = vi.fn();
  const box = document.createElement("div");
  box.addEventListener("click", around);
  box.append(Support.button(), Support.button({ text: "Hỏi", icon: false, cls: "x" }));
  expect([...box.children].map((el) => el.textContent)).toEqual([`💬 ${Support.label}`, "Hỏi"]);
  for (const el of box.children) (el as HTMLElement).click();
  // Two buttons clicked once each: two openings, and no click reaches the box around them.
  expect([open.mock.calls.length, around.mock.calls.length]).toEqual([2, 0]);
});
