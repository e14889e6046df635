import { App } from "../../core/app";
import type { CommandDef } from "../../core/defs";
import { util } from "../../core/util";
import type { TimeMode } from "../../core/util/time";
import { Engine } from "../../engine/engine-api";
import { Keyboard } from "../../shell/keyboard/api";
import { iconEl } from "../../ui/icons";
import { headCells } from "./api";
import { Snap } from "./snap-state";
import type { Timeline } from "./timeline";
import { fromSlider, toSlider } from "./zoom";

const { h } = util;
const NEXT_MODE: Record<TimeMode, TimeMode> = { tc: "frames", frames: "sf", sf: "tc" };

function iconButton(icon: string, title: string, onclick: () => void): HTMLButtonElement {
  return h("button", { class: "icon-btn", type: "button", title, onclick }, iconEl(icon));
}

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

function transport(tl: Timeline): HTMLElement[] {
  const run = (id: string) => () => void App.runCommand(id);
  const loop = iconButton("loop", "Lặp lại khi phát", () => {
    Engine.loop = !Engine.loop;
    loop.classList.toggle("on", Engine.loop);
  });
  loop.classList.toggle("on", Engine.loop);
  return [
    iconButton("start", "Về đầu (Home)", run("time.start")),
    iconButton("prev", "Lùi 1 khung (←)", run("time.prev")),
    playButton(tl),
    iconButton("next", "Tiến 1 khung (→)", run("time.next")),
    iconButton("end", "Tới cuối (End)", run("time.end")),
    loop,
  ];
}

function addLayerButton(): HTMLElement {
  const button = h("button", { class: "btn small", type: "button" }, "＋ Lớp mới ▾");
  button.addEventListener("click", () => {
    const { left, bottom } = button.getBoundingClientRect();
    const types = App.reg.layerTypes.registered().filter((type) => type.creatable);
    const { commandItem } = App.UI;
    const items = [
      ...types.map((type) => commandItem(`layer.new.${type.id}`)),
      { separator: true },
      commandItem("project.import", { label: "Nhập video / ảnh / âm thanh..." }),
    ];
    App.UI.popupMenu(items, left, bottom);
  });
  return button;
}

/** The text names a state that the look of the button does not tell. */
const namesState = (command: CommandDef) => !!Object.getOwnPropertyDescriptor(command, "short")?.get;

function commandButton(command: CommandDef, rebuild: () => void): HTMLElement {
  const key = Keyboard.label(command.id);
  const title = (command.title?.() ?? command.label) + (key ? ` (${key})` : "");
  const mode = command.id === "timeline.snap" ? { mode: String(Snap.state()) } : {};
  // A narrow bar shows the icons alone.
  const short = h(
    "span",
    { class: command.icon && !namesState(command) && "tl-short" },
    command.short ?? command.label,
  );
  const button = h(
    "button",
    {
      class: command.checked?.() ? "btn small on" : "btn small",
      type: "button",
      title,
      dataset: { tlcmd: command.id, ...mode },
    },
    iconEl(command.icon, 14),
    short,
  );
  button.addEventListener("click", () => {
    App.runCommand(command.id);
    rebuild();
  });
  return button;
}

/** The buttons of the commands that other modules register for the timeline, kept up to date before `spacer`. */
function commandButtons(tl: Timeline, spacer: HTMLElement): void {
  const rebuild = () => {
    const bar = spacer.parentElement!;
    for (const button of bar.querySelectorAll("[data-tlcmd]")) button.remove();
    const commands = App.reg.commands.sorted().filter((command) => command.toolbar === "timeline");
    spacer.before(...commands.map((command) => commandButton(command, rebuild)));
  };
  rebuild();
  tl.on("keymap:changed", rebuild);
  tl.on("timeline:snap", rebuild);
  // Some are switches of the open composition.
  tl.on("comp:changed", rebuild);
  tl.on("registry:changed", ({ kind }) => {
    if (kind === "command") rebuild();
  });
}

function fitButton(tl: Timeline): HTMLElement {
  const key = Keyboard.label("timeline.fit") || "chưa gán phím";
  const title = `Thu/phóng timeline vừa cả thời lượng bố cục (${key})`;
  const button = h("button", { class: "btn small", type: "button", title, dataset: { tlfit: "1" } });
  button.append("Vừa timeline");
  button.addEventListener("click", () => tl.api.fit());
  return button;
}

export function buildToolbar(tl: Timeline): HTMLElement {
  const { slider } = tl;
  slider.value = String(toSlider(tl.pps));
  slider.addEventListener("input", () => tl.api.setPps(fromSlider(Number(slider.value))));
  const spacer = h("span", { class: "spacer" });
  const bar = h(
    "div",
    { class: "tl-toolbar" },
    timeDisplay(tl),
    transport(tl),
    h("span", { class: "tl-sep" }),
    addLayerButton(),
    spacer,
    h("span", { class: "tl-scale" }, fitButton(tl), slider),
  );
  commandButtons(tl, spacer);
  return bar;
}

/** The cells above the row heads, each over its column. */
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
