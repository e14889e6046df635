import { App } from "../../../../core/app";
import { type Bitmap, cropOf, newBitmap, penOf } from "../../../../core/bitmap";
import { type Box, wholePixels } from "../../../../core/box";
import { util } from "../../../../core/util";
import { UI } from "../../../../ui/api";
import { type PixelExtraction, PixelSel, type PixelSelection } from "../../selection-api";
import { pixelsOf } from "../source";

/** The selected part of each pixel in the box, as the alpha of a white picture. */
function maskPicture({ mask, w }: PixelSelection, { x0, y0, x1, y1 }: Box): Bitmap {
  const picture = newBitmap(x1 - x0, y1 - y0);
  const image = new ImageData(picture.width, picture.height);
  const pixels = new Uint32Array(image.data.buffer);
  for (let y = y0, to = 0; y < y1; y++) {
    for (let i = y * w + x0; i < y * w + x1; i++) pixels[to++] = ((mask[i]! << 24) | 0xffffff) >>> 0;
  }
  penOf(picture).putImageData(image, 0, 0);
  return picture;
}

function softened(mask: Bitmap, feather: number): Bitmap {
  const sigma = feather / 2;
  const { width, height } = mask;
  if (!util.canvasFilterOK) return cropOf(util.blurCanvas(mask, sigma));
  const soft = newBitmap(width, height);
  const pen = penOf(soft);
  pen.filter = `blur(${sigma}px)`;
  pen.drawImage(mask, 0, 0);
  pen.filter = "none";
  return soft;
}

/** Leaves of a picture what the mask covers ("destination-in"), or takes that away ("destination-out"). */
export function applyMask(
  picture: Bitmap,
  { mask, bx, by }: Pick<PixelExtraction, "mask" | "bx" | "by">,
  how: "destination-in" | "destination-out",
): void {
  const pen = penOf(picture);
  pen.save();
  pen.resetTransform();
  pen.globalAlpha = 1;
  pen.globalCompositeOperation = how;
  pen.drawImage(mask, bx, by);
  pen.restore();
}

/** The selected pixels as they are now, with the soft edge that the options ask for; the user learns why there are none. */
export function extract(): PixelExtraction | null {
  const selection = PixelSel.get();
  const layer = PixelSel.layer();
  if (!selection || !layer) return null;
  const { w, h, bbox } = selection;
  const pixels = pixelsOf(layer, selection);
  if (!pixels) {
    UI.toast("Ảnh của lớp chưa sẵn sàng", "warn");
    return null;
  }
  const feather = Math.max(0, Number(App.state.toolOpts.selFeather) || 0);
  const box = wholePixels(bbox, w, h, feather ? Math.ceil(feather * 1.5) + 1 : 0);
  if (!box) return null;
  const hard = maskPicture(selection, box);
  const mask = feather ? softened(hard, feather) : hard;
  const [bx, by, bw, bh] = [box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0];
  const canvas = cropOf(pixels, bx, by, bw, bh);
  applyMask(canvas, { mask, bx: 0, by: 0 }, "destination-in");
  return { layer, canvas, mask, bx, by, bw, bh };
}
