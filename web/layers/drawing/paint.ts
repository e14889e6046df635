import { App } from "../../core/app";
import { type Bitmap, discard, paintedBox, penOf, settle } from "../../core/bitmap";
import { around, type Box, boxAt, union, wholePixels, wholeWithin } from "../../core/box";
import type { Point } from "../../core/geometry";
import type { Layer, LayerRuntime } from "../../core/records";
import { bitmapInMemory, bitmapSize, packedOf, readBitmap } from "../../core/resting";
import { Engine } from "../../engine/playback/api";
import { History } from "../../model/history/api";
import { Project } from "../../model/project/api";
import { Draw, type DrawApi } from "./api";
import { Part } from "./part";
import { partOf } from "./rest/pictures";
import { stripsOf } from "./strips";

/** Cached bounding box of the painted pixels in a bitmap. */
interface Paint {
  /** Box that contains all painted pixels; null if the bitmap is empty. */
  box: Box | null;
  /**
   * Whether `box` fits the painted pixels exactly. False after a stroke: a stroke only enlarges the box, because
   * searching for the exact edges would take longer than the stroke.
   */
  isExact: boolean;
  /** Draws the painted part of the bitmap faster than the whole bitmap. Undefined until the layer is drawn. */
  part?: Part;
}

/**
 * Bounding box of the painted pixels in each bitmap. Layers can't be the keys, because a layer may get another bitmap
 * while the user paints.
 */
const paintByBitmap = new WeakMap<Bitmap, Paint>();

function paintIn(bitmap: Bitmap, { x0, y0, x1, y1 }: Box): Box | null {
  const image = penOf(bitmap).getImageData(x0, y0, x1 - x0, y1 - y0);
  const found = paintedBox(image);
  discard(image);
  return found && { x0: x0 + found.x0, y0: y0 + found.y0, x1: x0 + found.x1, y1: y0 + found.y1 };
}

/**
 * Number of rows or columns that are read at once. Reading a large bitmap as a whole would take much longer, because
 * of the memory for its pixels.
 */
const STRIP_SIZE = 32;
const SIDES = [
  ["y0", "y1", 1],
  ["y1", "y0", -1],
  ["x0", "x1", 1],
  ["x1", "x0", -1],
] as const;

/**
 * Finds the bounding box of all painted pixels by searching from each side inwards. In a full drawing, only few
 * pixels must be read.
 */
function findPaintBox(bitmap: Bitmap, within: Box | null): Box | null {
  const remaining = wholePixels(within, bitmap.width, bitmap.height, 0);
  if (!remaining) return null;
  for (const [nearSide, farSide, direction] of SIDES) {
    for (let found: Box | null = null; !found; ) {
      const depth = Math.min(STRIP_SIZE, direction * (remaining[farSide] - remaining[nearSide]));
      if (!depth) return null;
      const inner = remaining[nearSide] + direction * depth;
      found = paintIn(bitmap, { ...remaining, [farSide]: inner });
      remaining[nearSide] = found ? found[nearSide] : inner;
    }
  }
  return remaining;
}

/**
 * Returns the cached box around a bitmap's painted pixels, or searches for it. The bitmap must not be changing. With
 * `isExact`, the box must fit the painted pixels exactly.
 */
function paintOn(bitmap: Bitmap, isExact: boolean): Paint {
  const paint = paintByBitmap.get(bitmap);
  if (paint && (paint.isExact || !isExact)) return paint;
  const { width, height } = bitmap;
  const box = findPaintBox(bitmap, paint ? paint.box : { x0: 0, y0: 0, x1: width, y1: height });
  paint?.part?.free();
  const found = { box, isExact: true };
  paintByBitmap.set(bitmap, found);
  return found;
}

/** Whether the user is painting on the layer. */
export const isChanging = (layer: Layer): boolean =>
  Draw.isOpen(layer) || Boolean(layer.rt.stroke && !layer.rt.stroke.done);

/**
 * Returns the part of a layer's bitmap that must be drawn; null if the bitmap is empty, undefined if it is being
 * changed and must be drawn as a whole.
 */
export function shownPart(layer: Layer): Part | null | undefined {
  const size = bitmapSize(layer.rt);
  if (!size?.width || !size.height || isChanging(layer)) return undefined;
  const packed = packedOf(layer.rt);
  if (packed) return partOf(packed);
  const bitmap = readBitmap(layer.rt)!;
  // For playback and export, find the exact bounding box of the painted pixels. An unnecessarily large box would make
  // every frame slower.
  const paint = paintOn(bitmap, Engine.playing || Engine.exporting);
  if (!wholePixels(paint.box, bitmap.width, bitmap.height)) return null;
  paint.part ??= new Part(bitmap, paint.box!);
  return paint.part;
}

/**
 * Returns the box of the layer's bitmap that must be drawn; null if the bitmap is empty, undefined if it is being
 * changed and must be drawn as a whole.
 */
export function shownBox(layer: Layer): Box | null | undefined {
  const part = shownPart(layer);
  return part ? part.box : part;
}

/**
 * Updates the cached bounding box of a bitmap's painted pixels after a change. `box` contains the changed pixels;
 * omit it if any pixel may have changed.
 */
export function paintChanged(bitmap: Bitmap | undefined, box?: Box): void {
  const paint = bitmap && paintByBitmap.get(bitmap);
  if (!paint) return;
  paint.part?.free();
  if (box) paintByBitmap.set(bitmap, { box: union(paint.box, box), isExact: false });
  else paintByBitmap.delete(bitmap);
}

/**
 * For each bitmap, a box around its painted pixels is cached; `isExact` tells whether the box fits exactly. Call this
 * after copying pixels from one bitmap to another, to copy the box too. (x, y) is the place of the original's top
 * left corner in the copy.
 */
export function copyCachedPaintBox(from: Bitmap, to: Bitmap, x = 0, y = 0): void {
  const paint = paintByBitmap.get(from);
  if (!paint) return;
  const { box, isExact } = paint;
  paintByBitmap.set(to, {
    box: box && { x0: box.x0 + x, y0: box.y0 + y, x1: box.x1 + x, y1: box.y1 + y },
    isExact,
  });
}

/**
 * Stores that all painted pixels of a bitmap are inside `box`, so that no search is needed. The box may be larger
 * than necessary.
 */
export const paintedOnlyIn = (bitmap: Bitmap, box: Box | null): void =>
  void paintByBitmap.set(bitmap, { box, isExact: false });

/**
 * Returns a box that contains all painted pixels, but may be larger than necessary. Finding the exact box would take
 * longer.
 */
export const paintWithin = (bitmap: Bitmap): Box | null => paintOn(bitmap, false).box;

/**
 * Whether the drawing has painted pixels in a circle around a point of its bitmap. Only reads pixels in the circle, and
 * none if the circle is beside everything painted.
 */
export function hasPaintNear(layer: Layer, { x, y }: Point, radius: number): boolean {
  const { width, height } = bitmapSize(layer.rt) ?? { width: 0, height: 0 };
  const painted = shownBox(layer);
  const limits = painted === undefined ? { x0: 0, y0: 0, x1: width, y1: height } : painted;
  const near = limits && wholeWithin(around(x, y, radius), limits, 0);
  if (!near) return false;
  for (const { x: left, y: top, image } of stripsOf(readBitmap(layer.rt)!, near)) {
    for (let row = 0; row < image.height; row++) {
      const dy = Math.max(y - top - row - 1, 0, top + row - y);
      // Half the width of the circle in this row of pixels.
      const half = Math.sqrt(Math.max(0, radius ** 2 - dy ** 2));
      const end = Math.min(image.width, Math.ceil(x + half) - left);
      for (let column = Math.max(0, Math.floor(x - half) - left); column < end; column++)
        if (image.data[4 * (row * image.width + column) + 3]) return true;
    }
  }
  return false;
}

/** Copies the painted part of a bitmap to an empty one of the same size. */
export function copyPaint(from: Bitmap, to: Bitmap): void {
  const box = paintByBitmap.get(from)?.box;
  const { x0, y0, x1, y1 } = box ?? { x0: 0, y0: 0, x1: from.width, y1: from.height };
  const pen = penOf(to);
  pen.save();
  pen.beginPath();
  pen.rect(x0, y0, x1 - x0, y1 - y0);
  pen.clip();
  if (box !== null) pen.drawImage(from, 0, 0);
  pen.restore();
  settle(to);
  copyCachedPaintBox(from, to);
}

/**
 * Finds the painted area of a picture that has just been loaded, so that the first frame isn't delayed by the search.
 */
export function findPaint(rt: LayerRuntime): void {
  const bitmap = packedOf(rt) ? null : readBitmap(rt);
  if (bitmap) paintOn(bitmap, true);
}

function changed(layerId: string, box?: Box): void {
  for (const { id, rt } of Project.allLayers()) if (id === layerId) paintChanged(bitmapInMemory(rt), box);
}

App.on("layer:pixels", ({ id, box }) => changed(id, box));
App.on("history:changed", () => {
  // Some edits change a drawing without emitting "layer:pixels". Update the cached bounding box after these edits
  // too.
  const { pixLayer, rect } = History.undoStack.at(-1) ?? {};
  if (!pixLayer) return;
  changed(pixLayer, rect && boxAt(rect));
});

export const painted = {
  painted(layer) {
    const { width, height } = bitmapSize(layer.rt) ?? {};
    if (!width || !height) return null;
    // While the user paints, the bitmap also contains pixels of the unfinished stroke, which may still be cancelled.
    // So search the bitmap now, and don't cache the box that is found.
    if (isChanging(layer))
      return findPaintBox(readBitmap(layer.rt)!, { x0: 0, y0: 0, x1: width, y1: height });
    const packed = packedOf(layer.rt);
    return packed ? packed.box : paintOn(readBitmap(layer.rt)!, true).box;
  },
} satisfies Partial<DrawApi>;
