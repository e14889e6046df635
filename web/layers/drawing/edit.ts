import { App } from "../../core/app";
import {
  type Bitmap,
  cropOf,
  discard,
  IncompletePicture,
  penOf,
  requireMemory,
  settle,
} from "../../core/bitmap";
import { around, type Box, boxAt, union, wholePixels } from "../../core/box";
import type { Point } from "../../core/geometry";
import { spares } from "../../core/spares";
import { onlyIfWhole, tellIncomplete } from "../../engine/whole-picture";
import {
  commitWorks,
  History,
  type HistoryEntry,
  type KeptPixels,
  type PixelChange,
} from "../../model/history/api";
import { UI } from "../../ui/api";
import { Draw, type DrawApi, type PaintEdit, type PaintHooks, paintHooks } from "./api";
import { keepAlpha } from "./keep-alpha";
import { pixelsChanged } from "./picture";
import { OldPixels } from "./under";

/** Extra pixels around the changed area that undo restores. Soft edges extend beyond the area that tools report. */
const UNDO_MARGIN = 2;
const NOWHERE: Point = { x: 0, y: 0 };

/** The current paint edit; null if nobody is painting. */
let currentEdit: PaintEdit | null = null;

function copyOf(canvas: Bitmap): Bitmap {
  const copy = spares.lend(canvas.width, canvas.height);
  const pen = penOf(copy);
  requireMemory(pen);
  pen.globalCompositeOperation = "copy";
  pen.drawImage(canvas, 0, 0);
  pen.globalCompositeOperation = "source-over";
  return settle(copy);
}

const crop = (source: Bitmap, { x0, y0, x1, y1 }: Box): Bitmap => cropOf(source, x0, y0, x1 - x0, y1 - y0);

const undone = (box: Box | null, { width, height }: Bitmap) => wholePixels(box, width, height, UNDO_MARGIN);

function changeOf({ canvas, snap, under }: PaintEdit, box: Box): PixelChange | KeptPixels {
  if (!snap) return { x: -box.x0, y: -box.y0, tiles: under.changed };
  const after = crop(canvas, box);
  const isAll = snap.width === after.width && snap.height === after.height;
  const before = isAll ? snap : crop(snap, box);
  if (!isAll) spares.giveBack(snap);
  return { x: 0, y: 0, before, after };
}

/**
 * Calls a function of each feature that takes part in painting. Errors are logged, so that the others still take part.
 * Only if a picture can't be made for lack of memory, the error is passed on: the edit must then be refused.
 */
function withFeatures(use: (part: PaintHooks) => void): void {
  let refusal: IncompletePicture | null = null;
  paintHooks.each((part) => {
    try {
      if (!refusal) use(part);
    } catch (error) {
      if (!(error instanceof IncompletePicture)) throw error;
      refusal = error;
    }
  });
  if (refusal) throw refusal;
}

/** Creates the undo step of an edit. If that fails, restores the old pixels, since they would otherwise be lost. */
function stepOf(edit: PaintEdit, box: Box, label: string | undefined): HistoryEntry {
  const { layer } = edit;
  const rect = { x: box.x0, y: box.y0, w: box.x1 - box.x0, h: box.y1 - box.y0 };
  if (layer.alphaLock && !edit.erase) Draw.keepAlpha(edit, rect.x, rect.y, rect.w, rect.h);
  let pixels: HistoryEntry | null = null;
  try {
    pixels = History.pixelStep(layer.id, rect, [changeOf(edit, box)], label);
    let step = pixels;
    withFeatures((part) => {
      step = part.end?.(edit, step) ?? step;
    });
    return step;
  } catch (error) {
    if (pixels) pixels.undo();
    else Draw.reset(edit);
    Draw.cancelGrow(layer);
    throw error;
  }
}

export const edits = {
  isOpen: ({ id }) => id === currentEdit?.layer.id,

  finish() {
    if (currentEdit) App.emit("drag:interrupt");
    if (!currentEdit) return;
    // The tool didn't end its edit, so there will be no undo step. Restore the old pixels.
    Draw.reset(currentEdit);
    Draw.cancelGrow(currentEdit.layer);
  },

  begin(layer, options = {}) {
    // End the previous edit first. Its tool would otherwise continue on an outdated bitmap.
    Draw.finish();
    withFeatures((part) => part.begin?.(layer, options));
    const canvas = layer.rt.canvas!;
    const room = options.late ? paintHooks.first((part) => part.room?.(layer, options)) : null;
    const { width, height } = canvas;
    let snap: Bitmap | null = null;
    try {
      if (!options.late) snap = copyOf(canvas);
    } catch (error) {
      Draw.cancelGrow(layer);
      throw error;
    }
    currentEdit = {
      layer,
      canvas,
      ctx: penOf(canvas),
      snap,
      under: new OldPixels(canvas),
      room: room ?? { x0: 0, y0: 0, x1: width, y1: height },
      box: null,
      erase: false,
    };
    return currentEdit;
  },

  beginPress(options, otherwise, at) {
    return onlyIfWhole(() => {
      const layer = Draw.activeLayer(otherwise, at);
      return layer && Draw.begin(layer, options);
    });
  },

  paint(edit, box, pieces) {
    try {
      // If a stroke extends beyond the bitmap, `widen` enlarges the bitmap. An eraser doesn't need that, because there
      // is nothing to erase outside.
      if (!edit.erase) withFeatures((part) => part.widen?.(edit, box));
    } catch (error) {
      // Nothing has been painted yet, and `edit.box` is still null, so `end` adds no undo step.
      tellIncomplete(error);
      return;
    }
    const { ctx, shift: { x: left, y: top } = NOWHERE } = edit;
    const isLocked = edit.layer.alphaLock && !edit.erase;
    for (const piece of pieces) {
      const { x, y, after } = piece;
      const before = piece.before ?? ctx.getImageData(x - left, y - top, after.width, after.height);
      if (isLocked) keepAlpha(after.data, before.data);
      // Remember the old pixels for undo. If the drawing was enlarged (`shift` is set), undo keeps its whole old
      // bitmap instead.
      if (!edit.shift) edit.under.change(x, y, before, after);
      ctx.putImageData(after, x - left, y - top);
      if (!piece.before) discard(before);
    }
    edit.box = { x0: box.x0 - left, y0: box.y0 - top, x1: box.x1 - left, y1: box.y1 - top };
  },

  missed({ layer, shift, under }) {
    if (shift || under.changed.length) return false;
    UI.toast(`Lớp vẽ "${layer.name}" không có nét ở đây. Muốn sửa lớp khác, hãy chỉ chọn lớp đó.`, "warn");
    return true;
  },

  grow(edit, x, y, r) {
    edit.box = union(edit.box, around(x, y, r));
  },

  reset({ ctx, snap }) {
    if (!snap) return;
    ctx.save();
    ctx.resetTransform();
    ctx.globalAlpha = 1;
    ctx.globalCompositeOperation = "copy";
    ctx.drawImage(snap, 0, 0);
    ctx.restore();
  },

  end(edit, label) {
    const { layer, canvas, snap } = edit;
    currentEdit = null;
    const box = undone(edit.box, canvas);
    if (!box) {
      Draw.cancelGrow(layer);
      return null;
    }
    let step: HistoryEntry;
    try {
      step = stepOf(edit, box, label);
    } catch (error) {
      tellIncomplete(error);
      return null;
    }
    History.push(step);
    // The changed part of the layer's bitmap; undefined if any pixel may have changed. Usually, it is the rectangle of
    // the undo step (`rect`), which is missing if the edit has changed the bitmap's size.
    const changedBox = step.rect ? boxAt(step.rect) : (!snap && edit.box) || undefined;
    // If an edit has no copy of the old bitmap (`snap`), its tool has already drawn the stroke on the screen. The
    // viewer then needs no new frame, unless the bitmap's size has changed.
    if (!snap && step.rect) App.emit("layer:pixels", { id: layer.id, box: changedBox });
    else pixelsChanged(layer, changedBox);
    return step;
  },

  cancelGrow(layer) {
    currentEdit = null;
    paintHooks.each((part) => part.cancel?.(layer));
  },

  keepAlpha({ ctx, snap }, x, y, w, h) {
    if (!snap) return;
    const image = ctx.getImageData(x, y, w, h);
    keepAlpha(image.data, penOf(snap).getImageData(x, y, w, h).data);
    ctx.putImageData(image, x, y);
  },

  pixelsChanged,
} satisfies Partial<DrawApi>;

// A drawing's saved picture may finish loading during a stroke. The old pixels that were stored for undo lack this
// picture, so discard them.
App.on("layer:pixels", ({ id }) => {
  if (id === currentEdit?.layer.id) currentEdit.under.forget();
});

// End an unfinished brush stroke before another edit begins. The undo step of that edit would otherwise contain half
// of the stroke.
commitWorks.add({
  id: "drawing",
  finish: () => Draw.finish(),
  isUnderWay: () => currentEdit !== null,
});
