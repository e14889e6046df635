import { App } from "../../core/app";
import { type Bitmap, discard, paintedBox, penOf, settle } from "../../core/bitmap";
import { type Box, boxAt, union, wholePixels } from "../../core/box";
import type { Layer } from "../../core/records";
import { Engine } from "../../engine/playback/api";
import { History } from "../../model/history/api";
import { Project } from "../../model/project/api";
import { Draw, type DrawApi } from "./api";
import { Part } from "./part";

/** What is known of the paint on a bitmap. */
interface Paint {
  /** All of it lies in there; null: nothing is painted. */
  box: Box | null;
  /** The box lies close around it. Strokes only widen it: to look for its edges takes longer than they do. */
  close: boolean;
  part?: Part;
}

/** By the bitmap: a layer may get another one for the time of an edit. */
const known = new WeakMap<Bitmap, Paint>();

function paintIn(bitmap: Bitmap, { x0, y0, x1, y1 }: Box): Box | null {
  const image = penOf(bitmap).getImageData(x0, y0, x1 - x0, y1 - y0);
  const found = paintedBox(image);
  discard(image);
  return found && { x0: x0 + found.x0, y0: y0 + found.y0, x1: x0 + found.x1, y1: y0 + found.y1 };
}

/** Pixels that are looked at together: memory for all of a large bitmap takes longer than looking at it. */
const STRIP = 32;
const SIDES = [
  ["y0", "y1", 1],
  ["y1", "y0", -1],
  ["x0", "x1", 1],
  ["x1", "x0", -1],
] as const;

/** From each side inwards: of a full drawing little has to be read. */
function search(bitmap: Bitmap, within: Box | null): Box | null {
  const rest = wholePixels(within, bitmap.width, bitmap.height, 0);
  if (!rest) return null;
  for (const [near, far, way] of SIDES) {
    for (let found: Box | null = null; !found; ) {
      const depth = Math.min(STRIP, way * (rest[far] - rest[near]));
      if (!depth) return null;
      const inner = rest[near] + way * depth;
      found = paintIn(bitmap, { ...rest, [far]: inner });
      rest[near] = found ? found[near] : inner;
    }
  }
  return rest;
}

/** What is known of a bitmap whose pixels are final for now; `close`: its edges matter. */
function paintOn(bitmap: Bitmap, close: boolean): Paint {
  const paint = known.get(bitmap);
  if (paint && (paint.close || !close)) return paint;
  const { width, height } = bitmap;
  const box = search(bitmap, paint ? paint.box : { x0: 0, y0: 0, x1: width, y1: height });
  paint?.part?.free();
  const found = { box, close: true };
  known.set(bitmap, found);
  return found;
}

const isChanging = (layer: Layer): boolean =>
  Draw.isOpen(layer) || Boolean(layer.rt.stroke && !layer.rt.stroke.done);

/** What has to be drawn of a layer's bitmap; null: nothing, undefined: all of it, as it is being changed. */
export function shownPart(layer: Layer): Part | null | undefined {
  const { canvas } = layer.rt;
  if (!canvas?.width || !canvas.height || isChanging(layer)) return undefined;
  // Sheets that were emptied and painted on anew would stay slow for ever.
  const paint = paintOn(canvas, Engine.playing || Engine.exporting);
  if (!wholePixels(paint.box, canvas.width, canvas.height)) return null;
  paint.part ??= new Part(canvas, paint.box!);
  return paint.part;
}

/** The pixels of a bitmap have changed, in the box or anywhere. */
export function paintChanged(bitmap: Bitmap | undefined, box?: Box): void {
  const paint = bitmap && known.get(bitmap);
  if (!paint) return;
  paint.part?.free();
  if (box) known.set(bitmap, { box: union(paint.box, box), close: false });
  else known.delete(bitmap);
}

/** A copy is painted where its original is, which begins at (x, y) in it. */
export function paintCopied(from: Bitmap, to: Bitmap, x = 0, y = 0): void {
  const paint = known.get(from);
  if (!paint) return;
  const { box, close } = paint;
  known.set(to, { box: box && { x0: box.x0 + x, y0: box.y0 + y, x1: box.x1 + x, y1: box.y1 + y }, close });
}

/** Whoever fills an empty bitmap knows where. */
export const paintedOnlyIn = (bitmap: Bitmap, box: Box | null): void =>
  void known.set(bitmap, { box, close: false });

/** A box around all paint, which need not lie close: that would take longer to find. */
export const paintWithin = (bitmap: Bitmap): Box | null => paintOn(bitmap, false).box;

/** Copies the paint to an empty bitmap of the same size. */
export function copyPaint(from: Bitmap, to: Bitmap): void {
  const box = known.get(from)?.box;
  const { x0, y0, x1, y1 } = box ?? { x0: 0, y0: 0, x1: from.width, y1: from.height };
  const pen = penOf(to);
  pen.save();
  pen.beginPath();
  pen.rect(x0, y0, x1 - x0, y1 - y0);
  pen.clip();
  if (box !== null) pen.drawImage(from, 0, 0);
  pen.restore();
  settle(to);
  paintCopied(from, to);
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
  painted(layer) {
    const { canvas } = layer.rt;
    if (!canvas?.width || !canvas.height) return null;
    // What is seen now may be gone when the edit ends.
    if (isChanging(layer)) return search(canvas, { x0: 0, y0: 0, x1: canvas.width, y1: canvas.height });
    return paintOn(canvas, true).box;
  },
} satisfies Partial<DrawApi>;
