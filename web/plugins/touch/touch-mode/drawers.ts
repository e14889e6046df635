/**
 * Shows all panels except picture and timeline as drawers, which slide in from the right. Only one is open at a time.
 */
import { App } from "../../../core/app";
import type { DockInfo } from "../../../shell/docks/api";
import { layout } from "../../../shell/docks/state";
import { UI } from "../../../ui/api";
import type { TouchApi } from "../../../ui/touch";
import { Touch } from "../touch-mode-api";
import { showRail } from "./rail";

/** Id of the panel group whose drawer is open. */
let open: string | null = null;

const isTimeline = (id: string) => id.startsWith("timeline");
const isDrawer = ({ tabs }: DockInfo) => !tabs.some((id) => id === "viewer" || isTimeline(id));

function timelineDock(groups: readonly DockInfo[]): string | undefined {
  const own = groups.filter(({ tabs }) => tabs.some(isTimeline));
  return (own.find(({ slot }) => slot === "bottom") ?? own[0])?.id;
}

function markSplits(area: HTMLElement): void {
  for (const split of area.querySelectorAll(".dock-split")) {
    const docks = [...split.querySelectorAll(".dock")];
    const all = docks.length > 0 && docks.every((dock) => dock.classList.contains("ipad-drawer"));
    split.classList.toggle("ipad-drawer-host", all);
  }
  const goes = (el: Element | null) => Boolean(el?.matches(".ipad-drawer, .ipad-drawer-host"));
  for (const splitter of area.querySelectorAll(".splitter")) {
    const alone = goes(splitter.previousElementSibling) || goes(splitter.nextElementSibling);
    splitter.classList.toggle("ipad-hide", alone);
  }
}

/**
 * In touch mode, panels slide in from the right as drawers. Adds the CSS classes for this to the panel groups, or
 * removes them when touch mode is off.
 */
export function markDrawers(): void {
  const { area } = layout;
  if (!area) return;
  const groups = UI.dockInfo();
  const drawers = Touch.on ? groups.filter(isDrawer) : [];
  if (!drawers.some(({ id }) => id === open)) open = null;
  const timeline = timelineDock(groups);
  for (const dock of area.querySelectorAll<HTMLElement>(".dock")) {
    const { gid } = dock.dataset;
    const drawer = drawers.some(({ id }) => id === gid);
    dock.classList.toggle("ipad-drawer", drawer);
    dock.classList.toggle("open", drawer && gid === open);
    dock.classList.toggle("ipad-tl", gid === timeline);
    dock.classList.toggle("ipad-tl-collapsed", Touch.on && gid === timeline && Touch.st.tlCollapsed);
  }
  markSplits(area);
  showRail(drawers, open, markDrawers);
}

const observer = new MutationObserver(markDrawers);

/**
 * Starts or stops observing the area that contains the panels. Whenever its layout changes, its elements are created
 * again, and `markDrawers` must add their CSS classes again.
 */
export function watchDocks(on: boolean): void {
  observer.disconnect();
  if (on && layout.area) observer.observe(layout.area, { childList: true });
}

// In touch mode, groups of panels slide in from the right. Their CSS classes must be updated when another panel of a
// group comes to the front. `observer` doesn't notice this, because no new elements are created.
App.on("panel:shown", () => Touch.on && markDrawers());

export const drawers = {
  openDrawer(panelId) {
    if (!UI.panelVisible(panelId)) UI.togglePanel(panelId);
    UI.activatePanel(panelId);
    open = UI.dockInfo().find(({ tabs }) => tabs.includes(panelId))?.id ?? null;
    markDrawers();
    App.emit("ipad:drawer", { open: panelId });
  },

  closeDrawer() {
    if (!open) return;
    open = null;
    markDrawers();
    App.emit("ipad:drawer", { open: null });
  },

  drawerOpen: () => open,
} satisfies Partial<TouchApi>;
