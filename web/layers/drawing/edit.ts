import { App } from "../../core/app";
import { type Bitmap, cropOf, penOf, settle } from "../../core/bitmap";
import { around, type Box, boxAt, union, wholePixels } from "../../core/box";
import type { Point } from "../../core/geometry";
import type { Layer } from "../../core/records";
import { spares } from "../../core/spares";
import { commitWorks, History } from "../../model/history/api";
import { Draw, type DrawApi, strokeParts } from "./api";
import { keepAlpha } from "./keep-alpha";
import { pixelsChanged } from "./picture";

/** Undo takes a little more than the tools say they have touched: the soft edge of what they drew. */
const MARGIN = 2;
const TOP_LEFT: Point = { x: 0, y: 0 };

/** The drawing on which an edit has begun and not ended. */
let open: Layer | null = null;

function copyOf(canvas: Bitmap): Bitmap {
  const copy = spares.lend(canvas.width, canvas.height);
  const pen = penOf(copy);
  pen.globalCompositeOperation = "copy";
  pen.drawImage(canvas, 0, 0);
  pen.globalCompositeOperation = "source-over";
  return settle(copy);
}

const crop = (source: Bitmap, { x0, y0, x1, y1 }: Box, at: Point = TOP_LEFT): Bitmap =>
  cropOf(source, x0 - at.x, y0 - at.y, x1 - x0, y1 - y0);

const undone = (box: Box | null, { width, height }: Bitmap) => wholePixels(box, width, height, MARGIN);

export const edits = {
  isOpen: ({ id }) => id === open?.id,

  begin(layer, options = {}) {
    Draw.cancelGrow(layer);
    strokeParts.each((part) => part.begin?.(layer, options));
    open = layer;
    const canvas = layer.rt.canvas!;
    const snap = options.late ? canvas : copyOf(canvas);
    return { layer, canvas, ctx: penOf(canvas), snap, snapAt: TOP_LEFT, box: null, erase: false };
  },

  keep(edit, box) {
    const whole = undone(box, edit.canvas);
    if (!whole) return;
    edit.snap = crop(edit.canvas, whole);
    edit.snapAt = { x: whole.x0, y: whole.y0 };
  },

  grow(edit, x, y, r) {
    edit.box = union(edit.box, around(x, y, r));
  },

  reset({ ctx, canvas, snap, snapAt: { x, y } }) {
    if (snap === canvas) return;
    ctx.save();
    ctx.resetTransform();
    ctx.globalAlpha = 1;
    ctx.globalCompositeOperation = "source-over";
    ctx.clearRect(x, y, snap.width, snap.height);
    ctx.drawImage(snap, x, y);
    ctx.restore();
  },

  end(edit, label) {
    const { layer, canvas, snap, snapAt } = edit;
    open = null;
    const box = undone(edit.box, canvas);
    if (!box) {
      Draw.cancelGrow(layer);
      return null;
    }
    const rect = { x: box.x0, y: box.y0, w: box.x1 - box.x0, h: box.y1 - box.y0 };
    if (layer.alphaLock && !edit.erase) Draw.keepAlpha(edit, rect.x, rect.y, rect.w, rect.h);
    const before = snap.width === rect.w && snap.height === rect.h ? snap : crop(snap, box, snapAt);
    let step = History.pixelStep(layer.id, rect, before, crop(canvas, box), label);
    strokeParts.each((part) => {
      step = part.end?.(edit, step) ?? step;
    });
    if (before !== snap) spares.giveBack(snap);
    History.push(step);
    pixelsChanged(layer, step.rect && boxAt(step.rect));
    return step;
  },

  cancelGrow(layer) {
    open = null;
    strokeParts.each((part) => part.cancel?.(layer));
  },

  keepAlpha({ ctx, snap, snapAt }, x, y, w, h) {
    const image = ctx.getImageData(x, y, w, h);
    keepAlpha(image.data, penOf(snap).getImageData(x - snapAt.x, y - snapAt.y, w, h).data);
    ctx.putImageData(image, x, y);
  },

  pixelsChanged,
} satisfies Partial<DrawApi>;

// The undo step of another edit would hold what a stroke has changed until then, and bring it back half.
commitWorks.add({
  id: "drawing",
  finish() {
    if (!open) return;
    App.emit("drag:interrupt");
    if (open) Draw.cancelGrow(open);
  },
});
