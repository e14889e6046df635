/*
 * Checks the application's shell in a real browser page: toolbar, menus, titles, leaving, dropped
 * files and workspaces. The page is built once from commands, menus, tools and widgets that are
 * registered first, and the tests then act on it through input events and compare what the DOM
 * shows. They share this page and the variables that the registered callbacks read, so a later
 * test starts with what earlier ones left behind, such as the project's changed mark. Tests that
 * add a leave step or a file handler remove it again at their end.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { middleOf, mouse } from "../../tests/page-mouse";
import { App } from "../core/app";
import "../ui";
import "../engine";
import "../model";
import "./docks";
import "./build";
import "./workspace-menu";
import { Media } from "../engine/media/api";
import { UI } from "../ui/api";
import { Keyboard } from "./keyboard/api";
import { holdsBack, leaveReason, leaveSteps } from "./leave";
import { setTitlePrefix } from "./title";

const ran: string[] = [];
/**
 * Read by the `enabled` callbacks of the command "undo" and the menu item "Mở". Setting it changes
 * nothing on the page until those callbacks are called again.
 */
let undoable = false;
let widgetShown = true;

const command = (id: string, more = {}) =>
  App.registerCommand({ id, label: id, run: () => ran.push(id), ...more });
const item = (menu: string, label: string, more = {}) => App.registerMenuItem({ menu, label, ...more });
const texts = (selector: string) =>
  [...document.querySelectorAll(selector)].map((element) => element.textContent);
/**
 * Describes each child of the toolbar by its id, a separator as "|", and other elements as an
 * empty text.
 */
const toolbar = () =>
  [...document.querySelector(".toolbar")!.children].map((element) => {
    const { tool, cmd, widget } = (element as HTMLElement).dataset;
    return tool ?? cmd ?? widget ?? (element.matches(".tb-sep") ? "|" : "");
  });

beforeAll(async () => {
  await page.viewport(1280, 720);
  document.body.innerHTML = '<div id="app"></div>';
  localStorage.clear();
  // Only the pen has a shortcut, so only its tooltip gets an addition in parentheses.
  Keyboard.label = (id) => (id === "tool.pen" ? "P" : "");
  App.Project.newProject();

  App.registerMenu({ id: "late", label: "Cửa sổ", order: 60 });
  App.registerMenu({ id: "file", label: "Tệp", order: 10 });
  // Registered first but expected last, because the menu sorts by `order`. "Mới" and "Mở" share
  // order 10 and keep their order of registration, as sorting is stable.
  item("file", "Đóng", { order: 30, separatorBefore: true });
  item("file", "Mới", { order: 10, separatorBefore: true });
  item("file", "Mở", { order: 10, enabled: () => undoable });
  // The command "undo" is registered only further down. That works because the menu's entries are
  // put together when it opens. The label given here replaces the command's own.
  App.registerMenuItem({ menu: "late", command: "undo", label: "Quay lại" });

  App.registerTool({ id: "rect", group: "shapes", order: 20 });
  App.registerTool({ id: "pen", group: "draw", order: 30, hint: "Bấm để thêm điểm" });
  App.registerTool({ id: "select", group: "draw", order: 5, label: "Chọn" });
  App.registerTool({ id: "secret", group: "draw", order: 1, hidden: true });
  command("late.cmd", { toolbar: "main" });
  command("undo", { toolbar: "main", order: 5, enabled: () => undoable });
  command("split", { toolbar: "timeline" });
  App.registerToolbarWidget({
    id: "broken",
    order: 1,
    build() {
      throw new Error("hỏng");
    },
  });
  App.registerToolbarWidget({
    id: "size",
    order: 2,
    build: (el) => void (el.textContent = "Cỡ"),
    visible: () => widgetShown,
  });
  App.registerPanel({ id: "project", dock: "left", create: () => {} });
  App.registerPanel({ id: "viewer", dock: "center", create: () => {} });
  // The broken widget must neither stop the toolbar from being built nor fail silently: exactly
  // one error is expected, and the spy keeps it out of the test output.
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  UI.build();
  expect(logged).toHaveBeenCalledExactlyOnceWith("[toolbarWidget broken]", expect.any(Error));
  logged.mockRestore();
  App.ready = true;
});

beforeEach(() => {
  UI.closeMenus();
  // Empties the array in place, because the registered commands keep pushing to this same one.
  ran.length = 0;
});

test("the toolbar shows tools by group, commands and widgets in their order", () => {
  const widgets = ["|", "broken", "|", "size", "", ""];
  expect(toolbar()).toEqual(["select", "pen", "|", "rect", "|", "undo", "late.cmd", ...widgets]);
  const tips = [...document.querySelectorAll<HTMLElement>(".tool-btn")].map((button) => button.title);
  expect(tips.slice(0, 3)).toEqual(["Chọn", "pen (P)", "rect"]);
});

test("the toolbar follows the tool, the commands' state and late registrations", () => {
  App.setTool("pen");
  expect(document.querySelector(".tool-btn.active")).toBe(document.querySelector('[data-tool="pen"]'));
  expect(document.querySelector("#tool-hint")!.textContent).toBe("Bấm để thêm điểm");

  const undo = document.querySelector<HTMLButtonElement>('[data-cmd="undo"]')!;
  expect(undo.disabled).toBe(true);
  undoable = true;
  widgetShown = false;
  // The flags are plain variables, so an event is needed to make the toolbar ask for them again.
  App.emit("selection:changed", { ids: [] });
  expect(undo.disabled).toBe(false);
  // The widget and the separator that belongs to it must both be hidden, hence 2.
  expect(
    document.querySelectorAll('[data-widget="size"][hidden], [data-widget-sep="size"][hidden]').length,
  ).toBe(2);
  undo.click();
  expect(ran).toEqual(["undo"]);

  command("split", { toolbar: "timeline" });
  // The button found earlier is still in the page, so a command for the timeline's toolbar didn't
  // cause this one to be rebuilt.
  expect(undo.isConnected).toBe(true);
  command("first", { toolbar: "main", order: 1 });
  expect(toolbar()).toContain("first");
});

test("menus open on a click, switch on hover and close on the next click", async () => {
  // The previous test has set this to true. "Mở" must be disabled here.
  undoable = false;
  await mouse.click(middleOf('[data-menu="file"]'));
  expect(texts(".menu-popup .mi-label")).toEqual(["Mới", "Mở", "Đóng"]);
  // "Mới" also asks for a separator, but the first row of a menu never gets one. Only the one
  // before "Đóng" remains.
  expect([...document.querySelector(".menu-popup")!.children].map((row) => row.className)).toEqual([
    "menu-item",
    "menu-item disabled",
    "menu-sep",
    "menu-item",
  ]);
  await mouse.move(middleOf('[data-menu="late"]'));
  expect(texts(".menu-popup .mi-label")).toEqual(["Quay lại"]);
  expect(texts(".mb-item.open")).toEqual(["Cửa sổ"]);
  await mouse.click(middleOf('[data-menu="late"]'));
  expect(document.querySelector(".menu-popup, .mb-item.open")).toBe(null);
});

test("both titles name the composition and the unsaved work", () => {
  App.project.comp.name = "Cảnh <1>";
  App.markDirty();
  expect(document.querySelector(".mb-title")!.textContent).toBe("Kivrel — Cảnh <1> *");
  expect(document.title).toBe("* Cảnh <1> - Kivrel");
  setTitlePrefix("(5%) ");
  App.markDirty(false);
  expect(document.title).toBe("(5%) Cảnh <1> - Kivrel");
  setTitlePrefix("");
  expect(document.title).toBe("Cảnh <1> - Kivrel");
});

test("leaving asks about unsaved work unless an earlier step took care of it", () => {
  // `dispatchEvent` returns false if a listener called `preventDefault`, so `leave` returns true
  // if the user would be asked. The artificial event doesn't close the page.
  const leave = () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
  App.markDirty(false);
  expect(leave()).toBe(false);
  App.markDirty();
  expect(leave()).toBe(true);
  // Order 10 comes before the question about unsaved work at 100. Returning true skips that
  // question although the project is still marked as changed.
  const remove = leaveSteps.add({ id: "library", order: 10, run: () => true });
  expect(leave()).toBe(false);
  remove();
  App.markDirty(false);
});

test("leaving asks while files are being imported, because the project doesn't have them yet", async () => {
  let finish = () => {};
  // Keeps the import running until the test calls `finish`, so that the state in between can be
  // checked.
  const read = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const remove = App.reg.fileHandlers.add({ id: "slow", test: () => true, handle: () => read });
  const imported = Media.importFiles([new File(["x"], "a.slow")]);
  expect([holdsBack(), leaveReason()?.message]).toEqual([true, 'Chưa xong việc "Đang nhập". Vẫn thoát?']);
  finish();
  // The job ends only when the import has completed, not as soon as `finish` is called.
  await imported;
  remove();
  expect([holdsBack(), leaveReason()]).toEqual([false, undefined]);
});

test("dropped files are imported, and placed unless they fall on the project panel", () => {
  const imported = vi.fn(async () => []);
  App.importFiles = imported;
  const root = document.getElementById("app")!;
  const drag = (type: string, target: string) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["x"], "a.png"));
    const event = new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true });
    document.querySelector(target)!.dispatchEvent(event);
    return event.defaultPrevented;
  };
  // Browsers allow a drop only where `dragover` is cancelled.
  expect(drag("dragover", ".main")).toBe(true);
  expect(getComputedStyle(root, "::after").content).toBe('"Thả tệp vào đây để nhập"');
  drag("dragleave", ".main");
  expect(root.className).toBe("");
  expect(drag("drop", '.panel-body[data-panel="viewer"]')).toBe(true);
  expect(imported).toHaveBeenLastCalledWith([expect.any(File)], { add: true });
  drag("drop", '.panel-body[data-panel="project"]');
  expect(imported).toHaveBeenLastCalledWith([expect.any(File)], { add: false });

  // While a dialog is open, the events are still cancelled, but no hint appears and nothing is
  // imported: the count stays at 2.
  const { close } = UI.dialog({});
  expect([drag("dragover", ".dlg"), drag("drop", ".dlg"), root.className]).toEqual([true, true, ""]);
  expect(imported).toHaveBeenCalledTimes(2);
  close();
});

// Each case gives the fields of the first pointer movement after the drag and the events expected
// then. The 900 replaces the drag's own `clientX` and must be at least 100 pixels away from it to
// count as another place.
test.each([
  ["released too early for the browser arrives", { buttons: 0 }, ["drop m1", "dragend"]],
  ["cancelled with Escape doesn't", { buttons: 1 }, ["dragend"]],
  ["released over another window doesn't", { buttons: 0, clientX: 900 }, ["dragend"]],
])("a drag that the browser reports as refused and that was %s", (_what, next, expected) => {
  const target = document.querySelector('.panel-body[data-panel="viewer"]')!;
  const source = document.querySelector(".toolbar")!;
  const { x, y } = target.getBoundingClientRect();
  const at = { bubbles: true, clientX: x + 5, clientY: y + 5 };
  const seen: string[] = [];
  const listening = new AbortController();
  const { signal } = listening;
  const see = (event: Event) => {
    const id = (event as DragEvent).dataTransfer?.getData("text/svl-media") ?? "";
    seen.push(`${event.type} ${id}`.trim());
  };
  window.addEventListener("drop", see, { signal });
  // The original `dragend` is stopped at the window before it gets here. The one recorded is sent
  // again after the next input, without data, so it appears without an id.
  source.addEventListener("dragend", see, { signal });

  const dataTransfer = new DataTransfer();
  dataTransfer.setData("text/svl-media", "m1");
  source.dispatchEvent(new DragEvent("dragstart", { ...at, dataTransfer }));
  target.dispatchEvent(new DragEvent("dragenter", { ...at, dataTransfer }));
  // A new `DataTransfer` has the `dropEffect` "none", which is also what a refused drag reports.
  source.dispatchEvent(new DragEvent("dragend", { ...at, dataTransfer }));
  window.dispatchEvent(new PointerEvent("pointermove", { ...at, ...next }));
  listening.abort();
  expect(seen).toEqual(expected);
});

const { Workspace } = UI;
const arranged = () =>
  UI.dockInfo()
    .map(({ tabs }) => tabs.join())
    .filter(Boolean);

test("workspaces keep an arrangement until it is saved again", () => {
  // "2" is expected ahead of names saved before it, as JavaScript objects list integer-like keys
  // first. "__proto__" must work like any other name.
  for (const name of ["Vẽ", " Dựng phim ", "2", "__proto__"]) expect(Workspace.save(name)).toBe(true);
  expect(Workspace.list()).toEqual(["Mặc định", "2", "Vẽ", "Dựng phim", "__proto__"]);
  expect([Workspace.save("  "), Workspace.save("Mặc định"), Workspace.switchTo("toString")]).toEqual([
    false,
    false,
    false,
  ]);

  const standard = arranged();
  UI.movePanel("project", "viewer", "right");
  Workspace.save("Vẽ");
  // Saving under an existing name keeps its place in the list.
  expect(Workspace.list().indexOf("Vẽ")).toBe(2);
  const drawing = arranged();
  UI.closePanel("viewer");
  Workspace.reset();
  // Resetting returns to the arrangement last saved as "Vẽ", with the moved panel, and not to the
  // standard one.
  expect(arranged()).toEqual(drawing);
  Workspace.switchTo("Dựng phim");
  expect(arranged()).toEqual(standard);
  Workspace.remove("Dựng phim");
  // Removing the current workspace leads back to the default one.
  expect([Workspace.current(), arranged()]).toEqual(["Mặc định", standard]);
});

test("the dialog stays open until the workspace is really stored", async () => {
  App.runCommand("ws.save");
  await vi.waitFor(() =>
    expect(document.activeElement).toBe(document.querySelector('[data-role="ws-name"]')),
  );
  const toast = () => texts(".toast").at(-1);
  await userEvent.keyboard("{Enter}");
  expect(toast()).toBe("Hãy nhập một tên khác “Mặc định”");

  // Simulates a full storage. The name must then not appear in the list, and the dialog must stay
  // open.
  const full = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new DOMException("full", "QuotaExceededError");
  });
  await userEvent.keyboard("Hoạt hình{Enter}");
  expect(toast()).toMatch(/^Không lưu được/);
  full.mockRestore();
  expect(Workspace.list()).not.toContain("Hoạt hình");

  // The name is still in the field, so Enter alone saves it now.
  await userEvent.keyboard("{Enter}");
  expect(toast()).toBe("Đã lưu không gian “Hoạt hình”");
  expect(document.querySelector(".dlg-overlay")).toBe(null);
  expect(Workspace.current()).toBe("Hoạt hình");
});
