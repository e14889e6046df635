/** The touch bar, with large buttons that replace keys of the keyboard, and a line for short messages. */
import { App } from "../../../../core/app";
import { util } from "../../../../core/util";
import { Viewer } from "../../../../panels/viewer/api";
import { iconEl } from "../../../../ui/icons";
import type { TouchApi } from "../../../../ui/touch";
import { Touch } from "../../touch-mode-api";
import { fitAgain } from "../floating";
import { touchButton } from "../tap-button";
import { BAR, type BarButton, type ButtonState } from "./buttons";
import { buildMods, placeMods, removeMods, renderMods } from "./mods-panel";
import { grip, placeAgain, placeOf } from "./place";

const { h } = util;

/** Limits for the touch bar's width in pixels. */
const MIN_WIDTH_PX = 160;
const MAX_WIDTH_PX = 640;
const MAX_VIEWER_SHARE = 0.72;
/** Minimum width in pixels of the touch bar's visible part, so that the user can still drag the bar. */
const MIN_VISIBLE_PX = 120;

let bar: HTMLElement | null = null;
const buttonElements = new Map<BarButton, HTMLButtonElement>();
const shownStates = new WeakMap<HTMLButtonElement, string>();

const content = (shows: readonly string[]) =>
  shows.map((one) => (Object.hasOwn(App.icons, one) ? iconEl(one, 20) : one));

/**
 * Updates a button of the touch bar. Does nothing if the button's state is unchanged, because this function is called
 * often and every change causes a new layout.
 */
function updateButton(button: HTMLButtonElement, def: BarButton): void {
  const state: ButtonState = { shows: def.shows, title: def.title, ...def.state?.() };
  const shownState = JSON.stringify(state);
  if (shownStates.get(button) === shownState) return;
  shownStates.set(button, shownState);
  button.classList.toggle("on", Boolean(state.on));
  button.disabled = Boolean(state.disabled);
  button.hidden = Boolean(state.hidden);
  if (state.mode !== undefined) button.dataset.mode = String(state.mode);
  button.title = state.title!;
  button.setAttribute("aria-label", state.title!);
  button.replaceChildren(...content(state.shows!).filter((part) => part !== null));
}

const FOLD: BarButton = {
  act: "collapse",
  shows: [],
  title: "",
  run: () => Touch.setBarCollapsed(!Touch.st.barCollapsed),
  state: () =>
    Touch.st.barCollapsed
      ? { shows: ["▶"], title: "Sổ thanh cảm ứng ra" }
      : { shows: ["◀"], title: "Thu gọn thanh cảm ứng (chỉ còn mũi tên)" },
};

function buttonOf(def: BarButton): HTMLElement {
  const run = () => {
    def.run();
    refresh();
  };
  const button = touchButton("btn svl-tb-btn", def.title, run);
  button.dataset.act = def.act;
  buttonElements.set(def, button);
  return button;
}

/**
 * Updates all buttons of the touch bar. Doesn't read positions or sizes, since reading them would force a layout in
 * the middle of other work.
 */
function refresh(): void {
  if (!bar) return;
  const { barCollapsed } = Touch.st;
  bar.classList.toggle("collapsed", barCollapsed);
  for (const [def, button] of buttonElements) updateButton(button, def);
  renderMods();
}

function place(): void {
  if (!bar) return;
  Touch.fitBar();
  placeAgain(bar, "barPos");
  placeMods();
  fitAgain();
}

export function buildBar(): void {
  if (bar) return;
  bar = h("div", { class: "svl-touchbar", role: "toolbar", "aria-label": "Thanh cảm ứng" });
  const handle = grip(bar, "barPos", "Kéo để dời thanh cảm ứng", () => {
    Touch.fitBar();
    fitAgain();
  });
  bar.append(
    h("div", { class: "svl-tb-head" }, handle, buttonOf(FOLD)),
    ...BAR.map((def) => (def ? buttonOf(def) : h("span", { class: "svl-tb-sep" }))),
    h("span", { id: "svl-status" }),
  );
  document.body.append(bar);
  buildMods();
  refresh();
  requestAnimationFrame(place);
}

export function removeBar(): void {
  bar?.remove();
  bar = null;
  buttonElements.clear();
  removeMods();
}

/** Returns the area of the viewer panel, or the window if the panel is missing or very small. */
function viewerBox(): { left: number; right: number; width: number } {
  const { overlay } = Viewer;
  const box = (overlay?.closest(".panel-body") ?? overlay?.parentElement)?.getBoundingClientRect();
  return box && box.width > 50 ? box : { left: 0, right: window.innerWidth, width: window.innerWidth };
}

/** Returns the left edge of a drawer (a panel that slides in from the right) at the end of its opening animation. */
const drawerLeft = (drawer: Element) =>
  window.innerWidth - Number.parseFloat(getComputedStyle(drawer).right) - (drawer as HTMLElement).offsetWidth;

/**
 * Returns the maximum width of the touch bar. The bar must end inside the viewer. If the user hasn't moved the bar,
 * it must not cover an open drawer either (a panel that slides in from the right).
 */
function maxBarWidth(panel: HTMLElement): number {
  const view = viewerBox();
  const maxWidth = Math.max(
    MIN_WIDTH_PX,
    Math.min(MAX_WIDTH_PX, MAX_VIEWER_SHARE * view.width, view.width - 16),
  );
  const at = placeOf("barPos");
  if (!at) {
    const drawer = document.querySelector(".ipad-drawer.open");
    return drawer
      ? Math.max(MIN_WIDTH_PX, Math.min(maxWidth, drawerLeft(drawer) - panel.offsetLeft - 8))
      : maxWidth;
  }
  let left = at.x * window.innerWidth;
  if (left < view.left || left > view.right - MIN_VISIBLE_PX)
    left = util.clamp(left, 0, Math.max(0, window.innerWidth - MIN_VISIBLE_PX));
  const inside = left >= view.left - 2 && left <= view.right;
  const room = (inside ? view.right : window.innerWidth) - left - 6;
  return Math.max(MIN_WIDTH_PX, Math.min(maxWidth, room));
}

export const barMembers = {
  renderBar() {
    refresh();
    Touch.fitBar();
  },

  fitBar() {
    if (!bar) return;
    const width = Touch.st.barCollapsed ? "" : `${Math.round(maxBarWidth(bar))}px`;
    // Set the width only if it has changed, because setting it causes a new layout.
    if (bar.style.maxWidth !== width) bar.style.maxWidth = width;
  },

  setBarCollapsed(collapsed) {
    Touch.st.barCollapsed = collapsed;
    Touch.save();
    Touch.renderBar();
    bar?.scrollTo(0, 0);
    requestAnimationFrame(place);
    App.emit("ipad:bar", { collapsed });
  },

  status(text) {
    const line = document.getElementById("svl-status");
    if (line) line.textContent = text || "";
  },
} satisfies Partial<TouchApi>;

for (const event of [
  "history:changed",
  "selection:changed",
  "play:state",
  "ripple:changed",
  "timeline:snap",
  "touchmods:changed",
] as const)
  App.on(event, refresh);
for (const event of ["layout:changed", "ipad:drawer"] as const) App.on(event, () => Touch.fitBar());
if (typeof window !== "undefined") window.addEventListener("resize", place);
