import { App } from "../../../../core/app";
import { newBitmap, penOf, safeBitmap } from "../../../../core/bitmap";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { toDrawing } from "../../../../layers/drawing/convert";
import { enlargedCopy } from "../../../../layers/drawing/vector";
import type { PixelSelection } from "../../selection-api";
import { boxIn } from "../masks/mask";
import { pictureOf } from "../source";

interface Selected {
  layer: Layer;
  selection: PixelSelection;
}

/**
 * Enlarges a selection mask for a picture of another size. The edges become smooth instead of showing large pixels, but
 * aren't blurred.
 */
function enlargedMask({ mask, w, h }: PixelSelection, width: number, height: number): Uint8Array {
  const image = new ImageData(w, h);
  for (let i = 0; i < mask.length; i++) image.data[4 * i + 3] = mask[i]!;
  const small = newBitmap(w, h);
  penOf(small).putImageData(image, 0, 0);
  const pen = penOf(safeBitmap(width, height));
  pen.imageSmoothingQuality = "high";
  pen.drawImage(small, 0, 0, width, height);
  const { data } = pen.getImageData(0, 0, width, height);
  const contrast = width / w;
  return Uint8Array.from({ length: width * height }, (_, i) =>
    util.clamp(127.5 + (data[4 * i + 3]! - 127.5) * contrast, 0, 255),
  );
}

/**
 * Pixels of a small vector graphic would look coarse where the graphic is shown large. For such a layer, returns a
 * temporary copy that is drawn in the shown size, with the selection enlarged to match. Returns all other selections
 * unchanged.
 */
export function atShownSize(selected: Selected): Selected {
  const { layer, selection } = selected;
  const picture = layer.type === "image" ? pictureOf(layer) : null;
  const enlarged = picture && enlargedCopy(layer, selection, App.state.time);
  if (!enlarged) return selected;
  const { copy, factor } = enlarged;
  const [w, h] = [Math.round(selection.w * factor), Math.round(selection.h * factor)];
  const canvas = safeBitmap(w, h);
  penOf(canvas).drawImage(picture, 0, 0, w, h);
  toDrawing(copy, canvas, [0, 0, w, h]);
  const mask = enlargedMask(selection, w, h);
  const bbox = boxIn(mask, w, { x0: 0, y0: 0, x1: w, y1: h });
  return bbox ? { layer: copy, selection: { ...selection, w, h, mask, bbox } } : selected;
}
