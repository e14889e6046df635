import { App } from "../../../core/app";
import type { SectionPort } from "../../../core/defs";
import type { Pair } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { Viewer } from "../../../panels/viewer/api";
import { Keyboard } from "../../../shell/keyboard/api";
import { UI } from "../../../ui/api";
import { Puppet, type PuppetPin } from "../puppet-api";
import { deletePin, type Setting, toggleJoint } from "./edits";
import { propOf } from "./pins";
import { NUMBERS } from "./tool";

const { h } = util;
const SETTINGS: Setting[] = ["density", "expand", "stiffness", "jointSoft"];

function settingRow(port: SectionPort, index: number): HTMLElement {
  const def = NUMBERS[index]!;
  const key = SETTINGS[index]!;
  const field = port.field.number({
    ...def,
    set: (value: number) =>
      port.edit(`Puppet ${def.label}`, `pp:${key}`, (layer) => {
        Object.assign(Puppet.ensure(layer), { [key]: value });
      }),
  });
  return UI.row(def.label!, port.add(field).el);
}

function hardZoneRow(port: SectionPort): HTMLElement {
  const field = port.field.range({
    min: 0,
    max: 100,
    step: 1,
    suffix: "%",
    get: () => Math.round(Puppet.hardZone(port.getLayer()!.puppet!) * 100),
    set: (value: number) =>
      port.edit("Vùng uốn ở khớp", "pp:hardZone", (layer) => {
        Puppet.ensure(layer).hardZone = util.clamp(Number(value) || 0, 0, 100) / 100;
      }),
  });
  const row = UI.row("Vùng uốn ở khớp", port.add(field).el);
  row.title =
    "Khớp cứng ⟂: độ rộng vùng uốn quanh khớp (% đoạn xương ngắn hơn). 0 = xoay cứng hẳn, chỉ nối ngay tại khớp.";
  return row;
}

/** Creates a field for a coordinate, measured from the picture's top left corner. */
function coordinate(port: SectionPort, prop: string, axis: 0 | 1, half: number) {
  return port.field.number({
    step: 1,
    decimals: 1,
    get: () => (Anim.value(port.getLayer()!, prop, App.state.time) as Pair)[axis] + half,
    set: (value: number) =>
      port.edit("Sửa ghim", `${prop}:${axis}`, (layer) => {
        const next = [...(Anim.valueRaw(layer, prop, App.state.time) as Pair)];
        next[axis] = value - half;
        Anim.setValue(layer, prop, next);
      }),
  });
}

function pinRow(container: HTMLElement, layer: Layer, pin: PuppetPin, port: SectionPort): void {
  const prop = propOf(pin.id);
  const { w, h: height } = Renderer.layerSize(layer);
  const kind = h(
    "button",
    { class: "btn small", type: "button", title: "Ghim KHỚP (xương cứng, chỉ uốn quanh khớp)" },
    pin.joint ? "◆ Khớp" : "○",
  );
  kind.addEventListener("click", () => toggleJoint(port.getLayer(), pin.id));
  const remove = h("button", { class: "btn small", type: "button", title: "Xóa ghim" }, "✕");
  remove.addEventListener("click", () => {
    const now = port.getLayer();
    const found = now && Puppet.findPin(now, pin.id);
    if (found) deletePin(now, found);
  });
  const fields = [coordinate(port, prop, 0, w / 2), coordinate(port, prop, 1, height / 2)];
  const row = port.animRow(container, prop, [kind, ...fields, remove], {
    watch: `Bật/tắt keyframe cho ghim ${pin.n}`,
  });
  row.classList.add("pin-row");
  row.classList.toggle("selected", layer.rt.pinSel === pin.id);
}

export function buildSection(container: HTMLElement, layer: Layer, port: SectionPort): void {
  const { field } = port;
  const keyAll = field.button({
    label: "Keyframe mọi ghim tại đầu phát",
    run: () => void Puppet.keyAll(),
  }).el;
  keyAll.title = "Keyframe TẤT CẢ ghim của lớp đang chọn tại đầu phát";
  const keys = Keyboard.label("tool.puppet") || "chưa gán phím";
  container.append(
    h(
      "p",
      { class: "hint" },
      'Bấm "Dùng công cụ Puppet" (Ctrl+P) rồi bấm lên ảnh để đặt ghim. Bật đồng hồ ⏱ ở từng ghim để lưu chuyển động.',
    ),
    keyAll,
    field.button({ label: `Dùng công cụ Puppet (${keys})`, run: () => App.setTool("puppet") }).el,
    ...SETTINGS.map((_, index) => settingRow(port, index)),
  );
  if (layer.puppet?.hardJoint) container.append(hardZoneRow(port));
  const mesh = field.checkbox({
    get: () => port.getLayer()?.puppet?.showMesh !== false,
    set: (value: boolean) => {
      port.edit("Hiện lưới", "pp:showMesh", (now) => {
        Puppet.ensure(now).showMesh = value;
      });
      Viewer.drawOverlay();
    },
  });
  container.append(UI.row("Hiện lưới", port.add(mesh).el));
  const pins = layer.puppet?.pins ?? [];
  if (!pins.length) container.append(h("p", { class: "hint" }, "Chưa có ghim."));
  for (const pin of pins) pinRow(container, layer, pin, port);
}
