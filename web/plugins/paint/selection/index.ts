/*
 * Assembles the pixel selection from its parts and puts them into the shared `PixelSel` object.
 * The methods here that change the selection wrap the change in `step` with a label, and call
 * `combine` or `select` inside it. The imports without names run for their side effects, such as
 * registering icons and commands.
 */
import { App } from "../../../core/app";
import { plugins } from "../../../core/registry";
import { PixelSel, type PixelSelApi } from "../selection-api";
import { making } from "./make";
import { invertMask } from "./masks/mask";
import { ants } from "./outline/ants";
import { pieces } from "./pieces/layers";
import { combine, select, selectionState } from "./state";
import { opLabel, restore, step, takeSnapshot } from "./steps";
import { sizeOf, supported, targetLayer } from "./target";
import { conversion } from "./tools/from-path";
import { pen } from "./tools/pen";
import "./icons";
import "./tools/wand";
import "./tools/quick";
import "./tools/drag";
import "./commands";

const members: PixelSelApi = {
  // Stricter than `get`: a selection whose layer isn't in the open composition counts as none.
  has: () => PixelSel.layer() !== null,
  get: () => selectionState.selection,
  layer: () => App.getLayer(selectionState.selection?.layerId),

  clear() {
    // Tests the stored selection instead of `has()`, so that one outside the open composition is
    // dropped too. Without a selection, no step is made.
    if (selectionState.selection) step("Bỏ chọn", () => select(null));
  },

  setMask(layer, mask, op = "replace") {
    step(opLabel("Vùng chọn", op), () => combine(layer, mask, op));
  },

  selectAll(layer = targetLayer()) {
    if (!supported(layer)) return false;
    const { w, h } = sizeOf(layer);
    step("Chọn toàn bộ", () => combine(layer, new Uint8Array(w * h).fill(255), "replace"));
    return true;
  },

  invert() {
    // The opposite of nothing is everything, so the whole target layer gets selected.
    if (!PixelSel.has()) {
      const layer = targetLayer();
      if (!layer) return false;
      const { w, h } = sizeOf(layer);
      step("Đảo vùng chọn", () => combine(layer, new Uint8Array(w * h).fill(255), "replace"));
      return true;
    }
    const selection = selectionState.selection!;
    step("Đảo vùng chọn", () => {
      // This changes the mask in place, so `select` must come after it to take over the new
      // values.
      invertMask(selection.mask);
      select(selection);
    });
    return true;
  },

  _snap: takeSnapshot,
  _setSnap: restore,

  ...making,
  ...pieces,
  ...pen,
  ...conversion,
  ...ants,
};
// Fills the existing object instead of replacing it, because importers and `App.PixelSel` already
// refer to it.
Object.assign(PixelSel, members);

plugins.add({
  id: "pixel-select",
  name: "Chọn vùng điểm ảnh (Đũa thần, Chọn nhanh, Lasso, Khung, Bút chọn vùng) — v1.10.1",
  description: "Chọn vùng trên lớp ảnh/vẽ/video, Ctrl+J tách ra lớp mới, Ctrl+C/V/X, đảo, làm mềm mép.",
});
