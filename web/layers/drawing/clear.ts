import { App } from "../../core/app";
import type { Bitmap } from "../../core/bitmap";
import type { Layer } from "../../core/records";
import { commands } from "../../core/registry";
import { Renderer } from "../../engine/renderer/api";
import { shownClip } from "../../model/moment";
import { UI } from "../../ui/api";
import { Draw, type PaintPiece } from "./api";
import { paintWithin } from "./paint";
import { stripsOf } from "./strips";
import { isPictureLoaded, reasonNotToPaint } from "./target";

const NOT_SELECTED = "Hãy chọn một lớp vẽ";
const NOT_HERE = "Hàng của lớp vẽ đã chọn không có hình vẽ nào tại đầu phát";

function* emptied(bitmap: Bitmap): Generator<PaintPiece> {
  const box = paintWithin(bitmap);
  if (!box) return;
  for (const { x, y, image } of stripsOf(bitmap, box)) {
    image.data.fill(0);
    yield { x, y, after: image };
  }
}

/** Returns the drawing to clear: the one that the user sees. If there is none, tells the user why. */
function drawingToClear(): Layer | null {
  const selected = App.getSelectedLayer();
  const layer = selected && shownClip(selected);
  const hasDrawing = selected?.type === "drawing" || layer?.type === "drawing";
  const reason = layer?.type === "drawing" ? reasonNotToPaint([layer]) : hasDrawing ? NOT_HERE : NOT_SELECTED;
  if (reason) UI.toast(reason, "warn");
  return !reason && isPictureLoaded(layer!) ? layer : null;
}

function clear(): void {
  const layer = drawingToClear();
  if (!layer) return;
  if (!App.state.selection.includes(layer.id)) App.setSelection([layer.id]);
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
