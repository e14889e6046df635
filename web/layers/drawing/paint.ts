import { App } from "../../core/app";
import { type Bitmap, cropOf, paintedBox, penOf } from "../../core/bitmap";
import { type Box, boxAt, union, wholePixels } from "../../core/box";
import type { Layer } from "../../core/records";
import { Engine } from "../../engine/playback/api";
import { History } from "../../model/history/api";
import { Project } from "../../model/project/api";
import { Draw, type DrawApi } from "./api";

/** What is known of the paint on a bitmap. */
interface Paint {
  /** All of it lies in there; null: nothing is painted. */
  box: Box | null;
  /** The box lies close around it. Strokes only widen it: to look for its edges takes longer than they do. */
  close: boolean;
  /** The only part that has to be drawn, with some room around; null where that is all or nothing. */
  part?: PaintedPart | null;
}

export interface PaintedPart {
  picture: Bitmap;
  /** Where it lies in the layer's bitmap. */
  box: Box;
}

/** Smooth edges need clear pixels beside them, and a reduced picture the same ones as that of the whole bitmap. */
const RIM = 2;
const STEP = 16;
/** A part that takes more of the bitmap is not worth a bitmap of its own. */
const WORTH = 0.7;

/** By the bitmap: a layer may get another one for the time of an edit. */
const known = new WeakMap<Bitmap, Paint>();

const areaOf = ({ x0, y0, x1, y1 }: Box): number => (x1 - x0) * (y1 - y0);

function search(bitmap: Bitmap, within: Box | null): Box | null {
  const region = wholePixels(within, bitmap.width, bitmap.height, 0);
  if (!region) return null;
  const { x0, y0, x1, y1 } = region;
  const found = paintedBox(penOf(bitmap).getImageData(x0, y0, x1 - x0, y1 - y0));
  return found && { x0: x0 + found.x0, y0: y0 + found.y0, x1: x0 + found.x1, y1: y0 + found.y1 };
}

/** What is known of a bitmap whose pixels are final for now; `close`: its edges matter. */
function paintOn(bitmap: Bitmap, close: boolean): Paint {
  const paint = known.get(bitmap);
  if (paint && (paint.close || !close)) return paint;
  const { width, height } = bitmap;
  const box = search(bitmap, paint ? paint.box : { x0: 0, y0: 0, x1: width, y1: height });
  const found = { box, close: true };
  known.set(bitmap, found);
  return found;
}

function partOf(bitmap: Bitmap, box: Box | null): PaintedPart | null {
  const room = wholePixels(box, bitmap.width, bitmap.height, RIM);
  if (!room) return null;
  const part = {
    x0: Math.floor(room.x0 / STEP) * STEP,
    y0: Math.floor(room.y0 / STEP) * STEP,
    x1: Math.min(bitmap.width, Math.ceil(room.x1 / STEP) * STEP),
    y1: Math.min(bitmap.height, Math.ceil(room.y1 / STEP) * STEP),
  };
  if (areaOf(part) > WORTH * bitmap.width * bitmap.height) return null;
  const { x0, y0, x1, y1 } = part;
  return { picture: cropOf(bitmap, x0, y0, x1 - x0, y1 - y0), box: part };
}

const isChanging = (layer: Layer): boolean =>
  Draw.isOpen(layer) || Boolean(layer.rt.stroke && !layer.rt.stroke.done);

/** What to draw of a layer's bitmap; null: nothing, undefined: all of it. */
export function shownPart(layer: Layer): PaintedPart | null | undefined {
  const { canvas } = layer.rt;
  if (!canvas?.width || !canvas.height || isChanging(layer)) return undefined;
  // Sheets that were emptied and painted on anew would stay slow for ever.
  const paint = paintOn(canvas, Engine.playing || Engine.exporting);
  if (!paint.box) return null;
  if (paint.part === undefined) paint.part = partOf(canvas, paint.box);
  return paint.part ?? undefined;
}

/** The pixels of a bitmap have changed, in the box or anywhere. */
export function paintChanged(bitmap: Bitmap | undefined, box?: Box): void {
  const paint = bitmap && known.get(bitmap);
  if (!paint) return;
  if (box) known.set(bitmap, { box: union(paint.box, box), close: false });
  else known.delete(bitmap);
}

/** A copy is painted where its original is. */
export function paintCopied(from: Bitmap, to: Bitmap): void {
  const paint = known.get(from);
  if (paint) known.set(to, { box: paint.box, close: paint.close });
}

/** Looks at a picture that has just arrived, before anybody waits for a frame. */
export const findPaint = (bitmap: Bitmap): void => void paintOn(bitmap, true);

function changed(layerId: string, box?: Box): void {
  for (const { id, rt } of Project.allLayers()) if (id === layerId) paintChanged(rt.canvas, box);
}

App.on("layer:pixels", ({ id, box }) => changed(id, box));
App.on("history:changed", () => {
  // Painting that can be undone has changed pixels, whether it says so or not.
  const { pixLayer, rect } = History.undoStack.at(-1) ?? {};
  if (!pixLayer) return;
  changed(pixLayer, rect && boxAt(rect));
});

export const painted = {
  painted({ rt: { canvas } }) {
    return canvas?.width && canvas.height ? paintOn(canvas, true).box : null;
  },
} satisfies Partial<DrawApi>;
