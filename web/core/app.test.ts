import { beforeEach, expect, test, vi } from "vitest";
import { App } from "./app";
import { OrderedList } from "./ordered";

const toast = vi.fn();
const log = vi.spyOn(console, "error").mockImplementation(() => {});

beforeEach(() => {
  toast.mockClear();
  log.mockClear();
  App.UI = { toast } as never;
  App.ready = false;
});

test("an ordered list keeps places, goes on after a failure and removes only its own entry", () => {
  const list = new OrderedList<{ id: string; order?: number; n: number }>("Thử");
  const remove = list.add({ id: "a", n: 1 });
  list.add({ id: "b", order: 100, n: 2 });
  list.add({ id: "c", order: 5, n: 3 });
  list.add({ id: "a", n: 4 });
  expect([...list].map((e) => e.n)).toEqual([3, 4, 2]);
  remove();
  expect(list.has("a")).toBe(true);
  const seen: number[] = [];
  list.each((entry) => {
    if (entry.id === "a") throw new Error("x");
    seen.push(entry.n);
  });
  expect(seen).toEqual([3, 2]);
  expect(log.mock.calls[0][0]).toBe("[Thử a]");
  expect(list.first((entry) => entry.n === 2 && "found")).toBe("found");
});

test("handlers get a copy of the list; a failing one does not stop the others", () => {
  const seen: string[] = [];
  App.on("t", () => {
    seen.push("a");
    stop();
    App.on("t", () => seen.push("late"));
    throw new Error("x");
  });
  const stop = App.on("t", () => seen.push("b"));
  App.once("t", () => {
    seen.push("once");
    if (seen.length < 9) App.emit("t", 1);
  });
  App.emit("t", 1);
  expect(seen.filter((s) => s === "once")).toHaveLength(1);
  expect(seen.slice(0, 3)).toEqual(["a", "b", "once"]);
  expect(String(log.mock.calls[0][0])).toContain('"t":');
});

test("given fields win over defaults, also false and 0, and the given record stays as it was", () => {
  const given = { id: "p", order: 0, visible: false, create: () => {} };
  const panel = App.registerPanel(given);
  expect(panel).toMatchObject({ title: "p", dock: "right", order: 0, visible: false });
  expect(given).not.toHaveProperty("title");
  expect(() => App.registerPanel({ id: "", create: () => {} })).toThrow(
    'registerPanel: thiếu thuộc tính "id"',
  );
});

test("the first tool seeds a shared option; a redirected tool selects its target", () => {
  const calls: string[] = [];
  const tool = (id: string, more = {}) =>
    App.registerTool({
      id,
      options: [{ type: "number", key: "size", default: id.length }],
      onActivate: () => calls.push(`+${id}`),
      onDeactivate: () => calls.push(`-${id}`),
      ...more,
    });
  tool("brush");
  tool("line2", { redirect: "brush" });
  expect(App.state.toolOpts.size).toBe(5);
  App.setTool("line2");
  App.runCommand("tool.brush");
  expect(calls).toEqual(["+brush", "-brush", "+brush"]);
  expect(App.state.tool).toBe("brush");
  expect(toast).toHaveBeenCalledTimes(1);
});

test("a failing command shows its message; a disabled one does not run", () => {
  const run = vi.fn(() => {
    throw new Error("hỏng");
  });
  App.registerCommand({ id: "x.fail", label: "x", run });
  App.registerCommand({ id: "x.off", label: "x", run, enabled: () => false });
  expect(App.runCommand("x.off")).toBeUndefined();
  expect(run).not.toHaveBeenCalled();
  App.runCommand("x.fail");
  expect(toast).toHaveBeenCalledWith("Lỗi: hỏng", "error");
});

test("selection and the modified flag", () => {
  const events: unknown[] = [];
  App.on("selection:changed", (p) => events.push(p.ids));
  App.on("dirty:changed", (p) => events.push(p.dirty));
  App.setSelection(["a", "b"]);
  App.setSelection(["a", "b"]);
  App.setSelection(["b", "a"]);
  App.markDirty(0);
  App.markDirty(false);
  App.markDirty();
  expect(events).toEqual([["a", "b"], ["b", "a"], true, false, true]);
});

test("start-up runs in order; a failing plugin is recorded, one registered meanwhile runs once", () => {
  const order: string[] = [];
  const step = (name: string) => () => void order.push(name);
  App.Project = { newProject: step("project") } as never;
  App.UI = { toast, build: step("ui") } as never;
  App.Keyboard = { init: step("keys") } as never;
  App.Engine = { start: step("engine") } as never;
  App.registerTool({ id: "select", onActivate: step("tool") });
  const bad = {
    id: "bad",
    init: () => {
      throw new Error("x");
    },
  };
  App.registerPlugin(bad);
  App.registerPlugin({
    id: "parent",
    init: () => App.registerPlugin({ id: "late", init: step("late") }),
  });
  App.registerPlugin({ id: "plain" });
  App.on("app:ready", step("ready"));
  App.on("project:changed", (change) => order.push(`changed ${change.reset}`));
  App.init();
  expect(order).toEqual(["project", "ui", "keys", "engine", "late", "tool", "ready", "changed true"]);
  expect(App.reg.plugins.get("bad")?._error).toBeInstanceOf(Error);
  expect(App.reg.plugins.get("plain")?._loaded).toBe(true);
});

test("file names are told apart without regard to case, and pickers accept what handlers offer", () => {
  expect(App.Formats.isProjectName("A.KIVREL")).toBe(true);
  expect(App.Formats.isProjectName("a.svlx")).toBe(false);
  expect(App.Formats.isFxName(undefined)).toBe(false);
  expect(App.importAccept()).toBe("video/*,image/*,audio/*,.mkv,.mov");
  App.registerFileHandler({ id: "psd", accept: ".psd,.psb", test: () => false, handle: async () => {} });
  expect(App.importAccept()).toBe("video/*,image/*,audio/*,.mkv,.mov,.psd,.psb");
});
