/*
 * Tests the dialogs for shortcuts and plugins by running their commands and reading the text that
 * appears in the page. The primary button closes the dialog after each test, so that its text
 * isn't found by the next one.
 */
import { afterEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import "../../ui";
import { Keyboard } from "../keyboard/api";
import "../keyboard";
import "./index";

const texts = (selector: string) => [...document.querySelectorAll(selector)].map((el) => el.textContent);

afterEach(() => document.querySelector<HTMLElement>(".dlg .btn.primary")?.click());

test("the list shows the keys in force, and no category without keys", () => {
  const add = (id: string, category: string | undefined, shortcut?: string) =>
    App.registerCommand({ id, label: id, category, shortcut, run() {} });
  add("next", "Phát", "Right");
  add("silent", "Lớp");
  add("other", undefined, "O");
  add("stop", "Phát", "K");
  Keyboard.rebuild();
  // Two keys appear in one entry as "N / M", while the empty list below removes "stop" from the
  // dialog.
  Keyboard.set("next", ["N", "M"]);
  Keyboard.set("stop", []);
  App.runCommand("help.shortcuts");
  expect(texts(".help-keys h3")).toEqual(["Trợ giúp", "Phát", "Khác", "Chuột"]);
  expect(texts(".help-keys kbd")).toEqual(["F1", "N / M", "O"]);
  Keyboard.resetAll();
});

test("a plugin that failed to start is marked", () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const broken = () => {
    throw new Error("broken");
  };
  App.registerPlugin({ id: "bad", init: broken });
  App.registerPlugin({ id: "good", name: "Tốt", description: "<b>Mô tả</b>" });
  for (const plugin of App.reg.plugins.registered()) App._initPlugin(plugin);
  App.runCommand("help.plugins");
  // Only the last two entries count, as other plugins may be registered before them. The tags in
  // the description appear as plain text.
  expect(texts(".help-plugin").slice(-2)).toEqual(["bad  (LỖI)", "Tốt<b>Mô tả</b>"]);
  vi.restoreAllMocks();
});
