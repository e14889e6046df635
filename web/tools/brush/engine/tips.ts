import { type Bitmap, newBitmap, type Pen, penOf } from "../../../core/bitmap";
import type { Box } from "../../../core/box";
import { util } from "../../../core/util";
import type { BrushParams } from "./params";
import { Random } from "./random";
import { tipImage } from "./tip-image";

type Color = readonly [r: number, g: number, b: number];

const MOST = 60;
const GRAIN = 128;
const MOST_GRAINS = 12;
const GRAIN_SEED = 20260101;

const tips = new Map<string, Bitmap>();
const grains = new Map<string, Grain>();

/** Ink where the picture covers, or where it is dark. */
function ink(data: Uint8ClampedArray, hasAlpha: boolean, [r, g, b]: Color): void {
  for (let i = 0; i < data.length; i += 4) {
    const dark = 255 - (0.299 * data[i]! + 0.587 * data[i + 1]! + 0.114 * data[i + 2]!);
    if (!hasAlpha) data[i + 3] = (dark * data[i + 3]!) / 255;
    data[i] = r;
    data[i + 1] = g;
    data[i + 2] = b;
  }
}

/** False while the picture is still loading. */
function image(pen: Pen, res: number, data: string, color: Color): boolean {
  const { picture, ready, w, h, hasAlpha } = tipImage(data);
  if (!ready) return false;
  const k = Math.min(res / w, res / h);
  const side = res + 2;
  pen.imageSmoothingQuality = "high";
  pen.drawImage(picture, (side - w * k) / 2, (side - h * k) / 2, w * k, h * k);
  const pixels = pen.getImageData(0, 0, side, side);
  ink(pixels.data, hasAlpha, color);
  pen.putImageData(pixels, 0, 0);
  return true;
}

/**
 * The picture that every dab stamps: `res` pixels wide, with an empty pixel around, so that it stays smooth when it
 * is turned and scaled. Null while an image tip is loading.
 */
export function tipFor(data: string, res: number, colorText: string): Bitmap | null {
  const key = [data.length, data.slice(-24), res, colorText].join("|");
  const known = tips.get(key);
  if (known) return known;
  const [r, g, b] = util.toRGBA(colorText);
  const tip = newBitmap(res + 2, res + 2);
  const pen = penOf(tip);
  if (!image(pen, res, data, [r, g, b])) return null;
  if (tips.size > MOST) tips.clear();
  tips.set(key, tip);
  return tip;
}

/** The paper: black, and more or less see-through from pixel to pixel. */
function paper(strength: number): Bitmap {
  const random = new Random(GRAIN_SEED);
  const pixels = new ImageData(GRAIN, GRAIN);
  for (let i = 3; i < pixels.data.length; i += 4) {
    const v = 0.7 * random.next() + 0.3 * random.next();
    pixels.data[i] = Math.round(255 * Math.max(0, Math.min(1, 1 - 1.5 * (strength / 100) * (1 - v))));
  }
  const grain = newBitmap(GRAIN, GRAIN);
  penOf(grain).putImageData(pixels, 0, 0);
  return grain;
}

/** How much the paper takes, pixel by pixel; it repeats itself after each side. */
interface Grain {
  side: number;
  alpha: Uint8Array;
}

/** Magnified once: done anew for each piece of a stroke, the pieces would not quite fit. */
function grainFor(strength: number, scale: number): Grain {
  const side = Math.round(GRAIN * scale);
  const key = `${strength}|${side}`;
  const known = grains.get(key);
  if (known) return known;
  const pen = penOf(newBitmap(side, side));
  pen.fillStyle = pen.createPattern(paper(strength), "repeat")!;
  pen.scale(side / GRAIN, side / GRAIN);
  pen.fillRect(0, 0, GRAIN, GRAIN);
  const { data } = pen.getImageData(0, 0, side, side);
  const grain = { side, alpha: Uint8Array.from({ length: side * side }, (_, i) => data[4 * i + 3]!) };
  if (grains.size > MOST_GRAINS) grains.clear();
  grains.set(key, grain);
  return grain;
}

/** Leaves of the paint in a tile what reaches the paper, which lies still under all strokes. */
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
