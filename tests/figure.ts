/*
 * Makes layered PSD documents in memory from lists of coloured boxes, without any image file.
 * `figure` turns each box into a layer of a single colour and draws a jointed body unless it is
 * given other boxes. `mouths` passes it five lip shapes instead.
 */
import { writePsdBuffer } from "ag-psd";

/**
 * Positions and sizes are pixels on a page of 480 × 1000, and the colour is 0xRRGGBB. In `PARTS`
 * the pieces of a limb overlap by 10 pixels: an upper arm ends at 300 + 150 = 450, and the lower
 * arm begins at 440.
 */
type Box = readonly [name: string, left: number, top: number, width: number, height: number, colour: number];

const SKIN = 0xeebb99;
const SHIRT = 0x6688cc;
const TROUSERS = 0x335577;

/** Simple body parts with the names that people usually give them, the lowest layer first. */
const PARTS: readonly Box[] = [
  ["Tay trên phải", 110, 300, 50, 150, SKIN],
  ["Tay dưới phải", 110, 440, 46, 140, SKIN],
  ["Bàn tay phải", 108, 570, 50, 60, SKIN],
  ["Đùi phải", 165, 590, 64, 180, TROUSERS],
  ["Ống chân phải", 168, 760, 56, 170, TROUSERS],
  ["Bàn chân phải", 160, 920, 80, 40, 0x222222],
  ["Đùi trái", 245, 590, 64, 180, TROUSERS],
  ["Ống chân trái", 248, 760, 56, 170, TROUSERS],
  ["Bàn chân trái", 240, 920, 80, 40, 0x222222],
  ["Hông", 160, 540, 160, 80, TROUSERS],
  ["Thân", 155, 280, 170, 280, SHIRT],
  ["Đầu", 150, 80, 180, 200, SKIN],
  ["Lông mày", 180, 130, 120, 12, 0x553322],
  ["Tay trên trái", 320, 300, 50, 150, SKIN],
  ["Tay dưới trái", 322, 440, 46, 140, SKIN],
  ["Bàn tay trái", 320, 570, 50, 60, SKIN],
];

function filled(width: number, height: number, colour: number) {
  const data = new Uint8ClampedArray(width * height * 4);
  const pixels = new DataView(data.buffer);
  // `setUint32` writes the highest byte first, which matches the order red, green, blue, alpha.
  // 0xeebb99 becomes 0xeebb99ff, where the added 255 makes the pixel opaque.
  for (let i = 0; i < data.length; i += 4) pixels.setUint32(i, colour * 256 + 255);
  return { width, height, data };
}

/** Returns a layered document as image editors save it. */
export function figure(parts: readonly Box[] = PARTS): Uint8Array {
  const children = parts.map(([name, left, top, width, height, colour]) => ({
    name,
    left,
    top,
    imageData: filled(width, height, colour),
  }));
  // The merged picture of the document is plain white and doesn't show the parts. They are found
  // only in the layers.
  return writePsdBuffer({ width: 480, height: 1000, children, imageData: filled(480, 1000, 0xffffff) });
}

const LIPS = 0xcc3344;

/** Returns a document with five mouth shapes, named after their sounds. */
export const mouths = (): Uint8Array =>
  figure([
    ["Nghỉ", 200, 230, 80, 8, LIPS],
    ["A", 200, 210, 80, 50, LIPS],
    ["E", 195, 220, 90, 30, LIPS],
    ["O", 220, 210, 40, 50, LIPS],
    ["M", 205, 228, 70, 12, LIPS],
  ]);
