import { util } from "../../core/util";
import type { PanelRecord } from "./api";
import { notifyPanel, openPanels, panelTitle } from "./panels";
import { keepScrolls, restoreScrolls } from "./scroll-memory";
import { layout } from "./state";
import { type DockGroup, type DockNode, type DockSplit, minSize } from "./tree";

const EMPTY =
  "Không còn bảng nào. Mở lại từ menu Cửa sổ > Bảng, hoặc Cửa sổ > Không gian làm việc > Đặt lại.";
const TAB_TIP = "Kéo để dời / thả vào mép bảng khác để chia";
const CLOSE_TIP = "Đóng bảng (mở lại: Cửa sổ > Bảng)";

/** Maps each element of the dock area to its node in the layout tree. */
export const nodeOf = new WeakMap<Element, DockNode>();

export function notifyResize(): void {
  window.dispatchEvent(new Event("resize"));
}

/**
 * Sets the sizes of a split's children. The shares add up to 100, because the browser leaves a gap if their sum is
 * below 1.
 */
export function applyWeights(split: DockSplit, elements: readonly HTMLElement[]): void {
  const sum = split.kids.reduce((total, kid) => total + kid.w, 0);
  split.kids.forEach((kid, i) => {
    elements[i]!.style.flexGrow = String(Math.max(0.0001, (100 * kid.w) / sum));
  });
}

/** Updates the sizes of the panels on the screen after their sizes in the layout have changed. */
export function refreshWeights(): void {
  for (const element of layout.area?.querySelectorAll(".dock-split") ?? []) {
    const split = nodeOf.get(element) as DockSplit;
    applyWeights(split, [...element.children].filter((kid) => nodeOf.has(kid)) as HTMLElement[]);
  }
}

function splitElement(split: DockSplit): HTMLElement {
  const kids = split.kids.map(nodeElement);
  applyWeights(split, kids);
  const splitter = () => util.h("div", { class: `splitter ${split.dir === "row" ? "v" : "h"}` });
  const parts = kids.flatMap((kid, i) => (i === 0 ? [kid] : [splitter(), kid]));
  return util.h("div", { class: `dock-split ${split.dir}` }, parts);
}

function tabElement(record: PanelRecord): HTMLElement {
  return util.h(
    "div",
    { class: "dock-tab", tabindex: 0, role: "tab", dataset: { panel: record.id }, title: TAB_TIP },
    util.h("span", { class: "tab-title" }, panelTitle(record)),
    util.h("span", { class: "tab-x", title: CLOSE_TIP }, "×"),
  );
}

function groupElement(group: DockGroup): HTMLElement {
  if (!group.active || !group.tabs.includes(group.active)) group.active = group.tabs[0] ?? null;
  const records = group.tabs.map((id) => openPanels.get(id)).filter((record) => record !== undefined);
  for (const record of records) {
    record.tab = tabElement(record);
    show(record, record.id === group.active);
  }
  const place = { gid: group.id, slot: group.slot ?? "" };
  return util.h(
    "div",
    { class: "dock", id: group.slot && `dock-${group.slot}`, dataset: place },
    util.h(
      "div",
      { class: "dock-tabs" },
      records.map((record) => record.tab),
    ),
    util.h(
      "div",
      { class: "dock-body" },
      records.map((record) => record.wrap),
    ),
  );
}

function nodeElement(node: DockNode): HTMLElement {
  const element = node.t === "g" ? groupElement(node) : splitElement(node);
  nodeOf.set(element, node);
  const { w, h } = minSize(node);
  element.style.minWidth = `${w}px`;
  element.style.minHeight = `${h}px`;
  return element;
}

function show(record: PanelRecord, active: boolean): void {
  record.tab?.classList.toggle("active", active);
  record.wrap.hidden = !active;
}

/**
 * Called when the user switches to another tab. Makes sure that this tab is visible in the tab bar, and restores the
 * scroll position of its panel.
 */
function reveal(front: PanelRecord): void {
  const bar = front.tab?.parentElement;
  if (front.tab && bar) {
    const { offsetLeft, offsetWidth } = front.tab;
    const minScrollLeft = offsetLeft + offsetWidth - bar.clientWidth;
    bar.scrollLeft = Math.min(offsetLeft, Math.max(bar.scrollLeft, minScrollLeft));
  }
  restoreScrolls(front);
}

/** Rebuilds the elements of the dock area after a change of the tree. Panel bodies are moved and never rebuilt. */
export function render(): void {
  const { area, tree } = layout;
  if (!area) return;
  keepScrolls(openPanels.values());
  area.replaceChildren(tree.root ? nodeElement(tree.root) : util.h("div", { class: "dock-empty" }, EMPTY));
  const docked = new Set(tree.groups().flatMap((group) => group.tabs));
  for (const record of openPanels.values()) {
    record.def.visible = docked.has(record.id);
    if (record.def.visible) continue;
    record.tab = null;
    record.wrap.hidden = true;
    record.wrap.remove();
  }
  const fronts = tree.groups().map((group) => openPanels.get(group.active ?? ""));
  for (const front of fronts) if (front) reveal(front);
  for (const front of fronts) notifyPanel(front, "onShow");
  notifyResize();
}

/** Brings a docked panel to the front of its group without rebuilding elements. */
export function bringForward(group: DockGroup, id: string): void {
  group.active = id;
  for (const tab of group.tabs) {
    const record = openPanels.get(tab);
    if (record) show(record, tab === id);
  }
  const front = openPanels.get(id);
  if (front) reveal(front);
}

export function refreshTitles(): void {
  for (const record of openPanels.values()) {
    const title = record.tab?.querySelector(".tab-title");
    if (title) title.textContent = panelTitle(record);
  }
}
