/*
 * Provides the freeze frame command, its options dialog and the implementation of the FreezeFrame
 * API. The default duration is read from storage once at load, kept in a module variable and
 * written back on each change. The command chooses a clip and checks that it can be frozen, then
 * calls FreezeFrame.apply inside an edit, which hands over to insertFreeze.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { commands, plugins } from "../../../core/registry";
import { stored } from "../../../core/stored";
import { util } from "../../../core/util";
import { Engine } from "../../../engine/playback/api";
import { runsFilm } from "../../../model/layer";
import { Project } from "../../../model/project/api";
import { Keyboard } from "../../../shell/keyboard/api";
import { UI } from "../../../ui/api";
import { FreezeFrame, type FreezeFrameApi } from "../freeze-api";
import { insertFreeze } from "./insert";

const KEY = "svl.freeze.v1";
const DEFAULT_SECONDS = 5;
const MAX_SECONDS = 600;
/**
 * Tolerance in seconds, so that a playhead on the edge of a clip still counts as inside despite
 * rounding errors.
 */
const MAX_TIME_ERROR = 0.000001;

function storedDuration(): number {
  const { dur } = (stored.read(KEY) ?? {}) as { dur?: unknown };
  // A missing entry, text that isn't a number, zero and negative values all lead to the default.
  return Number(dur) > 0 ? Number(dur) : DEFAULT_SECONDS;
}

let duration = storedDuration();

const members: FreezeFrameApi = {
  getDuration: () => duration,

  setDuration(seconds) {
    // Zero and NaN become 5 s before the limits apply. Other values are clamped: −2 gives 1/30 and
    // 1000 gives 600.
    duration = util.clamp(Number(seconds) || DEFAULT_SECONDS, 1 / 30, MAX_SECONDS);
    stored.write(KEY, { dur: duration });
  },

  // The default is evaluated at each call, so a changed duration applies to the next freeze frame.
  apply: (layer, t, wanted = duration) => insertFreeze(layer, t, wanted),
};
// Fills the object that freeze-api.ts exports empty. It must be the same object, because
// App.FreezeFrame and the importing modules already refer to it.
Object.assign(FreezeFrame, members);

const underPlayhead = (layer: Layer): boolean =>
  layer.start - MAX_TIME_ERROR <= App.state.time &&
  App.state.time <= Project.layerEnd(layer) + MAX_TIME_ERROR;

function freeze(): void {
  const clips = App.getSelectedLayers().filter(runsFilm);
  // Prefers a selected clip under the playhead. The fallback to the first one only serves to
  // choose the right message, since it is refused below.
  const clip = clips.find(underPlayhead) ?? clips[0];
  // The checks run in this order, so a locked clip is reported as locked even if the playhead is
  // outside it. The result is false if nothing speaks against the freeze.
  const refusal = !clip
    ? "Chọn 1 clip VIDEO rồi đặt đầu phát vào khung cần dừng hình"
    : clip.locked
      ? "Clip đang bị khóa"
      : !underPlayhead(clip) && "Đầu phát phải nằm trong clip video đã chọn";
  if (!clip || refusal) {
    UI.toast(refusal || "", "warn");
    return;
  }
  if (Engine.playing) Engine.pause();
  App.edit("Dừng hình", () => FreezeFrame.apply(clip, App.state.time));
  UI.toast(`Đã dừng hình ${duration} giây (không tiếng). Kéo mép clip để đổi độ dài.`);
}

function openOptions(): void {
  const field = UI.field.number({
    min: 0.1,
    max: MAX_SECONDS,
    step: 0.5,
    decimals: 2,
    suffix: " giây",
    get: FreezeFrame.getDuration,
    // Each change is stored at once, so the button of the dialog has nothing left to save.
    set: (seconds: number) => FreezeFrame.setDuration(seconds),
  });
  const key = Keyboard.label("layer.freeze") || "Shift+F";
  const hint = `Áp dụng cho các lần bấm "Dừng hình" (${key}) sau này. Clip đã tạo vẫn kéo mép để đổi độ dài được.`;
  UI.dialog({
    title: "Dừng hình",
    width: 400,
    content: util.h(
      "div",
      { style: { "--label-w": "150px" } },
      UI.row("Độ dài clip dừng hình", field.el),
      util.h("p", { class: "hint", text: hint }),
    ),
    buttons: [{ label: "Xong", primary: true }],
  });
}

App.registerIcon(
  "freeze",
  '<rect x="3" y="4" width="18" height="16" rx="3"/><path d="M12 7.5v9M8.1 9.75l7.8 4.5M15.9 9.75l-7.8 4.5"/>',
);
commands.add({
  id: "layer.freeze",
  menu: ["layer", 23.5],
  layerMenu: ["cut", 50],
  label: "Dừng hình (Freeze Frame) tại đầu phát",
  shortcut: "Shift+F",
  category: "Lớp",
  contexts: ["layer"],
  toolbar: "timeline",
  icon: "freeze",
  short: "Dừng hình",
  order: 32,
  run: freeze,
});
commands.add({
  id: "layer.freezeOptions",
  menu: ["layer", 23.6],
  label: "Thời lượng dừng hình mặc định...",
  category: "Lớp",
  layerMenu: ["cut", 55],
  run: openOptions,
});
plugins.add({
  id: "freeze-frame",
  name: "Dừng hình (Freeze Frame) — v1.10",
  description: "Chèn ảnh tĩnh của khung hình tại đầu phát vào clip video, đẩy phần sau ra sau.",
});
