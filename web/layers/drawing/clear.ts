import { App } from "../../core/app";
import { commands } from "../../core/registry";
import { UI } from "../../ui/api";
import { Draw } from "./api";
import { isHere } from "./target";

function clear(): void {
  const layer = App.getSelectedLayer();
  if (layer?.type !== "drawing" || !layer.rt.canvas) {
    UI.toast("Hãy chọn một lớp vẽ", "warn");
    return;
  }
  if (!isHere(layer)) return;
  const edit = Draw.begin(layer);
  const { width, height } = edit.canvas;
  edit.ctx.clearRect(0, 0, width, height);
  edit.box = { x0: 0, y0: 0, x1: width, y1: height };
  edit.erase = edit.clear = true;
  Draw.end(edit, "Xóa nét vẽ");
}

commands.add({
  id: "drawing.clear",
  menu: ["layer", 60, "line"],
  label: "Xóa toàn bộ nét vẽ của lớp vẽ",
  category: "Lớp",
  contexts: ["layer"],
  layerMenu: ["rows", 60],
  run: clear,
});
