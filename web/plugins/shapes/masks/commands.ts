import { App } from "../../../core/app";
import type { CommandDef } from "../../../core/defs";
import { commands } from "../../../core/registry";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { History } from "../../../model/history/api";
import { hasSize } from "../../../tools/edited-layers";
import { Masks } from "../masks-api";
import { removePath } from "./edit/paths";

/**
 * The key M shows the masks' paths in the timeline. Pressing M twice within this number of milliseconds shows all
 * properties of the masks.
 */
const DOUBLE_PRESS_MS = 450;

let lastRevealTime = Number.NEGATIVE_INFINITY;

const masked = () => App.getSelectedLayers().filter((layer) => Masks.list(layer).length > 0);

/**
 * Called when the user presses M. The first press shows the masks' paths in the timeline, or hides them if they are
 * visible. A second press shortly afterwards shows all properties of the masks. Neither press is an undo step.
 */
function reveal(): void {
  const time = util.inputTime();
  const twice = time - lastRevealTime < DOUBLE_PRESS_MS;
  lastRevealTime = time;
  for (const layer of masked()) {
    const folds = !twice && layer.expanded && layer.rt.reveal === "path";
    layer.expanded = !folds;
    layer.rt.reveal = folds ? null : twice ? "all" : "path";
  }
  History.announce({ structure: true });
}

function addAround(): void {
  const layers = App.getSelectedLayers().filter(hasSize);
  App.edit("Thêm mặt nạ", () => {
    for (const layer of layers) {
      // Vietnamese accents above capital letters extend beyond the frame of a text layer. `bleed` is the necessary
      // margin.
      const { w, h, cx = 0, cy = 0, bleed = 0 } = Renderer.layerSize(layer);
      const [x, y] = [w / 2 + bleed, h / 2 + bleed];
      const mask = Masks.addRect(layer, cx - x, cy - y, cx + x, cy + y);
      Masks.setActive(layer.id, mask.id, []);
    }
  });
  Renderer.request();
}

function deleteActive(): void {
  const layer = App.getSelectedLayer();
  const path = Masks.getActive(layer);
  if (!layer || !path) return;
  App.edit("Xóa mặt nạ", () => removePath(layer, path));
  Renderer.request();
}

const command = (def: Omit<CommandDef, "category" | "contexts">) =>
  commands.add({ category: "Lớp", contexts: ["layer"], ...def });

command({
  id: "mask.reveal",
  menu: ["layer", 71],
  label: "Hiện đường dẫn mặt nạ trong timeline (M; M hai lần = mọi thuộc tính mask)",
  shortcut: "M",
  layerMenu: ["masks", 20],
  enabled: () => masked().length > 0,
  run: reveal,
});
command({
  id: "mask.addRectLayer",
  menu: ["layer", 70, "line"],
  label: "Thêm mặt nạ chữ nhật bao quanh lớp",
  layerMenu: ["masks", 10],
  enabled: () => App.getSelectedLayers().some(hasSize),
  run: addAround,
});
command({
  id: "mask.deleteActive",
  menu: ["layer", 72],
  label: "Xóa mặt nạ đang chọn",
  layerMenu: ["masks", 30],
  enabled: () => Boolean(Masks.getActive(App.getSelectedLayer())),
  run: deleteActive,
});
