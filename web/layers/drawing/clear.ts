import { App } from "../../core/app";
import { type Bitmap, empty } from "../../core/bitmap";
import type { Layer } from "../../core/records";
import { commands } from "../../core/registry";
import { Renderer } from "../../engine/renderer/api";
import { onlyIfWhole } from "../../engine/whole-picture";
import { currentDestination, shownClip } from "../../model/moment";
import { UI } from "../../ui/api";
import { Draw, type PaintPiece } from "./api";
import { paintWithin } from "./paint";
import { barePhoto, hasPhoto, photoReady } from "./photo";
import { stripsOf } from "./strips";
import { isPictureLoaded, layerForCommands, reasonNotToPaint, selectShown } from "./target";

const NOT_SELECTED = "Hãy chọn một lớp vẽ";
const NOT_HERE = "Hàng của lớp vẽ đã chọn không có hình vẽ nào tại đầu phát";

/**
 * Yields the new pixels of a drawing whose strokes are removed: those of `photo`, or transparent ones if it is null.
 */
function* cleared(bitmap: Bitmap, photo: Bitmap | null): Generator<PaintPiece> {
  const { width, height } = bitmap;
  const box = photo ? { x0: 0, y0: 0, x1: width, y1: height } : paintWithin(bitmap);
  if (!box) return;
  for (const { x, y, image } of stripsOf(photo ?? bitmap, box)) {
    if (!photo) image.data.fill(0);
    yield { x, y, after: image };
  }
}

/** Removes all paint. If the drawing was made from a photo, `photo` is this photo without paint, which remains. */
function clear(layer: Layer, photo: Bitmap | null = null): void {
  selectShown(layer);
  const edit = Draw.begin(layer, { late: true });
  const { width, height } = edit.canvas;
  edit.erase = edit.clear = true;
  Draw.paint(edit, { x0: 0, y0: 0, x1: width, y1: height }, cleared(edit.canvas, photo));
  Draw.end(edit, "Xóa nét vẽ");
  Renderer.request();
}

async function clearAroundPhoto({ id }: Layer): Promise<void> {
  const place = currentDestination();
  await photoReady(App.getLayer(id)!);
  const layer = place.exists() && App.project.openId === place.compId ? App.getLayer(id) : null;
  if (!layer || layer.locked || !hasPhoto(layer)) return;
  onlyIfWhole(() => {
    const photo = barePhoto(layer);
    if (!photo) {
      UI.toast(`Không mở được ảnh gốc của lớp vẽ "${layer.name}" — chưa xóa nét vẽ nào`, "warn");
      return;
    }
    clear(layer, photo);
    empty(photo);
  });
}

/**
 * Removes all strokes of a drawing, or changes nothing if there is too little memory for this (`onlyIfWhole`).
 * `reason`: what the user is told if `layer` isn't a drawing.
 */
function clearDrawing(layer: Layer | null, reason = NOT_SELECTED): void | Promise<void> {
  const why = layer?.type === "drawing" ? reasonNotToPaint([layer]) : reason;
  if (why) UI.toast(why, "warn");
  if (why || !layer || !isPictureLoaded(layer)) return;
  if (hasPhoto(layer)) return clearAroundPhoto(layer);
  onlyIfWhole(() => clear(layer));
}

/**
 * Removes all strokes of the selected drawing. If its timeline row shows another drawing at the playhead, the strokes
 * of that one are removed instead.
 */
export const clearShown = (selected: Layer | null): void | Promise<void> =>
  clearDrawing(selected && shownClip(selected), selected?.type === "drawing" ? NOT_HERE : NOT_SELECTED);

commands.add({
  id: "drawing.clear",
  menu: ["layer", 60, "line"],
  label: "Xóa toàn bộ nét vẽ của lớp vẽ",
  category: "Lớp",
  contexts: ["layer"],
  layerMenu: ["rows", 60],
  run: () => clearShown(layerForCommands()),
  runOn: (layer) => clearDrawing(layer),
});
