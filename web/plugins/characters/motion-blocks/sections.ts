import "./sections.css";
import { App } from "../../../core/app";
import type { SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { sections } from "../../../core/registry";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { MotionBlocks, MotionStrength } from "../motion-blocks-api";

const { h } = util;

interface Scale {
  label: string;
  /** Name of the undo step that the slider makes. */
  edit: string;
  key: string;
  title: string;
  min: number;
  max: number;
  step: number;
  suffix: string;
  /** Value to use instead if the user types 0. */
  zero?: number;
  get(layer: Layer): number;
  set(layer: Layer, value: number): void;
}

/** Creates a slider and a number field for the same value. */
function scaleRow(port: SectionPort, scale: Scale): HTMLElement {
  const { min, max, step, suffix, zero, label, title } = scale;
  const value = {
    min,
    max,
    step,
    zero,
    get: () => {
      const layer = port.getLayer();
      return layer ? scale.get(layer) : min;
    },
    set: (next: number) =>
      port.edit(scale.edit, scale.key, (layer) => scale.set(layer, util.clamp(Number(next) || 0, min, max))),
  };
  const slider = port.add(port.field.range({ ...value, suffix: "" }));
  const box = port.add(port.field.number({ ...value, suffix, decimals: step < 1 ? 2 : 0 }));
  const row = UI.row(label, h("span", { class: "motion-scale" }, slider.el, box.el));
  row.title = title;
  return row;
}

const PERCENT = { min: 0, max: 200, step: 1, suffix: " %" };

sections.add({
  id: "motion-strength",
  title: "Cường độ chuyển động",
  order: 6,
  appliesTo: (layer) => MotionStrength.has(layer),
  build(container, _layer, port) {
    container.append(
      scaleRow(port, {
        ...PERCENT,
        label: "Cường độ chuyển động",
        edit: "Cường độ chuyển động",
        key: "mstr",
        title:
          "Cường độ chuyển động: 0 % = đứng yên, 100 % = như mẫu, 200 % = gấp đôi biên độ (tốc độ giữ nguyên)",
        get: (layer) => MotionStrength.get(layer),
        set: (layer, value) => void MotionStrength.set(layer, Math.round(value)),
      }),
      h(
        "p",
        { class: "hint" },
        "Nhân vào biên độ mọi chuyển động đã áp từ Thư viện lên lớp này (lắc / xoay / nảy / dịch); tốc độ và thời gian giữ nguyên.",
      ),
    );
  },
});

/**
 * Id of the motion whose settings were last scrolled into view in the properties panel. They may lie below many other
 * settings of the layer.
 */
let revealed: string | null = null;

function reveal(section: HTMLElement, id: string): void {
  if (revealed !== id) requestAnimationFrame(() => section.scrollIntoView({ block: "nearest" }));
  revealed = id;
}

sections.add({
  id: "motion-block",
  title: "Động tác đang chọn",
  order: 1,
  appliesTo: (layer) => MotionBlocks.selected()?.lid === layer.id,
  build(container, _layer, port) {
    const chosen = MotionBlocks.selected()?.blk;
    if (!chosen) return;
    const { id } = chosen;
    const block = () => MotionBlocks.find(id)?.blk;
    reveal(container, id);
    container.append(
      h("div", { class: "motion-name" }, chosen.name),
      scaleRow(port, {
        ...PERCENT,
        label: "Cường độ",
        edit: "Cường độ động tác",
        key: `mblk-amp:${id}`,
        title: "Cường độ của riêng động tác này (0–200 %)",
        get: () => MotionBlocks.pct(block() ?? chosen),
        set: (_, value) => MotionBlocks.setAmp(id, Math.round(value)),
      }),
      scaleRow(port, {
        label: "Tốc độ",
        edit: "Tốc độ động tác",
        key: `mblk-speed:${id}`,
        title: "Tốc độ động tác: < 1 chậm hơn (khối dài ra), > 1 nhanh hơn (khối ngắn lại)",
        min: 0.1,
        max: 4,
        step: 0.05,
        zero: 1,
        suffix: " ×",
        get: () => block()?.s ?? 1,
        set: (_, value) => MotionBlocks.setSpeed(id, Math.round(value * 100) / 100),
      }),
      h(
        "p",
        { class: "hint" },
        "Nhấp đúp khối trên timeline để xổ keyframe chỉnh từng khớp • kéo khối để dời • Delete: xóa động tác • F2: bỏ chọn.",
      ),
    );
  },
});

/**
 * The properties panel has a section for the selected motion, such as walking. Rebuilds this section when the user
 * selects another motion of the same layer.
 */
App.on("selection:changed", () => {
  if (!App.state.selBlock) revealed = null;
  App.emit("registry:changed", { kind: "section", id: "motion-block" });
});
