import { App } from "../../core/app";
import type { CommandDef } from "../../core/defs";
import { commands, layerTypes } from "../../core/registry";
import { util } from "../../core/util";
import type { TimeMode } from "../../core/util/time";
import { Engine } from "../../engine/playback/api";
import { Keyboard } from "../../shell/keyboard/api";
import { UI } from "../../ui/api";
import { setChildren } from "../../ui/children";
import { iconButton, iconEl } from "../../ui/icons";
import { followSlider } from "../../ui/slider";
import { headCells } from "./api";
import type { Timeline } from "./timeline";
import { showZoom, zoomBySlider } from "./zoom";

const { h } = util;
const NEXT_MODE: Record<TimeMode, TimeMode> = { tc: "frames", frames: "sf", sf: "tc" };

function timeDisplay(tl: Timeline): HTMLElement {
  const title =
    "Thời gian hiện tại. Bấm (hoặc Ctrl+bấm) để đổi kiểu: timecode 0:00:01:15 → số khung → 1s 15f";
  const onclick = () => App.emit("timefmt:changed", util.timeMode(NEXT_MODE[util.timeMode()]));
  return h("button", { class: "tl-time", type: "button", title, onclick }, tl.timeText);
}

function playButton(tl: Timeline): HTMLElement {
  const button = iconButton("play", "Phát / Tạm dừng (Space)", () => App.runCommand("play.toggle"));
  let shown = false;
  const show = ({ playing }: { playing: boolean }) => {
    if (playing === shown) return;
    shown = playing;
    button.replaceChildren(iconEl(playing ? "pause" : "play"));
  };
  show({ playing: App.state.playing });
  tl.on("play:state", show);
  tl.on("time:changed", show);
  return button;
}

/** The loop setting applies to all timelines, so all their buttons are updated. */
function loopButton(): HTMLElement {
  const show = (button: Element) => void button.classList.toggle("on", Engine.loop);
  const button = iconButton("loop", "Lặp lại khi phát", () => {
    Engine.loop = !Engine.loop;
    document.querySelectorAll(".tl-loop").forEach(show);
  });
  button.classList.add("tl-loop");
  show(button);
  return button;
}

function transport(tl: Timeline): HTMLElement[] {
  const run = (id: string) => () => void App.runCommand(id);
  return [
    iconButton("start", "Về đầu (Home)", run("time.start")),
    iconButton("prev", "Lùi 1 khung (←)", run("time.prev")),
    playButton(tl),
    iconButton("next", "Tiến 1 khung (→)", run("time.next")),
    iconButton("end", "Tới cuối (End)", run("time.end")),
    loopButton(),
  ];
}

function addLayerButton(): HTMLElement {
  const label = h("span", { class: "tl-long" }, "Lớp mới ");
  const button = h("button", { class: "btn small", type: "button", title: "Lớp mới" }, "＋ ", label, "▾");
  button.addEventListener("click", () => {
    const { left, bottom } = button.getBoundingClientRect();
    const types = layerTypes.registered().filter((type) => type.creatable);
    const { commandItem } = UI;
    const items = [
      ...types.map((type) => commandItem(`layer.new.${type.id}`)),
      { separator: true },
      commandItem("project.import", { label: "Nhập video / ảnh / âm thanh..." }),
    ];
    UI.popupMenu(items, left, bottom);
  });
  return button;
}

/** Updates the text, tooltip and state of a command's button. */
function updateButton(button: HTMLButtonElement, command: CommandDef): void {
  const key = Keyboard.label(command.id);
  button.className = command.checked?.() ? "btn small on" : "btn small";
  button.title = (command.title?.() ?? command.label) + (key ? ` (${key})` : "");
  if (command.state) button.dataset.mode = String(command.state());
  const text = command.short ?? command.label;
  if (button.textContent === text) return;
  // In a narrow toolbar the texts are hidden and only icons remain. The text of a switch with several states is
  // hidden last.
  const short = h("span", { class: command.icon && (command.state ? "tl-state" : "tl-short") }, text);
  button.replaceChildren(iconEl(command.icon, 14) ?? "", short);
}

/**
 * Creates the toolbar buttons of those commands that belong to the timeline. When the toolbar is updated, the old
 * button elements are reused. If a button were replaced between the press and the release of the pointer, the browser
 * would send no click.
 */
function commandButtons(tl: Timeline): HTMLElement {
  const bar = h("span", { class: "tl-commands" });
  const buttons = new Map<string, HTMLButtonElement>();
  const make = ({ id }: CommandDef) => {
    const button = h("button", { type: "button", dataset: { tlcmd: id } });
    button.addEventListener("click", () => {
      App.runCommand(id);
      refresh();
    });
    buttons.set(id, button);
    return button;
  };
  // Some buttons show a setting of a composition. Read this setting from the composition that this timeline shows,
  // which may not be the edited one.
  const refresh = () => void (tl.active ? show() : tl.inComp(show));
  const show = () => {
    const entries = commands.sorted().filter((command) => command.toolbar === "timeline");
    const shown = entries.map((command) => {
      const button = buttons.get(command.id) ?? make(command);
      updateButton(button, command);
      return button;
    });
    setChildren(bar, shown);
  };
  refresh();
  tl.on("keymap:changed", refresh);
  tl.on("timeline:snap", refresh);
  tl.on("comp:changed", refresh);
  tl.on("inplace:changed", refresh);
  tl.on("registry:changed", ({ kind }) => {
    if (kind === "command") refresh();
  });
  return bar;
}

function fitButton(tl: Timeline): HTMLElement {
  const key = Keyboard.label("timeline.fit") || "chưa gán phím";
  const title = `Thu/phóng timeline vừa cả thời lượng bố cục (${key})`;
  const button = h("button", { class: "btn small", type: "button", title, dataset: { tlfit: "1" } });
  button.append(iconEl("fit", 14), h("span", { class: "tl-long" }, "Vừa timeline"));
  button.addEventListener("click", () => tl.api.fit());
  return button;
}

export function buildToolbar(tl: Timeline): HTMLElement {
  const { slider } = tl;
  showZoom(tl);
  slider.addEventListener("input", () => zoomBySlider(tl));
  followSlider(slider, () => {
    const { pps, scroll } = tl;
    const { scrollLeft } = scroll;
    return () => {
      tl.api.setPps(pps);
      scroll.scrollLeft = scrollLeft;
    };
  });
  return h(
    "div",
    { class: "tl-toolbar" },
    timeDisplay(tl),
    transport(tl),
    h("span", { class: "tl-sep" }),
    addLayerButton(),
    commandButtons(tl),
    h("span", { class: "spacer" }),
    h("span", { class: "tl-scale" }, fitButton(tl), slider),
  );
}

/** Fills the corner above the row headers with an icon for each column of buttons. */
export function fillCorner(tl: Timeline): void {
  const icon = (name: string, title: string) => h("span", { class: "tl-ib", title }, iconEl(name, 13));
  const shy = h("button", { class: "tl-ib tl-shy-master", type: "button" }, iconEl("shy", 13));
  shy.addEventListener("click", () => App.runCommand("timeline.shyHide"));
  tl.corner.append(
    h("span", { class: "tl-ib ph" }),
    icon("eye", "Hiện/ẩn"),
    icon("speaker", "Âm thanh"),
    icon("lock", "Khóa"),
    shy,
    h("span", { class: "tl-c-name" }, "Tên hàng / clip"),
  );
  if (headCells.has("parent")) {
    tl.scroll.classList.add("linked");
    const title = "Lớp cha: con thừa hưởng vị trí/xoay/tỉ lệ/điểm neo";
    tl.corner.append(h("span", { class: "tl-c-parent", title }, "Cha (Parent)"));
  }
}
