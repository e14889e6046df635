/*
 * Builds the deformation controls in the properties panel: a toggle for each mode, the reset
 * button, the preset buttons and the strength slider. They keep no state of their own but read and
 * change it through DistortWarp, and the toggles are registered with the port to be refreshed.
 */
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import type { DistortWarpApi } from "../distort-api";
import { type DistortMode, DistortWarp } from "../distort-api";
import { presetInUse } from "./presets";
import "./distort.css";

const { h } = util;

/**
 * Mode, label and tooltip. The mode is also the name of the property that animRow gets.
 */
const MODES: [DistortMode, string, string][] = [
  ["distort", "Biến dạng (Distort)", "Bật chế độ kéo 4 góc / phối cảnh trên khung hình"],
  ["warp", "Uốn lưới (Warp)", "Bật chế độ lưới 3×3 trên khung hình"],
];

const button = (text: string, title: string | undefined, onclick: () => void) =>
  h("button", { class: "btn small", type: "button", title, onclick }, text);

/** Adds the fields for deforming a layer to the transform section of the properties panel. */
export const panel = {
  buildTransformFields(box, layer, port) {
    if (!DistortWarp.isVisual(layer)) return;
    const { id } = layer;
    for (const [mode, text, title] of MODES) {
      const toggle = button(text, title, () => DistortWarp.toggleMode(mode));
      // Highlights the button only if the mode is on for the layer these fields were built for.
      const refresh = () =>
        toggle.classList.toggle("primary", DistortWarp.mode() === mode && DistortWarp.modeLayerId() === id);
      port.add({ refresh });
      port.animRow(box, mode, [toggle]);
    }
    const title = "Xóa biến dạng / uốn lưới (theo chế độ đang bật, hoặc cả hai)";
    const presets = DistortWarp.PRESETS.map((preset) =>
      button(preset.label, undefined, () => {
        // Asks for the layer at the time of the click; without one, nothing happens.
        const shown = port.getLayer();
        if (!shown) return;
        if (DistortWarp.mode() !== "warp") DistortWarp.setMode("warp", shown);
        DistortWarp.applyWarpPreset(preset.id, undefined, { layer: shown });
      }),
    );
    const strength = port.add(
      UI.field.range({
        ...{ min: 0, max: 100, step: 1, suffix: "%" },
        get: () => DistortWarp.lastStrength(),
        // The strength is stored even when no preset is in use. Otherwise the preset is applied
        // again: 40 becomes the factor 0.4, which "arch" multiplies by 0.28 to get 0.112.
        set(percent: number) {
          DistortWarp.setStrength(percent);
          const preset = presetInUse();
          if (preset) DistortWarp.applyWarpPreset(preset, percent / 100);
        },
      }),
    );
    strength.el.title = "Cường độ mẫu uốn lưới";
    // Called without an argument, `reset` clears the offsets and keyframes of the active mode, or
    // of both modes if none is on.
    box.append(
      UI.row(
        "",
        button("Đặt lại", title, () => DistortWarp.reset()),
      ),
      UI.row("Mẫu uốn", h("div", { class: "warp-presets" }, presets, strength.el), "warp-row"),
      h("div", {
        class: "hint",
        text: "Bật chế độ rồi kéo góc (Biến dạng) hoặc 9 điểm lưới (Uốn lưới) ngay trên khung hình. Đặt keyframe bằng đồng hồ / ◆. Không có phím tắt mới.",
      }),
    );
  },
} satisfies Partial<DistortWarpApi>;
