import { App } from "../../core/app";
import { type Bitmap, newBitmap, penOf } from "../../core/bitmap";
import type { Layer } from "../../core/records";
import { Renderer } from "../../engine/renderer/api";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import { Draw, type DrawApi, type DrawingData } from "./api";
import { frameMove, roomBeside } from "./frame";

/** A layer squeezed to almost nothing would need a picture of any size to cover the composition. */
const ABSURD = 1e6;

/** How the new frame reaches beyond the picture on one axis. */
function spread(size: number, corners: readonly number[]): { before: number; length: number } {
  const seen = corners.filter((v) => Math.abs(v) < ABSURD);
  const [before, after] = roomBeside(size, Math.min(0, ...seen), Math.max(size, ...seen), Draw.MAX_SIDE);
  let length = before + size + after;
  // The middle moves by whole pixels: by half a one, the picture would get soft.
  if ((length - size) % 2) length += length < Draw.MAX_SIDE ? 1 : -1;
  return { before, length };
}

/** The layer's picture, whole and in its place, in a bitmap that covers the composition. */
function frameOf(layer: Layer, w: number, h: number) {
  const { width, height } = App.project.comp;
  const t = App.state.time;
  const corners = [
    [0, 0],
    [width, 0],
    [0, height],
    [width, height],
  ].map(([x, y]) => Renderer.toLocal(layer, t, x!, y!));
  const close = Draw.keepsFrame(layer) || Draw.wantsClose(layer);
  const across = spread(w, close ? [] : corners.map(({ x }) => x + w / 2));
  const down = spread(h, close ? [] : corners.map(({ y }) => y + h / 2));
  return { x: across.before, y: down.before, w: across.length, h: down.length };
}

/**
 * Makes the layer a drawing with that bitmap, in place: id, times, transform and keyframes stay. `rect` is where the
 * picture that it showed lies in the bitmap. Runs inside an edit.
 */
export function toDrawing(layer: Layer, canvas: Bitmap, rect: DrawingData["imgRect"]): void {
  const data: DrawingData = { w: canvas.width, h: canvas.height, imgRect: rect };
  if (layer.data.mediaId) data.fromMedia = layer.data.mediaId;
  layer.type = "drawing";
  layer.data = data;
  // A runtime part of its own, as the steps before keep the one with the photo. Its lanes in the timeline stay.
  const { show, reveal, lastRow } = layer.rt;
  layer.rt = { canvas, show, reveal, lastRow };
  Project.ensureRt(layer);
}

function convert(layer: Layer, picture: CanvasImageSource): void {
  const size = Renderer.layerSize(layer, App.state.time);
  const [w, h] = [Math.max(1, Math.round(size.w)), Math.max(1, Math.round(size.h))];
  const frame = frameOf(layer, w, h);
  const canvas = newBitmap(frame.w, frame.h);
  const pen = penOf(canvas);
  pen.imageSmoothingQuality = "high";
  pen.drawImage(picture, frame.x, frame.y, w, h);
  Draw.moveFrame(layer, frameMove({ w, h }, frame, frame.x, frame.y));
  toDrawing(layer, canvas, [frame.x, frame.y, w, h]);
}

export const conversion = {
  convertImage(layer, quiet = false) {
    if (layer.type !== "image") return false;
    const picture = App.layerType(layer)?.picture?.(layer, App.state.time);
    if (!picture) {
      UI.toast("Ảnh chưa tải xong — thử lại sau giây lát", "warn");
      return false;
    }
    App.edit("Chuyển ảnh thành lớp vẽ", () => convert(layer, picture));
    Draw.pixelsChanged(layer);
    if (!quiet) {
      UI.toast(`Ảnh "${layer.name}" đã thành lớp vẽ — vẽ, tẩy, khóa alpha được (Ctrl+Z để trả lại ảnh gốc)`);
    }
    return true;
  },
} satisfies Partial<DrawApi>;
