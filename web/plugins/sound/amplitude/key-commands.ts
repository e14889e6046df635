import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { commands, sections } from "../../../core/registry";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { scheduleTimelines } from "../../../panels/timeline/api";
import { pickKeys } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import { Amplitude, type LevelPoint } from "../amplitude-api";
import { isAmplitude } from "./data";
import { pasteOnto, SLIDER } from "./keys";

const { h } = util;

const NOTE =
  "Tạo keyframe Slider (0–100) từ biên độ để sao chép sang thuộc tính khác như After Effects: bấm nút → Ctrl+C → bấm tên thuộc tính đích trong timeline → Ctrl+V.";

let copiedPoints: readonly LevelPoint[] = [];

/**
 * Returns the layer whose "Slider" property is selected in the timeline, or null. Only layers that store the loudness
 * of a sound have this property.
 */
function sliderLayer(): Layer | null {
  const { selectedProp } = App.state;
  return selectedProp?.prop === SLIDER ? App.getLayer(selectedProp.layerId) : null;
}

const selectedAmplitude = () => App.getSelectedLayers().find(isAmplitude);

function pointsOf(layer: Layer): LevelPoint[] {
  const keys = Anim.sorted(layer, SLIDER);
  if (!keys.length) return Amplitude.keysFromData(layer);
  return keys.map((key) => ({ t: key.t, v: Number(key.v), interp: Anim.interpOf(key) }));
}

function copy(): void {
  const layer = sliderLayer() ?? selectedAmplitude();
  if (!layer) return;
  const points = pointsOf(layer);
  if (!points.length) {
    UI.toast("Lớp biên độ này chưa có dữ liệu", "warn");
    return;
  }
  copiedPoints = points;
  App.clipKind = "ampkeys";
  UI.toast(`Đã sao chép ${points.length} keyframe biên độ - chọn thuộc tính đích rồi Ctrl+V`);
}

function paste(): void {
  const { selectedProp } = App.state;
  const layer = App.getLayer(selectedProp?.layerId);
  if (!copiedPoints.length) UI.toast("Chưa sao chép keyframe biên độ", "warn");
  else if (layer && selectedProp) pasteOnto(copiedPoints, layer, selectedProp.prop);
  else
    UI.toast(
      'Hãy bấm chọn thuộc tính đích (vd "Tỉ lệ") của lớp đích trong timeline (mở rộng lớp) rồi Ctrl+V',
      "warn",
    );
}

function make(): void {
  const layer = selectedAmplitude();
  if (!layer) return;
  const keys = App.edit("Biên độ thành keyframe Slider", () => Amplitude.makeKeys(layer));
  pickKeys(keys.map(({ id }) => id));
  App.state.selectedProp = { layerId: layer.id, prop: SLIDER };
  scheduleTimelines();
  UI.toast(`Đã tạo ${keys.length} keyframe Slider. Ctrl+C rồi chọn thuộc tính đích + Ctrl+V.`, "ok");
}

commands.add({
  id: "amp.copyKeys",
  label: "Sao chép keyframe biên độ (thuộc tính Slider đang chọn)",
  category: "Keyframe",
  contexts: ["layer"],
  layerMenu: ["sound", 30],
  shortcut: "Ctrl+C",
  priority: 4,
  when: () => !App.state.selectedKeys.length && Boolean(sliderLayer()),
  enabled: () => Boolean(sliderLayer() ?? selectedAmplitude()),
  run: copy,
});

commands.add({
  id: "amp.pasteKeys",
  label: "Dán keyframe biên độ vào thuộc tính đang chọn",
  category: "Keyframe",
  contexts: ["layer"],
  layerMenu: ["sound", 40],
  shortcut: "Ctrl+V",
  priority: 4,
  when: () => App.clipKind === "ampkeys" && copiedPoints.length > 0,
  enabled: () => copiedPoints.length > 0,
  run: paste,
});

commands.add({
  id: "amp.makeKeys",
  label: "Biên độ -> keyframe Slider (hiện trên timeline)",
  category: "Lớp",
  contexts: ["layer"],
  layerMenu: ["sound", 25],
  menu: ["layer", 64],
  enabled: () => Boolean(selectedAmplitude()),
  run: make,
});

sections.add({
  id: "amp-keys",
  title: "Keyframe biên độ (Slider)",
  order: 5,
  appliesTo: isAmplitude,
  build(body) {
    const run = () => App.runCommand("amp.makeKeys");
    const button = h("button", { type: "button", class: "btn", onclick: run }, "Biên độ → keyframe Slider");
    body.append(h("p", { class: "hint" }, NOTE), button);
  },
});
