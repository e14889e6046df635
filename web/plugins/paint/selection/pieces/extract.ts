import { App } from "../../../../core/app";
import { type Bitmap, cropOf, penOf, safeBitmap } from "../../../../core/bitmap";
import { type Box, wholePixels, wholeWithin } from "../../../../core/box";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Draw, type DrawingData, type PaintPiece } from "../../../../layers/drawing/api";
import { paintedOnlyIn, paintWithin } from "../../../../layers/drawing/paint";
import { stripsOf } from "../../../../layers/drawing/strips";
import { UI } from "../../../../ui/api";
import { type PixelExtraction, PixelSel, type PixelSelection, type SelectedPart } from "../../selection-api";
import { pixelsOf } from "../source";
import { atShownSize } from "./enlarge";
import { followPlayhead } from "./follow";

/** Returns how many pixels beyond its edge a selection changes when the edge is softened. */
const marginFor = (feather: number): number => (feather ? Math.ceil(feather * 1.5) + 1 : 0);

/**
 * Draws the part of the selection inside a box as a picture. The red value of each pixel tells how strongly the pixel
 * is selected. Pixels outside the layer's picture are transparent, also those in the empty border around a photo that
 * was converted into a drawing.
 */
function selectionPicture(layer: Layer, { mask, w, h }: PixelSelection, { x0, y0, x1, y1 }: Box): ImageData {
  const [left, top, width, height] = (layer.data as Partial<DrawingData>).imgRect ?? [0, 0, w, h];
  const isInPhoto = (x: number, y: number) => x >= left && y >= top && x < left + width && y < top + height;
  const image = penOf(pixelsOf(layer, { w, h })!).getImageData(x0, y0, x1 - x0, y1 - y0);
  const pixels = new Uint32Array(image.data.buffer);
  for (let y = Math.max(0, y0); y < Math.min(h, y1); y++) {
    let at = (y - y0) * image.width + Math.max(0, -x0);
    for (let x = Math.max(0, x0); x < Math.min(w, x1); x++, at++) {
      const isInPicture = isInPhoto(x, y) || pixels[at]! >>> 24;
      pixels[at] = isInPicture ? 0xff000000 | mask[y * w + x]! : 0;
    }
  }
  return image;
}

/**
 * Returns the part of the selection mask inside a box, with a soft edge. Blurring mixes each pixel with its neighbours,
 * but leaves out transparent ones. Otherwise the selection would fade along the edges of a photo, where it needs no
 * soft edge.
 */
function softened(layer: Layer, selection: PixelSelection, box: Box, feather: number): Uint8Array {
  const { x0, y0, x1, y1 } = box;
  const sigma = feather / 2;
  const margin = marginFor(feather);
  const boxWithMargin = { x0: x0 - margin, y0: y0 - margin, x1: x1 + margin, y1: y1 + margin };
  const image = selectionPicture(layer, selection, boxWithMargin);
  const sharpMask = safeBitmap(image.width, image.height);
  penOf(sharpMask).putImageData(image, 0, 0);
  let blurredMask = safeBitmap(image.width, image.height);
  if (util.canvasFilterOK) {
    const pen = penOf(blurredMask);
    pen.filter = `blur(${sigma}px)`;
    pen.drawImage(sharpMask, 0, 0);
  } else blurredMask = cropOf(util.blurCanvas(sharpMask, sigma));
  const [width, height] = [x1 - x0, y1 - y0];
  const { data } = penOf(blurredMask).getImageData(margin, margin, width, height);
  const mask = new Uint8Array(width * height);
  for (let y = 0, at = 0; y < height; y++) {
    const from = (y0 + y) * selection.w + x0;
    // A single selected dot vanishes when it is blurred, so it keeps its original value.
    for (let x = 0; x < width; x++, at++)
      mask[at] = data[4 * at + 3] ? data[4 * at]! : selection.mask[from + x]!;
  }
  return mask;
}

/**
 * Keeps only the selected pixels, or only the unselected ones if `selected` is false, by reducing the alpha of all
 * others. The image begins at (left, top) in the layer's bitmap.
 */
function keepPart(
  { data, width, height }: ImageData,
  left: number,
  top: number,
  { mask, frame }: SelectedPart,
  selected: boolean,
): void {
  const pixels = new Uint32Array(data.buffer);
  for (let y = 0, at = 0; y < height; y++) {
    let from = (top + y - frame.y) * frame.w + left - frame.x;
    for (let x = 0; x < width; x++, at++, from++) {
      const share = selected ? mask[from]! : 255 - mask[from]!;
      if (share === 255 || !pixels[at]) continue;
      const alpha = Math.round(((pixels[at]! >>> 24) * share) / 255);
      pixels[at] = alpha && (alpha << 24) | (pixels[at]! & 0xffffff);
    }
  }
}

/**
 * Returns the part of the layer's bitmap that may contain selected pixels. The empty border of a drawing is left out.
 */
const boxWithSelection = (pixels: Bitmap, { layer, bx, by, bw, bh }: SelectedPart) =>
  wholeWithin(
    layer.type === "drawing" ? paintWithin(pixels) : { x0: bx, y0: by, x1: bx + bw, y1: by + bh },
    { x0: bx, y0: by, x1: bx + bw, y1: by + bh },
    0,
  );

/**
 * Yields the picture of the layer in strips. If `selected` is true, the strips only contain the selected pixels,
 * otherwise only the unselected ones.
 */
export function* dividedPieces(
  pixels: Bitmap,
  extraction: SelectedPart,
  selected: boolean,
): Generator<PaintPiece> {
  const box = boxWithSelection(pixels, extraction);
  if (!box) return;
  for (const { x, y, image } of stripsOf(pixels, box)) {
    keepPart(image, x, y, extraction, selected);
    yield { x, y, after: image };
  }
}

/**
 * Returns the selected pixels with the soft edge that the user has set. If no pixels can be used, tells the user why
 * and returns null.
 */
export function selectedPart(): SelectedPart | null {
  Draw.finish();
  followPlayhead();
  const selected = { selection: PixelSel.get()!, layer: PixelSel.layer()! };
  if (!selected.selection || !selected.layer) return null;
  if (!pixelsOf(selected.layer, selected.selection)) {
    UI.toast("Ảnh của lớp chưa sẵn sàng", "warn");
    return null;
  }
  const { layer, selection } = atShownSize(selected);
  const { w, h, bbox } = selection;
  const feather = Math.max(0, Number(App.state.toolOpts.selFeather) || 0);
  const box = wholePixels(bbox, w, h, marginFor(feather));
  if (!box) return null;
  const [bx, by, bw, bh] = [box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0];
  const part = { layer, bx, by, bw, bh };
  if (!feather) return { ...part, mask: selection.mask, frame: { x: 0, y: 0, w } };
  return {
    ...part,
    mask: softened(layer, selection, box, feather),
    frame: { x: bx, y: by, w: bw },
  };
}

/** Copies the selected pixels into a new bitmap. Returns null if no pixels can be copied. */
export function extract(): PixelExtraction | null {
  const part = selectedPart();
  const pixels = part && pixelsOf(part.layer, PixelSel.get()!);
  if (!pixels) return null;
  const { bx, by, bw, bh } = part;
  const canvas = safeBitmap(bw, bh);
  for (const { x, y, after } of dividedPieces(pixels, part, true)) {
    penOf(canvas).putImageData(after, x - bx, y - by);
  }
  const copiedBox = boxWithSelection(pixels, part);
  paintedOnlyIn(
    canvas,
    copiedBox && {
      x0: copiedBox.x0 - bx,
      y0: copiedBox.y0 - by,
      x1: copiedBox.x1 - bx,
      y1: copiedBox.y1 - by,
    },
  );
  return { ...part, canvas };
}
