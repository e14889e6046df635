import { App } from "../../core/app";
import { safeBitmap } from "../../core/bitmap";
import { blankBitmap } from "../../core/packed-bitmap";
import type { Layer, LayerRuntime, LayerSize } from "../../core/records";
import { layerTypes } from "../../core/registry";
import { bitmapInMemory, bitmapSize, layToRest, packedOf, readBitmap } from "../../core/resting";
import { util } from "../../core/util";
import { Renderer } from "../../engine/renderer/api";
import { isForViewer } from "../../engine/renderer/missing";
import { noteNeeded } from "../on-show";
import { Draw, type DrawApi, type DrawingData, type StrokeRecord } from "./api";
import { limits } from "./beyond";
import { clearShown } from "./clear";
import { conversion } from "./convert";
import { edits } from "./edit";
import { filling } from "./fill";
import { frames, points } from "./frame";
import { copyPaint, isChanging, painted, shownBox, shownPart } from "./paint";
import { isUntouched, pictureToKeep, pictureToSave, restorePicture } from "./picture";
import { type PictureFile, pictureAt } from "./picture-file";
import { target } from "./target";
import { tools } from "./tools";
import "./rest/keeper";
import { pictureNow } from "./rest/pictures";

const members: DrawApi = {
  MAX_SIDE: 4096,
  ...edits,
  ...limits,
  ...frames,
  ...painted,
  ...points,
  ...target,
  ...conversion,
  ...tools,
  ...filling,
};
Object.assign(Draw, members);

/** A drawing's data as stored in project files. */
interface SavedDrawing extends DrawingData {
  png?: unknown;
  strokes?: unknown;
}

/**
 * Reads the strokes of a drawing (`saved`) from a project file. Damaged strokes are dropped, because they would cause
 * errors later.
 *
 * A drawing with the same picture and strokes as an earlier one only refers to the earlier strokes. Then `saved` is no
 * list, and the strokes are taken from the picture.
 */
function readStrokes(saved: unknown, picture?: PictureFile): readonly StrokeRecord[] | undefined {
  const isRecord = (one: Partial<StrokeRecord> | null) =>
    Array.isArray(one?.p) && one.p.every(Number.isFinite) && typeof one.c === "string";
  if (!Array.isArray(saved)) return saved ? picture?.strokes : undefined;
  const strokes = saved.filter(isRecord);
  if (picture) picture.strokes = strokes;
  return strokes;
}

const UNREADABLE = "không đọc được hình đã lưu, hãy lưu rồi mở lại dự án";

/** Maximum side length in pixels of a canvas in browsers. */
const MAX_SIDE = 16_384;

/** Returns the size of the bitmap, or the saved size while there is no bitmap. */
function sizeOf(layer: Layer): LayerSize {
  const { width, height } = bitmapSize(layer.rt) ?? {};
  if (width && height) return { w: width, h: height };
  const { w, h } = layer.data as DrawingData;
  return { w, h };
}

/** Whether the drawing has its whole bitmap in memory. Otherwise, only what must be drawn is unpacked. */
const isUnpacked = (rt: LayerRuntime): boolean => !packedOf(rt) || bitmapInMemory(rt) !== undefined;

layerTypes.add({
  id: "drawing",
  label: "Lớp vẽ",
  icon: "draw",
  color: "#c46b6b",
  creatable: true,
  defaultDuration: 3,
  lastsToEnd: true,
  shortcut: "Alt+N",
  properties: [
    // If several layers are selected, clear the first one, whose properties the panel shows.
    { type: "button", label: "Xóa toàn bộ nét vẽ", run: () => void clearShown(App.getSelectedLayer()) },
  ],

  create(layer) {
    const { comp, layers } = App.project;
    const others = layers.filter((one) => one.type === "drawing" && one !== layer);
    layer.name = `Lớp vẽ ${others.length + 1}`;
    layer.data = { w: comp.width, h: comp.height };
  },

  init(layer) {
    const { rt } = layer;
    if (bitmapSize(rt) || rt.savedPicture) return;
    const { w, h, png, strokes } = layer.data as SavedDrawing;
    const { width, height } = App.project.comp;
    // The size in a damaged file may be impossible. The drawing then gets the size of the composition.
    const isValidSize = [w, h].every((size) => Number(size) >= 1 && Number(size) <= MAX_SIDE);
    // The empty bitmap is stored in compressed form (`layToRest`), and needs no memory until somebody paints on it.
    // Layers of hidden compositions (`dormant`) are never shown, so they get no bitmap at all.
    if (!rt.dormant)
      layToRest(rt, isValidSize ? blankBitmap(Number(w), Number(h)) : blankBitmap(width, height));
    const picture = png ? pictureAt(String(png)) : undefined;
    rt.strokeLog = readStrokes(strokes, picture);
    delete layer.data.strokes;
    delete layer.data.png;
    if (picture) restorePicture(layer, picture);
  },

  serialize(layer) {
    const { png: _png, strokes: _strokes, ...kept } = layer.data as SavedDrawing;
    const { strokeLog } = layer.rt;
    // Save the real size of the bitmap. If the saved size was smaller, loading would crop the picture.
    const saved: SavedDrawing = { ...util.clone(kept), ...sizeOf(layer), png: pictureToSave(layer.rt) };
    if (strokeLog?.length) saved.strokes = strokeLog;
    return saved;
  },

  onDuplicate(source, copy) {
    const { rt } = source;
    const { strokeLog, savedPicture } = rt;
    if (strokeLog) copy.rt.strokeLog = strokeLog;
    if (copy.rt.dormant) {
      Object.assign(copy.data, sizeOf(source));
      restorePicture(copy, pictureToKeep(source));
      // A save waits for pictures that are still read from a file (`loading`), because the file may change. It needn't
      // wait for this copy, whose picture comes from the original's bitmap.
      if (!rt.loading) copy.rt.loading = null;
      return;
    }
    // Reuse the encoded file, unless the user is just painting: the file lacks the unfinished stroke.
    if (!isChanging(source)) copy.rt.encoded = rt.encoded;
    const packed = packedOf(rt);
    // The bitmap of an unused drawing is compressed. The copy shares the compressed pixels (`layToRest`).
    if (packed) layToRest(copy.rt, packed);
    else if (!rt.dormant) {
      const bitmap = readBitmap(rt)!;
      copy.rt.canvas = safeBitmap(bitmap.width, bitmap.height);
      copyPaint(bitmap, copy.rt.canvas);
    }
    // If `savedPicture` is set, the original hasn't loaded its saved picture into its bitmap yet. So the copied bitmap
    // lacks this picture too, and the copy must load it itself.
    if (savedPicture) restorePicture(copy, savedPicture, isUntouched(copy.rt));
  },

  whenReady: (layer) => layer.rt.loading ?? null,
  getSize(layer) {
    const { stroke, loading } = layer.rt;
    // The renderer calls `getSize` just before it draws a layer. If the drawing's saved picture is still loading,
    // `noteNeeded` makes the viewer draw another frame when the picture is ready.
    if (loading) noteNeeded(layer.rt);
    // Number of pixels by which an unfinished brush stroke extends beyond the layer's bitmap.
    const bleed = stroke && !stroke.done && stroke.bleed;
    return bleed ? { ...sizeOf(layer), bleed } : sizeOf(layer);
  },
  picture: ({ rt }) => (isUnpacked(rt) ? (readBitmap(rt) ?? null) : pictureNow(rt, true)),
  isStill: (layer) => !Draw.isOpen(layer),
  pictureVersion: ({ rt }) => rt,

  painted(layer) {
    const box = shownBox(layer);
    if (!box) return box;
    const { w, h } = sizeOf(layer);
    const { x0, y0, x1, y1 } = box;
    return { x0: x0 - w / 2, y0: y0 - h / 2, x1: x1 - w / 2, y1: y1 - h / 2 };
  },

  draw(ctx, layer, _t, { w, h }) {
    const { stroke, loading, savedPicture } = layer.rt;
    const hasFailed = !loading && savedPicture !== undefined;
    if (loading) Renderer.reportMissing("part", layer);
    else if (hasFailed && !isForViewer()) Renderer.reportMissing("part", layer, new Error(UNREADABLE));
    const part = shownPart(layer);
    const picture = () => (isUnpacked(layer.rt) ? readBitmap(layer.rt)! : pictureNow(layer.rt));
    if (part) part.draw(ctx, picture(), -w / 2, -h / 2);
    else if (stroke && !stroke.done) stroke.preview(ctx, -w / 2, -h / 2);
    else if (part === undefined) ctx.drawImage(readBitmap(layer.rt)!, -w / 2, -h / 2);
  },
});
