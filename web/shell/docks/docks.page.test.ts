/*
 * Tests the docks in a browser page, with pointer and keyboard input as well as direct calls of
 * `UI` and `restore`. The page is built once with small fake panels, whose hooks write to `calls`,
 * while `shown()` turns the current layout into one line of text to compare. Before each test only
 * the compositions, the layout and `calls` are put back; registered panels stay for good. The last
 * test registers two more panels and sets `App.ready`, so a test placed after it would start from
 * a different set of panels.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { middleOf, mouse } from "../../../tests/page-mouse";
import { App } from "../../core/app";
import type { PanelApi } from "../../core/defs";
import { UI } from "../../ui/api";
import "../../ui";
import "../../engine";
import "../../model";
import "./index";
import "../build";
import { LS_LAYOUT, restore, snapshot } from "./layout";

/**
 * Ids of the compositions that count as existing. The timeline's `alive` looks here, so deleting
 * an id and emitting "comps:changed" closes that timeline.
 */
const comps = new Set<string>();
const calls: string[] = [];

const spy = (id: string): PanelApi => ({
  onShow: () => calls.push(`show ${id}`),
  onActivated: () => calls.push(`activated ${id}`),
  onClose: () => calls.push(`close ${id}`),
});

function fill(body: HTMLElement): void {
  // The content is much taller than its box (900 against 60 pixels), so that there is a scroll
  // offset to lose.
  body.innerHTML =
    '<div class="tl-scroll" style="height:60px;overflow:auto"><p style="height:900px"></p></div>';
}

const panel = (id: string, dock: "left" | "center" | "right" | "right2" | "bottom", more = {}) =>
  App.registerPanel({
    id,
    title: id,
    dock,
    create: (body) => {
      fill(body);
      return spy(id);
    },
    ...more,
  });

/** Returns the docks as a text such as "left: project*, library | center: viewer*". A star marks the active tab. */
const shown = () =>
  UI.dockInfo()
    .map(
      ({ slot, tabs, active }) =>
        `${slot ?? "new"}: ${tabs.map((tab) => (tab === active ? `${tab}*` : tab))}`,
    )
    .join(" | ");

/**
 * `hidden` is absent because it is registered with `startHidden`. `bad` keeps its tab although its
 * `create` throws.
 */
const START =
  "left: project*,library | center: viewer* | bottom: timeline:A* | right: details* | right2: tools*,bad";

const tab = (id: string) => middleOf(`.dock-tab[data-panel="${id}"]`);
/**
 * `fx` and `fy` are fractions of the element's box: 0, 0 is its upper left corner and 0.5, 0.5 its
 * middle.
 */
const at = (selector: string, fx: number, fy: number) => {
  const { x, y, width, height } = document.querySelector(selector)!.getBoundingClientRect();
  return { x: x + fx * width, y: y + fy * height };
};
const scroller = (id: string) =>
  document.querySelector<HTMLElement>(`.panel-body[data-panel="${id}"] .tl-scroll`)!;

/**
 * The id must be in `comps` before the event is sent, because the timeline that opens for it is
 * checked with `alive`.
 */
function openComp(id: string): void {
  comps.add(id);
  App.project.comp.id = id;
  App.emit("comp:changed");
}

beforeAll(async () => {
  // The size is fixed before the page is built, since the default layout depends on it. At a width
  // of 1280, the center group gets 1280 - 310 - 270 = 700 pixels.
  await page.viewport(1280, 720);
  localStorage.removeItem(LS_LAYOUT);
  document.body.innerHTML = '<div id="app"></div>';
  App.Project.newProject();
  App.project.comp.id = "A";
  comps.add("A");
  panel("project", "left");
  panel("library", "left");
  panel("viewer", "center");
  panel("details", "right");
  panel("tools", "right2");
  panel("hidden", "right2", { startHidden: true });
  // The message contains markup, so that a test can check that it appears as plain text.
  panel("bad", "right2", {
    create() {
      throw new Error("<b>không được</b>");
    },
  });
  App.registerPanel({
    id: "timeline",
    dock: "bottom",
    multi: true,
    defaultKey: () => App.project.comp.id,
    alive: (key) => comps.has(key),
    instanceTitle: (key) => `Bố cục ${key}`,
    create(body, _app, inst) {
      fill(body);
      return spy(`timeline:${inst?.key}`);
    },
  });
  UI.build();
});

beforeEach(() => {
  comps.clear();
  openComp("A");
  UI.Workspace.switchTo(UI.Workspace.DEFAULT);
  // Comes last, because switching the layout can itself call the panels' hooks. The array is
  // emptied in place, as the spies keep writing to the same one.
  calls.length = 0;
});

test("the first start shows and stores the standard layout", () => {
  expect(shown()).toBe(START);
  expect(JSON.parse(localStorage.getItem(LS_LAYOUT)!)).toMatchObject({ v: 1, tree: { t: "s" } });
  expect(document.querySelector('.panel-body[data-panel="bad"]')!.textContent).toBe(
    "Lỗi panel: <b>không được</b>",
  );
});

// The first target lies left of the middle of the tab `project`, so `tabIndex` returns 0 and
// `library` goes in front; the tab bar wins over the nearby window edge. At 0.8, 0.5 of the center
// group, the distances are 0.8 to the left, 0.2 to the right and 0.5 to the top and bottom, so the
// panel is docked on the right.
test.each([
  [
    "among the tabs of a group at the window's top",
    () => at(".dock-tab[data-panel=project]", 0.3, 0.2),
    "left: library*,project | center: viewer* |",
  ],
  [
    "into the middle of a group",
    () => at("#dock-center", 0.5, 0.5),
    "left: project* | center: viewer,library* |",
  ],
  [
    "beside a group",
    () => at("#dock-center", 0.8, 0.5),
    "left: project* | center: viewer* | new: library* |",
  ],
  ["to the window's left side", () => ({ x: 10, y: 300 }), "new: library* | left: project* |"],
  ["to the window's upper side", () => ({ x: 600, y: 60 }), "new: library* | left: project* |"],
])("a tab is dragged %s", async (_where, target, expected) => {
  // The callback runs while the button is still held, the only time at which the ghost exists.
  await mouse.drag(tab("library"), target(), () => {
    expect(document.querySelector(".dock-ghost")!.textContent).toBe("library");
  });
  expect(shown()).toContain(expected);
  expect(calls.at(-1)).toBe("activated library");
  expect(document.querySelector(".dock-ghost, .dock-dragging, .dock-drop:not([hidden])")).toBe(null);
  const after = shown();
  // Loading what the drag has stored must give the same layout, which shows that the drop was
  // saved.
  restore(JSON.parse(localStorage.getItem(LS_LAYOUT)!));
  expect(shown()).toBe(after);
});

// The drop index counts the dragged tab too. With project, library, tools, a drop past the middle
// of `tools` gives index 3, which is place 2 once `project` is taken out. Then `library` is
// dropped before `project` at index 2 and ends up at place 1.
test("within its group a tab counts for its own place", async () => {
  UI.movePanel("tools", "library", "center");
  await mouse.drag(tab("project"), at(".dock-tab[data-panel=tools]", 0.8, 0.5));
  expect(shown()).toContain("left: library,tools,project*");
  await mouse.drag(tab("library"), at(".dock-tab[data-panel=project]", 0.2, 0.5));
  expect(shown()).toContain("left: tools,library*,project");
});

test("Escape cancels a drag and reaches nobody else", async () => {
  const heard = vi.fn();
  // Listens in the capture phase, so it stays silent only if the key is stopped before it reaches
  // the document.
  document.addEventListener("keydown", heard, true);
  await mouse.drag(tab("library"), at("#dock-center", 0.5, 0.5), () => userEvent.keyboard("{Escape}"));
  document.removeEventListener("keydown", heard, true);
  expect(shown()).toBe(START);
  expect(heard).not.toHaveBeenCalled();
});

test("clicking tabs builds nothing and keeps every scroll offset", async () => {
  scroller("project").scrollTop = 120;
  const made = new MutationObserver(() => {});
  made.observe(document.body, { childList: true, subtree: true });
  await mouse.click(tab("library"));
  expect(made.takeRecords()).toEqual([]);
  expect(calls).toEqual(["show library", "activated library"]);
  expect(scroller("project").offsetParent).toBe(null);
  // Changes the layout while `project` is hidden behind `library`; its scroll offset has to
  // outlast both.
  UI.closePanel("tools");
  await mouse.click(tab("project"));
  expect(scroller("project").scrollTop).toBe(120);
});

test("Enter on a focused tab brings its panel forward; a pressed tab does not keep the focus", async () => {
  const focused = () => document.activeElement?.getAttribute("data-panel");
  await mouse.click(tab("library"));
  expect(focused()).toBeFalsy();
  await userEvent.tab();
  // The loop ends only when the tab `project` gets the focus, so that tab must stay reachable with
  // the Tab key.
  while (focused() !== "project") await userEvent.tab();
  await userEvent.keyboard("{Enter}");
  expect([shown(), focused()]).toEqual([START, "project"]);
});

test("a splitter stops at the neighbour's least size and leaves the others alone", async () => {
  // Matches the splitter between the left and center groups, which lie in a row nested inside the
  // outer row. Dragging it to x = 20 asks for far less than the 150 pixels at which the left group
  // stops.
  const splitter = ".dock-split.row .dock-split.row > .splitter";
  const width = (slot: string) => document.getElementById(`dock-${slot}`)!.getBoundingClientRect().width;
  const right = width("right");
  const made = new MutationObserver(() => {});
  made.observe(document.body, { childList: true, subtree: true });
  await mouse.drag(middleOf(splitter), { x: 20, y: 200 });
  expect(made.takeRecords()).toEqual([]);
  expect(width("left")).toBeCloseTo(150, 0);
  expect(width("right")).toBeCloseTo(right, 0);
  restore(JSON.parse(localStorage.getItem(LS_LAYOUT)!));
  expect(width("left")).toBeCloseTo(150, 0);
});

test("the last panel leaves a message and the stored layout", async () => {
  for (const { tabs } of UI.dockInfo()) for (const id of tabs) UI.closePanel(id, true);
  expect(document.querySelector(".main")!.textContent).toMatch(/^Không còn bảng nào\./);
  expect(UI.Workspace.save("Trống")).toBe(false);
  // `bad` is closed last. The stored text still describes the layout with that one panel, so
  // closing it did not overwrite the layout with an empty one.
  expect(localStorage.getItem(LS_LAYOUT)).toContain('"tabs":["bad"]');
  UI.togglePanel("tools");
  expect(shown()).toBe("new: tools*");
  UI.Workspace.reset();
  expect(shown()).toBe(START);
  expect(document.querySelector("#dock-bottom .tab-title")!.textContent).toBe("Bố cục A");
});

test("timelines follow the compositions", async () => {
  openComp("B");
  expect(shown()).toContain("bottom: timeline:A,timeline:B*");
  UI.Workspace.reset();
  expect(shown()).toMatch(/bottom: .*timeline:B\*/);
  comps.delete("A");
  App.emit("comps:changed");
  expect(shown()).toContain("bottom: timeline:B*");
  expect(calls).toContain("close timeline:A");

  // After the user has closed the last timeline, opening C brings none up. Toggling opens one for
  // the current composition, and from then on timelines follow again, as B shows.
  await mouse.click(tab("timeline:B"), "middle");
  openComp("C");
  expect(UI.panelVisible("timeline")).toBe(false);
  UI.togglePanel("timeline");
  openComp("B");
  expect(shown()).toContain("timeline:C,timeline:B*");
});

test("a stored layout takes in what is new and leaves closed what was closed", () => {
  // `gone` is not registered, so it is dropped although it was the active tab. `details` and the
  // timeline are not in `known`, so they count as new and join the only group; `project`,
  // `library`, `bad` and `tools` are known but not in the tree, and stay closed.
  const group = { t: "g", tabs: ["viewer", "gone"], active: "gone", w: 1, slot: "center" };
  restore({ v: 1, tree: group, known: ["viewer", "project", "library", "bad", "tools"] });
  expect(shown()).toBe("center: viewer,details,timeline:A*");
  // No registered panel is left in this tree, so the standard layout takes its place.
  restore({ v: 1, tree: { ...group, tabs: ["gone"] }, known: [] });
  expect(shown()).toBe(START);
});

test("a stored layout that has lost a part gets its panels back, but none that the user had closed", () => {
  // Taken before `library` is closed and stripped of `closed`, like a layout from an earlier
  // version. `saved` is taken afterwards and lists `library` as closed, so only `earlier` brings
  // it back.
  const { closed: _, ...earlier } = snapshot();
  UI.closePanel("library", true);
  const saved = snapshot();
  const [left, right] = (saved.tree as { kids: object[] }).kids;
  restore({ ...earlier, tree: right });
  expect(shown()).toBe(
    "center: viewer* | bottom: timeline:A* | right: details*,project,library | right2: tools*,bad",
  );
  // The viewer must return at a useful size, not squeezed in beside the narrow right column.
  const { width } = document.querySelector(".panel-body[data-panel=viewer]")!.getBoundingClientRect();
  expect(width).toBeGreaterThan(innerWidth / 2);
  restore({ ...saved, tree: right });
  expect(shown()).toBe(
    "center: viewer* | bottom: timeline:A* | right: details*,project | right2: tools*,bad",
  );
  restore({ ...saved, tree: left });
  expect(shown()).toBe("left: project*,details,tools,bad | center: viewer* | bottom: timeline:A*");
  UI.closePanel("viewer", true);
  restore(snapshot());
  expect(shown()).not.toContain("viewer");
});

test("a panel registered after the start joins its place, unless the user had closed it", () => {
  App.ready = true;
  const saved = snapshot();
  // `diary` is listed as closed before it is even registered, and that has to be respected later.
  // The " |" after `notes` in the expected text shows that no further tab follows in the left
  // group.
  restore({ ...saved, closed: [...saved.closed!, "diary"] });
  panel("notes", "left");
  panel("diary", "left");
  expect(shown()).toContain("left: project*,library,notes |");
});
