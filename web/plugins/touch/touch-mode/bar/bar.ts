/** The touch bar: large buttons for what a keyboard would do, and a line for short news. */
import { App } from "../../../../core/app";
import { util } from "../../../../core/util";
import { Viewer } from "../../../../panels/viewer/api";
import { iconEl } from "../../../../ui/icons";
import type { TouchApi } from "../../../../ui/touch";
import { Touch } from "../../touch-mode-api";
import { touchButton } from "../tap-button";
import { BAR, type BarButton, type ButtonState } from "./buttons";
import { buildMods, placeMods, removeMods, renderMods } from "./mods-panel";
import { grip, placeAgain, placeOf } from "./place";

const { h } = util;

/** Widths in pixels. */
const LEAST = 160;
const MOST = 640;
const SHARE = 0.72;
/** So much of the bar stays to be grasped. */
const GRASP = 120;
/** Between the bar and a picture fitted below it. */
const GAP = 8;

let bar: HTMLElement | null = null;
const made = new Map<BarButton, HTMLButtonElement>();
const looks = new WeakMap<HTMLButtonElement, string>();

const content = (shows: readonly string[]) =>
  shows.map((one) => (Object.hasOwn(App.icons, one) ? iconEl(one, 20) : one));

/** Often called with nothing new: then the page must not be laid out again. */
function dress(button: HTMLButtonElement, def: BarButton): void {
  const state: ButtonState = { shows: def.shows, title: def.title, ...def.state?.() };
  const look = JSON.stringify(state);
  if (looks.get(button) === look) return;
  looks.set(button, look);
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
  made.set(def, button);
  return button;
}

/** Shows the states without asking for the layout: others tell of their changes in the middle of work. */
function refresh(): void {
  if (!bar) return;
  const { barCollapsed } = Touch.st;
  bar.classList.toggle("collapsed", barCollapsed);
  for (const [def, button] of made) dress(button, def);
  renderMods();
}

/** A bar that nobody has placed gets room of its own; where the user puts it, it may cover the picture. */
export function coveredTop(): number {
  const stage = Viewer.stage?.getBoundingClientRect();
  if (!bar || !stage || placeOf("barPos")) return 0;
  const { left, right, top, bottom } = bar.getBoundingClientRect();
  const over = left < stage.right && right > stage.left && top < stage.bottom && bottom > stage.top;
  return over ? bottom + GAP - stage.top : 0;
}

export function fitAgain(): void {
  if (Viewer.fitMode) Viewer.fit();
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
  made.clear();
  removeMods();
}

/** The panel with the picture, or the window while there is none to speak of. */
function viewerBox(): { left: number; right: number; width: number } {
  const { overlay } = Viewer;
  const box = (overlay?.closest(".panel-body") ?? overlay?.parentElement)?.getBoundingClientRect();
  return box && box.width > 50 ? box : { left: 0, right: window.innerWidth, width: window.innerWidth };
}

/** Where it will stand once it has slid in. */
const drawerLeft = (drawer: Element) =>
  window.innerWidth - Number.parseFloat(getComputedStyle(drawer).right) - (drawer as HTMLElement).offsetWidth;

/** So wide that the bar ends with the picture, and before an open drawer when nobody has placed it. */
function mostWidth(panel: HTMLElement): number {
  const view = viewerBox();
  const most = Math.max(LEAST, Math.min(MOST, SHARE * view.width, view.width - 16));
  const at = placeOf("barPos");
  if (!at) {
    const drawer = document.querySelector(".ipad-drawer.open");
    return drawer ? Math.max(LEAST, Math.min(most, drawerLeft(drawer) - panel.offsetLeft - 8)) : most;
  }
  let left = at.x * window.innerWidth;
  if (left < view.left || left > view.right - GRASP)
    left = util.clamp(left, 0, Math.max(0, window.innerWidth - GRASP));
  const inside = left >= view.left - 2 && left <= view.right;
  const room = (inside ? view.right : window.innerWidth) - left - 6;
  return Math.max(LEAST, Math.min(most, room));
}

export const barMembers = {
  renderBar() {
    refresh();
    Touch.fitBar();
  },

  fitBar() {
    if (!bar) return;
    const width = Touch.st.barCollapsed ? "" : `${Math.round(mostWidth(bar))}px`;
    // Often asked, and seldom new: writing it would have the page laid out again.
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
