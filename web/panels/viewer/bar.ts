/*
 * Builds the viewer's bar with zoom, grid, view lock, motion recording, playback and time. The
 * lock, recording, playback and snapshot buttons run commands by id, while the zoom and grid
 * controls act on `Viewer` directly. The lock, recording, play and time displays follow events,
 * but `showZoom` has to be called after a change of the view, and `toggleGrid` updates its button
 * itself. Both also work before the bar is built; they then skip the missing elements.
 */
import { App } from "../../core/app";
import { commands } from "../../core/registry";
import { stored } from "../../core/stored";
import { util } from "../../core/util";
import { Inplace } from "../../model/inplace/api";
import { iconButton, iconEl } from "../../ui/icons";
import { Viewer } from "./api";

const { h } = util;

/**
 * The values are compared as text with `String(Viewer.zoom)`, so they must be written as
 * JavaScript prints the number: "0.5", not "0.50".
 */
const ZOOMS: [value: string, label: string][] = [
  ["fit", "Vừa khung"],
  ["0.25", "25%"],
  ["0.5", "50%"],
  ["1", "100%"],
  ["2", "200%"],
];

const LOCK_TIP =
  "Khóa khung xem vào bố cục này: bấm timeline của bố cục khác sẽ KHÔNG đổi khung xem (timeline đó chỉ để xem / tua)";
const RECORD_TIP =
  "Ghi chuyển động: bật nút này rồi NHẤN GIỮ trong khi kéo clip hoặc ghim rối. Thời gian chạy thật trong lúc giữ, thả ra là dừng ghi.";

/** Creates an icon button for a command; returns null if the command doesn't exist. */
function commandButton(id: string, icon: string, title: string, size?: number): HTMLButtonElement | null {
  // This is checked once, while the bar is built, so a command must be registered by then to get
  // its button.
  if (!commands.has(id)) return null;
  return iconButton(icon, title, () => App.runCommand(id), size);
}

let levels: HTMLSelectElement | undefined;

/**
 * Updates the displayed zoom after any change of the view. If the zoom is none of the listed levels, the list shows a
 * dash.
 */
export function showZoom(): void {
  if (Viewer.zoomLabel) Viewer.zoomLabel.textContent = `${Math.round(Viewer.zoom * 100)}%`;
  // In fit mode the list shows "fit" whatever the zoom is, and only the label gives the
  // percentage. Otherwise a zoom of 0.5 matches "0.5", but 1.25 matches nothing, and the empty
  // value selects the hidden dash.
  const level = Viewer.fitMode ? "fit" : String(Viewer.zoom);
  if (levels) levels.value = ZOOMS.some(([value]) => value === level) ? level : "";
}

function zoomSelector(): HTMLSelectElement {
  const select = h(
    "select",
    { class: "f-input zsel", title: "Mức phóng to" },
    h("option", { value: "", hidden: true }, "—"),
    ZOOMS.map(([value, label]) => h("option", { value }, label)),
  );
  select.addEventListener("change", () => {
    if (select.value === "fit") Viewer.fit();
    else Viewer.setZoom(Number(select.value));
    // Gives up the keyboard focus. Otherwise the next arrow key would change the zoom level in the
    // list instead of moving through time.
    select.blur();
  });
  levels = select;
  return select;
}

function lockButton(): HTMLElement {
  const button = iconButton("unlock", LOCK_TIP, () => App.runCommand("view.lockViewer"));
  button.id = "btn-vlock";
  // The click only runs the command. The look changes with the event, so it is also right when the
  // lock is switched elsewhere.
  App.on("viewerlock:changed", ({ on }) => {
    button.classList.toggle("on", on);
    button.replaceChildren(iconEl(on ? "lock" : "unlock", 16));
  });
  return button;
}

function recordButtons(): (HTMLElement | null)[] {
  const record = commandButton("motion.record", "rec", RECORD_TIP);
  const options = commandButton(
    "motion.recordOptions",
    "gear",
    "Tùy chọn ghi chuyển động (tốc độ, làm mượt, ghi đè...)",
    14,
  );
  if (record) record.id = "btn-rec";
  if (options) options.id = "btn-recopt";
  App.on("motionrec:changed", (state) => {
    // `toggle` flips the class if its second argument is undefined, so a missing state must be
    // turned into false.
    record?.classList.toggle("on", !!(state as { on?: boolean } | undefined)?.on);
  });
  return [record, options];
}

function transport(): HTMLElement {
  const run = (id: string) => () => void App.runCommand(id);
  const play = iconButton("play", "Phát / Tạm dừng (Space)", run("play.toggle"));
  App.on("play:state", ({ playing }) => play.replaceChildren(iconEl(playing ? "pause" : "play", 16)));
  return h(
    "span",
    { class: "transport" },
    iconButton("start", "Về đầu (Home)", run("time.start")),
    iconButton("prev", "Lùi 1 khung (←)", run("time.prev")),
    play,
    iconButton("next", "Tiến 1 khung (→)", run("time.next")),
    iconButton("end", "Tới cuối (End)", run("time.end")),
  );
}

function timeDisplay(): HTMLElement {
  const text = h("span", { class: "vtime", title: "Thời gian hiện tại" });
  const refresh = () => {
    text.textContent = util.fmtT(Inplace.hostTime(), Viewer.dispComp()?.fps);
  };
  // The text depends on the time, the chosen format and the frame rate of the shown composition,
  // so a change of any of them refreshes it.
  for (const event of ["time:changed", "timefmt:changed", "comp:changed"]) App.on(event, refresh);
  refresh();
  return text;
}

const GRID_KEY = "svl.viewer.grid";
// Read while the module loads, so `buildBar` already finds the right state for the button.
// Anything but a stored `true` leaves the grid off.
Viewer.showGrid = stored.read(GRID_KEY) === true;

export function toggleGrid(): void {
  Viewer.showGrid = !Viewer.showGrid;
  stored.write(GRID_KEY, Viewer.showGrid);
  document.getElementById("btn-grid")?.classList.toggle("on", Viewer.showGrid);
  Viewer.drawOverlay();
}

export function buildBar(): HTMLElement {
  Viewer.zoomLabel = h("span", { class: "zlabel" }, "100%");
  const grid = h(
    "button",
    {
      class: Viewer.showGrid ? "icon-btn on" : "icon-btn",
      id: "btn-grid",
      type: "button",
      title: "Hiện lưới / đường giữa",
    },
    "#",
  );
  grid.addEventListener("click", toggleGrid);
  return h(
    "div",
    { class: "viewer-bar" },
    zoomSelector(),
    Viewer.zoomLabel,
    iconButton("fit", "Vừa khung (F)", () => Viewer.fit()),
    grid,
    lockButton(),
    recordButtons(),
    h("span", { class: "spacer" }),
    transport(),
    timeDisplay(),
    h("span", { class: "spacer" }),
    iconButton("camera", "Chụp khung hình hiện tại (PNG)", () => App.runCommand("export.png")),
  );
}
