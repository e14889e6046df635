import { type Bitmap, cropOf, penOf } from "../../core/bitmap";
import { around, type Box, union, wholePixels } from "../../core/box";
import { OrderedList } from "../../core/ordered";
import { spares } from "../../core/spares";
import { History } from "../../model/history/api";
import { Draw, type DrawApi, type PaintPart } from "./api";
import { keepAlpha } from "./keep-alpha";
import { pixelsChanged } from "./picture";

/** Undo takes a little more than the tools say they have touched: the soft edge of what they drew. */
const MARGIN = 2;

function copyOf(canvas: Bitmap): Bitmap {
  const copy = spares.lend(canvas.width, canvas.height);
  const pen = penOf(copy);
  pen.globalCompositeOperation = "copy";
  pen.drawImage(canvas, 0, 0);
  pen.globalCompositeOperation = "source-over";
  return copy;
}

const crop = (source: Bitmap, { x0, y0, x1, y1 }: Box): Bitmap => cropOf(source, x0, y0, x1 - x0, y1 - y0);

export const edits = {
  parts: new OrderedList<PaintPart>("Phần của nét vẽ"),

  begin(layer, options = {}) {
    Draw.cancelGrow(layer);
    Draw.parts.each((part) => part.begin?.(layer, options));
    const canvas = layer.rt.canvas!;
    return { layer, canvas, ctx: penOf(canvas), snap: copyOf(canvas), box: null, erase: false };
  },

  grow(edit, x, y, r) {
    edit.box = union(edit.box, around(x, y, r));
  },

  reset({ ctx, snap }) {
    ctx.save();
    ctx.resetTransform();
    ctx.globalAlpha = 1;
    ctx.globalCompositeOperation = "copy";
    ctx.drawImage(snap, 0, 0);
    ctx.restore();
  },

  end(edit, label) {
    const { layer, canvas, snap } = edit;
    const box = wholePixels(edit.box, canvas.width, canvas.height, MARGIN);
    if (!box) {
      Draw.cancelGrow(layer);
      return null;
    }
    const rect = { x: box.x0, y: box.y0, w: box.x1 - box.x0, h: box.y1 - box.y0 };
    if (layer.alphaLock && !edit.erase) Draw.keepAlpha(edit, rect.x, rect.y, rect.w, rect.h);
    let step = History.pixelStep(layer.id, rect, crop(snap, box), crop(canvas, box), label);
    Draw.parts.each((part) => {
      step = part.end?.(edit, step) ?? step;
    });
    spares.giveBack(snap);
    History.push(step);
    pixelsChanged(layer);
    return step;
  },

  cancelGrow(layer) {
    Draw.parts.each((part) => part.cancel?.(layer));
  },

  keepAlpha({ ctx, snap }, x, y, w, h) {
    const image = ctx.getImageData(x, y, w, h);
    keepAlpha(image.data, penOf(snap).getImageData(x, y, w, h).data);
    ctx.putImageData(image, x, y);
  },

  pixelsChanged,
} satisfies Partial<DrawApi>;
