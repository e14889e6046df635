import { type Bitmap, newBitmap, type Pen, penOf } from "../../../core/bitmap";
import type { Box } from "../../../core/box";
import { util } from "../../../core/util";
import type { BrushParams } from "./params";
import { Random } from "./random";
import { tipImage } from "./tip-image";

type Color = readonly [r: number, g: number, b: number];

const MAX_TIPS = 60;
const TEXTURE_SIDE_PX = 128;
const MAX_TEXTURES = 12;
const GRAIN_SEED = 20260101;

const tips = new Map<string, Bitmap>();
const grains = new Map<string, Grain>();

/**
 * Fills the picture of a brush tip with the brush colour. If the picture has no transparency, dark pixels become
 * opaque and light ones transparent.
 */
function colourTip(data: Uint8ClampedArray, hasAlpha: boolean, [r, g, b]: Color): void {
  for (let i = 0; i < data.length; i += 4) {
    const dark = 255 - (0.299 * data[i]! + 0.587 * data[i + 1]! + 0.114 * data[i + 2]!);
    if (!hasAlpha) data[i + 3] = (dark * data[i + 3]!) / 255;
    data[i] = r;
    data[i + 1] = g;
    data[i + 2] = b;
  }
}

/**
 * Draws a brush tip that has the shape of an image, in the brush colour. Returns false while the image is loading.
 */
function drawTipImage(pen: Pen, tipWidth: number, data: string, color: Color): boolean {
  const { picture, ready, w, h, hasAlpha } = tipImage(data);
  if (!ready) return false;
  const k = Math.min(tipWidth / w, tipWidth / h);
  const side = tipWidth + 2;
  pen.imageSmoothingQuality = "high";
  pen.drawImage(picture, (side - w * k) / 2, (side - h * k) / 2, w * k, h * k);
  const pixels = pen.getImageData(0, 0, side, side);
  colourTip(pixels.data, hasAlpha, color);
  pen.putImageData(pixels, 0, 0);
  return true;
}

/**
 * Returns the picture that is drawn for every dab, `tipWidth` pixels wide. An empty border of one pixel keeps the
 * picture's edges smooth when it is rotated and scaled. Returns null while the picture is loading.
 */
export function tipFor(data: string, tipWidth: number, colorText: string): Bitmap | null {
  const key = [data.length, data.slice(-24), tipWidth, colorText].join("|");
  const known = tips.get(key);
  if (known) return known;
  const [r, g, b] = util.toRGBA(colorText);
  const tip = newBitmap(tipWidth + 2, tipWidth + 2);
  const pen = penOf(tip);
  if (!drawTipImage(pen, tipWidth, data, [r, g, b])) return null;
  if (tips.size > MAX_TIPS) tips.clear();
  tips.set(key, tip);
  return tip;
}

/** Returns the texture of the paper: black pixels with random transparency. */
function paperTexture(strength: number): Bitmap {
  const random = new Random(GRAIN_SEED);
  const pixels = new ImageData(TEXTURE_SIDE_PX, TEXTURE_SIDE_PX);
  for (let i = 3; i < pixels.data.length; i += 4) {
    const v = 0.7 * random.next() + 0.3 * random.next();
    pixels.data[i] = Math.round(255 * Math.max(0, Math.min(1, 1 - 1.5 * (strength / 100) * (1 - v))));
  }
  const grain = newBitmap(TEXTURE_SIDE_PX, TEXTURE_SIDE_PX);
  penOf(grain).putImageData(pixels, 0, 0);
  return grain;
}

/**
 * The paper's texture, which repeats after `side` pixels. `alpha` tells for each pixel how much of the paint stays
 * visible (0 to 255).
 */
interface Grain {
  side: number;
  alpha: Uint8Array;
}

/**
 * Returns the paper's texture at the given scale. The whole texture is scaled at once, because parts that are scaled
 * separately would leave visible seams.
 */
function grainFor(strength: number, scale: number): Grain {
  const side = Math.round(TEXTURE_SIDE_PX * scale);
  const key = `${strength}|${side}`;
  const known = grains.get(key);
  if (known) return known;
  const pen = penOf(newBitmap(side, side));
  pen.fillStyle = pen.createPattern(paperTexture(strength), "repeat")!;
  pen.scale(side / TEXTURE_SIDE_PX, side / TEXTURE_SIDE_PX);
  pen.fillRect(0, 0, TEXTURE_SIDE_PX, TEXTURE_SIDE_PX);
  const { data } = pen.getImageData(0, 0, side, side);
  const grain = { side, alpha: Uint8Array.from({ length: side * side }, (_, i) => data[4 * i + 3]!) };
  if (grains.size > MAX_TEXTURES) grains.clear();
  grains.set(key, grain);
  return grain;
}

/**
 * Applies the paper's texture to the painted pixels in one part of the bitmap. The texture has a fixed position in
 * the bitmap, so all strokes lie on the same texture.
 */
export function roughen({ data, width }: ImageData, { x0, y0, x1, y1 }: Box, p: BrushParams): void {
  const { side, alpha } = grainFor(Math.round(p.grain), p.grainScale);
  for (let y = y0; y < y1; y++) {
    const row = (y % side) * side;
    let at = 4 * (y - y0) * width + 3;
    for (let x = x0; x < x1; x++, at += 4) {
      if (data[at]) data[at] = (data[at]! * alpha[row + (x % side)]!) / 255;
    }
  }
}
