import { App } from "../../core/app";
import type { Bitmap } from "../../core/bitmap";
import { commands } from "../../core/registry";
import { Renderer } from "../../engine/renderer/api";
import { UI } from "../../ui/api";
import { Draw, type PaintPiece } from "./api";
import { paintWithin } from "./paint";
import { stripsOf } from "./strips";
import { isPictureLoaded } from "./target";

function* emptied(bitmap: Bitmap): Generator<PaintPiece> {
  const box = paintWithin(bitmap);
  if (!box) return;
  for (const { x, y, image } of stripsOf(bitmap, box)) {
    image.data.fill(0);
    yield { x, y, after: image };
  }
}

function clear(): void {
  const layer = App.getSelectedLayer();
  if (layer?.type !== "drawing" || !layer.rt.canvas) {
    UI.toast("Hãy chọn một lớp vẽ", "warn");
    return;
  }
  if (!isPictureLoaded(layer)) return;
  const edit = Draw.begin(layer, { late: true });
  const { width, height } = edit.canvas;
  edit.erase = edit.clear = true;
  Draw.paint(edit, { x0: 0, y0: 0, x1: width, y1: height }, emptied(edit.canvas));
  Draw.end(edit, "Xóa nét vẽ");
  Renderer.request();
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
