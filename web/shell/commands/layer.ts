import { App } from "../../core/app";
import type { CommandDef } from "../../core/defs";
import { at, invMat } from "../../core/geometry";
import type { Layer } from "../../core/records";
import { commands } from "../../core/registry";
import { util } from "../../core/util";
import { Renderer } from "../../engine/renderer/api";
import { Anim } from "../../model/anim/api";
import { momentOf } from "../../model/moment";
import { Project } from "../../model/project/api";
import { parentsFirst } from "../../model/project/carriers";
import { canTrimAt, offsetAt } from "../../model/project/timing";
import { Tracks } from "../../model/tracks/api";
import { UI } from "../../ui/api";
import "../../model/tracks/ripple";
import { needSelection } from "./targets";

const OUTSIDE_CLIP = "Đầu phát phải nằm bên trong clip để chia";

function split(label: string, newRow: boolean): void {
  const layers = needSelection();
  if (!layers.length) return;
  const t = util.snapTime(App.state.time);
  const cut = App.edit(label, () => layers.filter((layer) => Project.split(layer, t, { newRow })).length);
  if (!cut) UI.toast(OUTSIDE_CLIP, "warn");
}

/** Removes the part of a clip before the time `t` ("in") or after it ("out"). Keyframes keep their times. */
function trimLayer(layer: Layer, t: number, side: "in" | "out"): void {
  if (!canTrimAt(layer, t, side)) return;
  if (side === "in") {
    const cut = t - layer.start;
    layer.srcOffset = offsetAt(layer, t);
    layer.dur = util.snapTime(layer.dur - cut);
    layer.start = t;
    layer.fadeIn = 0;
  } else {
    layer.dur = util.snapTime(t - layer.start);
    layer.fadeOut = 0;
  }
  Project.snapLayerTiming(layer);
}

/** Edits all selected layers in one undo step. If none is selected, shows a warning and records nothing. */
function editTogether(label: string, change: (layers: Layer[]) => void): void {
  const layers = needSelection();
  App.edit(label, () => {
    change(layers);
  });
}

/**
 * Changes each selected layer. Parents are changed before their children, because moving a parent also moves its
 * children.
 */
const editSelected = (label: string, change: (layer: Layer) => void): void =>
  editTogether(label, (layers) => parentsFirst(layers, App.state.time).forEach(change));

function trim(label: string, side: "in" | "out"): void {
  const t = util.snapTime(App.state.time);
  const selected = App.getSelectedLayers();
  if (selected.length && !selected.some((layer) => canTrimAt(layer, t, side))) {
    UI.toast(OUTSIDE_CLIP, "warn");
    return;
  }
  editTogether(label, (layers) => {
    for (const layer of App.Ripple?.trimAllAt(layers, t, side) ?? layers) trimLayer(layer, t, side);
  });
}

function moveRow(target: (index: number) => number): void {
  const row = needSelection()[0]?.row;
  if (!row) return;
  App.edit("Đổi thứ tự hàng", () => {
    Tracks.moveRowTo(row, target(Tracks.rowIndex(row)));
  });
}

/** Centres the layer in the composition, even if it has a parent, and removes its transform and its keyframes. */
function center(layer: Layer): void {
  const { width, height } = App.project.comp;
  const parent = Renderer.parentMatrix(layer, momentOf(layer));
  layer.anchor = [0, 0];
  layer.pos = at(invMat(parent), [width / 2, height / 2]);
  layer.scale = [100, 100];
  layer.rotation = 0;
  layer.opacity = 100;
  for (const [prop, { reset, def }] of Object.entries(Anim.PROPS)) {
    if (reset && def !== undefined && prop in layer) Anim.setStatic(layer, prop, def);
  }
  for (const prop of Object.keys(layer.keys)) layer.keys[prop] = [];
}

const command = (
  id: string,
  layerMenu: CommandDef["layerMenu"],
  menu: CommandDef["menu"],
  label: string,
  run: () => void,
  more: Partial<CommandDef> = {},
) => commands.add({ id, layerMenu, menu, label, run, category: "Lớp", contexts: ["layer"], ...more });

command(
  "layer.split",
  ["cut", 10],
  [
    ["edit", 60, "line"],
    ["layer", 20, "line"],
  ],
  "Chia tách clip tại đầu phát (hai mảnh CÙNG HÀNG)",
  () => split("Chia tách clip", false),
  { shortcut: "Ctrl+Shift+D", toolbar: "timeline", order: 30, icon: "split", short: "Chia tách" },
);
command(
  "layer.splitRow",
  ["cut", 20],
  [
    ["edit", 61],
    ["layer", 21],
  ],
  "Chia tách & chuyển mảnh sau sang HÀNG MỚI (kiểu cũ)",
  () => split("Chia tách sang hàng mới", true),
  { shortcut: "Ctrl+Alt+Shift+D", toolbar: "timeline", order: 31, icon: "splitrow", short: "Tách hàng" },
);
command(
  "layer.trimIn",
  ["cut", 30],
  ["layer", 22],
  "Cắt đầu lớp tại đầu phát",
  () => trim("Cắt đầu lớp", "in"),
  {
    shortcut: "[",
  },
);
command(
  "layer.trimOut",
  ["cut", 40],
  ["layer", 23],
  "Cắt cuối lớp tại đầu phát",
  () => trim("Cắt cuối lớp", "out"),
  {
    shortcut: "]",
  },
);
command(
  "layer.forward",
  ["order", 10],
  ["layer", 31],
  "Đưa hàng lên trên một mức",
  () => moveRow((i) => i - 1),
  {
    shortcut: "Ctrl+]",
  },
);
command(
  "layer.backward",
  ["order", 20],
  ["layer", 32],
  "Đưa hàng xuống dưới một mức",
  () => moveRow((i) => i + 1),
  {
    shortcut: "Ctrl+[",
  },
);
command("layer.toFront", ["order", 30], ["layer", 30, "line"], "Đưa hàng lên trên cùng", () =>
  moveRow(() => 0),
);
command("layer.toBack", ["order", 40], ["layer", 33], "Đưa hàng xuống dưới cùng", () =>
  moveRow(() => Tracks.rows().length - 1),
);
command("layer.fit", ["transform", 30], ["layer", 40, "line"], "Vừa khung hình", () =>
  editSelected("Vừa khung", (layer) => Project.fit(layer, "fit")),
);
command("layer.fill", ["transform", 40], ["layer", 41], "Lấp đầy khung hình", () =>
  editSelected("Lấp đầy khung", (layer) => Project.fit(layer, "fill")),
);
command("layer.center", ["transform", 50], ["layer", 42], "Đưa về giữa & đặt lại biến đổi", () =>
  editSelected("Đặt lại biến đổi", center),
);
command(
  "layer.toggleVisible",
  ["rows", 10],
  ["layer", 50, "line"],
  "Ẩn / hiện clip (riêng clip đang chọn)",
  () =>
    editSelected("Ẩn/hiện lớp", (layer) => {
      layer.visible = !layer.visible;
    }),
);
command("layer.toggleLock", ["rows", 20], ["layer", 51], "Khóa / mở khóa lớp", () =>
  editSelected("Khóa lớp", (layer) => {
    layer.locked = !layer.locked;
  }),
);
command("layer.toggleMute", ["sound", 20], ["layer", 52], "Tắt / bật tiếng lớp", () =>
  editSelected("Tắt tiếng lớp", (layer) => {
    layer.muted = !layer.muted;
  }),
);
