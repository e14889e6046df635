import { App } from "../../core/app";
import { type Bitmap, penOf, safeBitmap } from "../../core/bitmap";
import type { Layer } from "../../core/records";
import { Renderer } from "../../engine/renderer/api";
import { onlyIfWhole } from "../../engine/whole-picture";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import { Draw, type DrawApi, type DrawingData } from "./api";
import { frameMove, roomBeside } from "./frame";
import { enlargePicture } from "./vector";

/**
 * When a photo becomes a drawing, its bitmap is enlarged to cover the composition. If a corner of the composition is
 * farther away from the photo than this many pixels, the corner is ignored, because the bitmap would become enormous.
 */
const MAX_CORNER_DISTANCE_PX = 1e6;

/** Returns, for one axis, the number of pixels to add before the picture, and the length of the new bitmap. */
function extentOnAxis(size: number, corners: readonly number[]): { before: number; length: number } {
  const seen = corners.filter((v) => Math.abs(v) < MAX_CORNER_DISTANCE_PX);
  const [before, after] = roomBeside(size, Math.min(0, ...seen), Math.max(size, ...seen), Draw.MAX_SIDE);
  let length = before + size + after;
  // Add an even number of pixels. Otherwise the centre would move by half a pixel and blur the picture.
  if ((length - size) % 2) length += length < Draw.MAX_SIDE ? 1 : -1;
  return { before, length };
}

/** Returns a bitmap that covers the composition and contains the layer's picture at its place. */
function frameOf(layer: Layer, w: number, h: number) {
  const { width, height } = App.project.comp;
  const t = App.state.time;
  const corners = [
    [0, 0],
    [width, 0],
    [0, height],
    [width, height],
  ].map(([x, y]) => Renderer.toLocal(layer, t, x!, y!));
  const keepsSize = Draw.needsFixedSize(layer) || Draw.needsTightBitmap(layer);
  const across = extentOnAxis(w, keepsSize ? [] : corners.map(({ x }) => x + w / 2));
  const down = extentOnAxis(h, keepsSize ? [] : corners.map(({ y }) => y + h / 2));
  return { x: across.before, y: down.before, w: across.length, h: down.length };
}

/**
 * Converts the layer to a drawing with this bitmap. Id, times, transform and keyframes stay. `rect` is the place of
 * the old picture in the bitmap. Must run inside an edit.
 */
export function toDrawing(layer: Layer, canvas: Bitmap, rect: DrawingData["imgRect"]): void {
  const data: DrawingData = { w: canvas.width, h: canvas.height, imgRect: rect };
  if (layer.data.mediaId) data.fromMedia = layer.data.mediaId;
  layer.type = "drawing";
  layer.data = data;
  // `rt` contains the layer's data that isn't saved, such as its bitmap. Older undo steps still use the old object,
  // so create a new one. The copied fields say which extra lines the timeline shows below the layer.
  const { show, reveal, lastRow } = layer.rt;
  layer.rt = { canvas, show, reveal, lastRow };
  Project.ensureRt(layer);
}

function convert(layer: Layer, picture: CanvasImageSource): Layer {
  const t = App.state.time;
  const size = Renderer.layerSize(layer, t);
  const factor = enlargePicture(layer, size, t);
  const [w, h] = [size.w, size.h].map((side) => Math.max(1, Math.round(factor * side))) as [number, number];
  const frame = frameOf(layer, w, h);
  const canvas = safeBitmap(frame.w, frame.h);
  const pen = penOf(canvas);
  pen.imageSmoothingQuality = "high";
  pen.drawImage(picture, frame.x, frame.y, w, h);
  Draw.moveFrame(layer, frameMove({ w, h }, frame, frame.x, frame.y));
  toDrawing(layer, canvas, [frame.x, frame.y, w, h]);
  return layer;
}

export const conversion = {
  convertImage(layer, quiet = false) {
    if (layer.type !== "image") return false;
    const picture = App.layerType(layer)?.picture?.(layer, App.state.time);
    if (!picture) {
      UI.toast("Ảnh chưa tải xong — thử lại sau giây lát", "warn");
      return false;
    }
    const change = () => App.edit("Chuyển ảnh thành lớp vẽ", () => convert(layer, picture));
    if (!onlyIfWhole(change)) return false;
    Draw.pixelsChanged(layer);
    if (!quiet) {
      UI.toast(`Ảnh "${layer.name}" đã thành lớp vẽ — vẽ, tẩy, khóa alpha được (Ctrl+Z để trả lại ảnh gốc)`);
    }
    return true;
  },
} satisfies Partial<DrawApi>;
