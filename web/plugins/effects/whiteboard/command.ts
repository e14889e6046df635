/*
 * Adds a menu command that switches the hand-drawing effect on or off for the selected layers that
 * support it. Each layer is decided by itself, so a mixed selection swaps its states.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { commands } from "../../../core/registry";
import { eachClipOnce } from "../../../model/pieces";
import { UI } from "../../../ui/api";
import { Whiteboard } from "../whiteboard-api";

/**
 * Applying or removing the effect changes all pieces of a cut clip, so a second piece here would
 * undo the first.
 */
const targets = (): Layer[] =>
  eachClipOnce(App.getSelectedLayers().filter((layer) => Whiteboard.supports(layer)));

function toggle(): void {
  const layers = targets();
  const [first] = layers;
  if (!first) {
    UI.toast("Chọn một lớp ảnh, lớp vẽ, lớp hình hoặc video trước", "warn");
    return;
  }
  for (const layer of layers) {
    if (layer.wb) Whiteboard.remove(layer);
    else Whiteboard.apply(layer);
  }
  // Looks the layer up again after the edits. If the effect was just removed, no hint appears.
  if (!App.getLayer(first.id)?.wb) return;
  UI.toast("Đã bật hiệu ứng vẽ tay: chọn kiểu trong Thuộc tính › Vẽ tay (bảng trắng)");
}

commands.add({
  id: "wb.toggle",
  menu: ["layer", 24.5],
  label: "Hiệu ứng vẽ tay bảng trắng (bật / gỡ) cho lớp ảnh / vẽ / hình / video",
  category: "Lớp",
  contexts: ["layer"],
  layerMenu: ["look", 30],
  enabled: () => targets().length > 0,
  run: toggle,
});
