import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { CommandDef } from "../../core/defs";
import { UI } from "../../ui/api";
import { Keyboard } from "./api";
import "./index";

const KEY = "svl.keymap.v1";
const stored = new Map<string, string>();

vi.stubGlobal("localStorage", {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => stored.set(key, value),
});

const add = (id: string, shortcut?: string | string[], more: Partial<CommandDef> = {}) =>
  App.registerCommand({ id, label: id, shortcut, run() {}, ...more });

const saved = () => JSON.parse(stored.get(KEY) ?? "null");

beforeEach(() => {
  for (const { id } of App.reg.commands.registered()) App.reg.commands.remove(id);
  stored.clear();
  Keyboard.load();
  vi.useFakeTimers();
  UI.toast = vi.fn();
});

test("the user's keys beat defaults; of two equal defaults the later command wins", () => {
  add("first", "K");
  add("second", "K");
  add("third", "T");
  Keyboard.rebuild();
  expect(Keyboard.resolve("K")).toBe("second");
  Keyboard.set("first", ["ctrl+k", "T", "Ctrl+K"]);
  expect(Keyboard.get("first")).toEqual(["Ctrl+K", "T"]);
  expect(Keyboard.resolve("T")).toBe("first");
  Keyboard.reset("first");
  expect(Keyboard.resolve("T")).toBe("third");
});

test("a command can take its own default key back from a later one", () => {
  add("first", "K");
  add("second", "K");
  Keyboard.rebuild();
  expect(Keyboard.bind("first", "K", 0)).toEqual({ conflict: "second" });
  expect(Keyboard.resolve("K")).toBe("second");
  Keyboard.bind("first", "K", 0, { take: true });
  expect(Keyboard.resolve("K")).toBe("first");
  Keyboard.resetAll();
  // `swap` gives the other command the first command's old key. Here this is the very key that is taken, so nothing
  // is given.
  Keyboard.bind("first", "K", 0, { swap: true });
  expect(Keyboard.resolve("K")).toBe("first");
});

test("swapping hands the other command the key that became free", () => {
  add("undo", "Ctrl+Z");
  add("cut", ["X", "Shift+Delete"]);
  Keyboard.rebuild();
  Keyboard.bind("cut", "Ctrl+Z", 0, { swap: true });
  expect(Keyboard.get("cut")).toEqual(["Ctrl+Z", "Shift+Delete"]);
  expect(Keyboard.get("undo")).toEqual(["X"]);
  expect(Keyboard.resolve("X")).toBe("undo");
});

test("no key at all is a choice; the defaults again are none", () => {
  add("undo", ["Ctrl+Z", "U"]);
  Keyboard.rebuild();
  Keyboard.unbind("undo", 0);
  Keyboard.unbind("undo", 0);
  expect(saved()).toEqual({ version: 3, overrides: { undo: [] } });
  Keyboard.load();
  Keyboard.rebuild();
  expect(Keyboard.resolve("Ctrl+Z")).toBeUndefined();
  expect(Keyboard.list()).toEqual([]);
  Keyboard.set("undo", ["U", "Ctrl+Z"]);
  expect(Keyboard.isCustom("undo")).toBe(true);
  Keyboard.set("undo", ["ctrl+z", "u"]);
  expect(Keyboard.isCustom("undo")).toBe(false);
});

test("commands share a key by their condition, the highest priority first", () => {
  const state = { pixels: false, keys: false, path: false };
  const fail = () => {
    throw new Error("not ready");
  };
  add("copy.broken", "Ctrl+C", { when: fail, priority: 99 });
  add("copy.keys", "Ctrl+C", { when: () => state.keys });
  add("copy.path", "Ctrl+C", { when: () => state.path });
  add("copy.pixels", "Ctrl+C", { when: () => state.pixels, priority: 10 });
  Keyboard.rebuild();
  expect(Keyboard.resolve("Ctrl+C")).toBeUndefined();
  add("copy", "Ctrl+C");
  Keyboard.rebuild();
  expect(Keyboard.resolve("Ctrl+C")).toBe("copy");
  state.keys = state.path = true;
  expect(Keyboard.resolve("Ctrl+C")).toBe("copy.keys");
  state.pixels = true;
  expect(Keyboard.resolve("Ctrl+C")).toBe("copy.pixels");
});

test("keys of a command that is not there yet wait for it", () => {
  stored.set(KEY, JSON.stringify({ version: 3, overrides: { "plugin.go": ["G"] } }));
  Keyboard.load();
  Keyboard.rebuild();
  expect(Keyboard.owner("g")).toBeUndefined();
  add("other", "O");
  Keyboard.set("other", ["P"]);
  expect(saved().overrides["plugin.go"]).toEqual(["G"]);
  add("plugin.go", "Q");
  Keyboard.rebuild();
  expect(Keyboard.resolve("G")).toBe("plugin.go");
  expect(Keyboard.resolve("Q")).toBeUndefined();
});

const OLD = {
  "tool.line": ["L", "Shift+L"],
  "key.add": ["R", "N"],
  "layer.up": ["Shift+P"],
  "reveal.pos": ["P"],
};

test("old keymaps are upgraded in storage, and the user is told", () => {
  stored.set(KEY, JSON.stringify({ overrides: OLD }));
  Keyboard.load();
  const upgraded = { "tool.line": ["L", "Shift+L"], "key.add": ["N"], "reveal.pos": ["P"] };
  expect(saved()).toEqual({ version: 3, overrides: upgraded });
  vi.advanceTimersByTime(1499);
  expect(UI.toast).not.toHaveBeenCalled();
  vi.advanceTimersByTime(400);
  expect(vi.mocked(UI.toast).mock.calls).toEqual([
    [
      "Phím tắt: R (key.add), Shift+P (layer.up) đã được thu hồi vì v1.8 dùng P/S/R/T/A/U để hiện thuộc tính. Xem Chỉnh sửa → Phím tắt...",
      "warn",
    ],
    [
      "Phím L / Shift+L (Đường thẳng cũ) giờ chọn Cọ vẽ — giữ Ctrl khi vẽ để ra đường thẳng. Xem Chỉnh sửa → Phím tắt...",
    ],
  ]);
});

test("version 2 keeps its keys, and a current one is not written at start", () => {
  stored.set(KEY, JSON.stringify({ version: 2, overrides: OLD }));
  Keyboard.load();
  expect(saved()).toEqual({ version: 3, overrides: OLD });
  stored.set(KEY, '{ "version": 3, "overrides": {} }');
  Keyboard.load();
  expect(stored.get(KEY)).toBe('{ "version": 3, "overrides": {} }');
});

test("a damaged store gives the defaults", () => {
  stored.set(KEY, "{ overrides");
  Keyboard.load();
  expect(Keyboard.overrides.size).toBe(0);
});

test("an exported keymap comes back, an old one is upgraded, anything else changes nothing", () => {
  add("undo", "Ctrl+Z");
  Keyboard.set("undo", ["F5"]);
  const file = JSON.parse(JSON.stringify(Keyboard.exportJSON()));
  expect(file.format).toBe("Selvaro-keymap");
  for (const wrong of [
    null,
    {},
    { ...file, format: "x" },
    { format: file.format },
    { ...file, overrides: 3 },
  ]) {
    expect(() => Keyboard.importJSON(wrong)).toThrow("Tệp không phải cấu hình phím tắt của Kivrel");
  }
  expect(Keyboard.get("undo")).toEqual(["F5"]);
  Keyboard.resetAll();
  Keyboard.importJSON(file);
  expect(Keyboard.resolve("F5")).toBe("undo");
  Keyboard.importJSON({ format: "Kivrel-keymap", overrides: { undo: ["R"] } });
  expect(Keyboard.get("undo")).toEqual(["Ctrl+Z"]);
});
