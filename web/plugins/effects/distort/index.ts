/*
 * Puts the DistortWarp object together from the member groups of the neighbouring modules and
 * registers what the app shows of it: two layer commands, the rows in the transform section and
 * the plugin entry. The import of "./painting" is there for its registrations alone.
 */
import { App } from "../../../core/app";
import { commands, plugins } from "../../../core/registry";
import { transformRows } from "../../../panels/properties/api";
import type { DistortWarpApi } from "../distort-api";
import { type DistortMode, DistortWarp } from "../distort-api";
import { deforming } from "./drawing";
import { editing, isDragging } from "./edit";
import "./painting";
import { panel } from "./panel";
import { presets } from "./presets";

const members: Omit<DistortWarpApi, "dragging"> = { ...deforming, ...presets, ...panel, ...editing };
Object.assign(DistortWarp, members);
// A getter, so that each read asks isDragging anew; Object.assign would copy the value of a single
// moment.
Object.defineProperty(DistortWarp, "dragging", { get: isDragging });

function modeCommand(mode: DistortMode, label: string, order: number): void {
  const selected = () => App.getSelectedLayer();
  commands.add({
    id: `layer.${mode}`,
    label,
    category: "Lớp",
    contexts: ["layer"],
    layerMenu: ["look", order],
    enabled() {
      const layer = selected();
      return Boolean(layer && DistortWarp.isVisual(layer));
    },
    // Both the mode and the layer have to match: the command isn't checked while the mode is on
    // for a layer other than the selected one.
    checked: () => DistortWarp.mode() === mode && DistortWarp.modeLayerId() === selected()?.id,
    run: () => DistortWarp.toggleMode(mode),
  });
}

transformRows.add({
  id: "distort-warp",
  order: 60,
  build: (...given) => DistortWarp.buildTransformFields(...given),
});

modeCommand("distort", "Biến dạng (Distort)", 10);
modeCommand("warp", "Uốn lưới (Warp)", 20);

plugins.add({
  id: "distort-warp",
  name: "Biến dạng (Distort) & Uốn lưới (Warp) — v1.17.30",
  description:
    "Kéo 4 góc phối cảnh và uốn lưới 3×3, đặt keyframe được, lưu trong .svl. Menu chuột phải → Hiệu ứng & màu. Không thêm phím tắt.",
});
