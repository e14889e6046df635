import { deflateSync } from "node:zlib";
import { writePsdBuffer } from "ag-psd";
import { crcUpdate } from "../web/engine/zip/crc";

/**
 * Figures as people draw them: each body part on a bitmap as large as the whole picture, the arms held away from the
 * body.
 */

type Place = readonly [x: number, y: number];
type Part = readonly [name: string, from: Place, to: Place, radius: number, colour: number];

export const PICTURE_SIZE = { width: 900, height: 1200 };

const SKIN = 0xeebb99;
const SHIRT = 0x6688cc;
const TROUSERS = 0x335577;
const SHOES = 0x222222;

/** Limbs of one side of the body. The other side is mirrored. */
const LIMBS: readonly Part[] = [
  ["Cánh tay", [540, 380], [632, 472], 26, SKIN],
  ["Cẳng tay", [632, 472], [692, 576], 22, SKIN],
  ["Bàn tay", [692, 576], [716, 620], 22, SKIN],
  ["Đùi", [495, 670], [505, 830], 34, TROUSERS],
  ["Ống chân", [505, 830], [505, 980], 28, TROUSERS],
  ["Bàn chân", [505, 980], [560, 988], 24, SHOES],
];

const TRUNK: readonly Part[] = [
  ["Hông", [420, 640], [480, 640], 50, TROUSERS],
  ["Thân", [450, 365], [450, 555], 65, SHIRT],
  ["Đầu", [450, 200], [450, 230], 90, SKIN],
  ["Tóc trước", [400, 140], [500, 140], 35, 0x553322],
];

const mirrored = ([x, y]: Place): Place => [PICTURE_SIZE.width - x, y];
const limbs = (side: "trái" | "phải"): Part[] =>
  LIMBS.map(([name, from, to, radius, colour]) =>
    side === "trái"
      ? [`${name} trái`, from, to, radius, colour]
      : [`${name} phải`, mirrored(from), mirrored(to), radius, colour],
  );

const RIGHT = limbs("phải");
export const BODY: readonly Part[] = [...RIGHT, ...TRUNK, ...limbs("trái")];
/** A figure with only one arm and one leg. */
export const HALF_BODY: readonly Part[] = [...RIGHT, ...TRUNK];

/** Where each part is joined to its parent, in pixels of the picture. */
export const JOINTS: readonly (readonly [part: string, joint: Place])[] = [...RIGHT, ...limbs("trái")].map(
  ([name, from]) => [name, from],
);

/** Returns a picture that is empty except for one stroke with round ends. */
function bitmapOf([, [x0, y0], [x1, y1], radius, colour]: Part) {
  const { width, height } = PICTURE_SIZE;
  const data = new Uint8ClampedArray(width * height * 4);
  const pixels = new DataView(data.buffer);
  const [dx, dy] = [x1 - x0, y1 - y0];
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const [px, py] = [x + 0.5 - x0, y + 0.5 - y0];
      const along = Math.min(1, Math.max(0, (px * dx + py * dy) / (dx * dx + dy * dy)));
      if (Math.hypot(px - along * dx, py - along * dy) <= radius)
        pixels.setUint32((y * width + x) * 4, colour * 256 + 255);
    }
  }
  return { width, height, data };
}

/**
 * Returns a layered document with all parts. Every layer is as large as the picture, not cropped to its painted
 * pixels.
 */
export const layeredDocument = (parts: readonly Part[]): Uint8Array =>
  writePsdBuffer({
    ...PICTURE_SIZE,
    children: parts.map((part) => ({ name: part[0], left: 0, top: 0, imageData: bitmapOf(part) })),
  });

function chunk(type: string, content: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(type, "latin1"), content]);
  const framed = Buffer.alloc(body.length + 8);
  framed.writeUInt32BE(content.length);
  framed.set(body, 4);
  framed.writeUInt32BE(crcUpdate(0, body), body.length + 4);
  return framed;
}

/** Returns a PNG file that shows one body part of the figure, such as an arm. */
export function pngFile(part: Part): Uint8Array {
  const { width, height, data } = bitmapOf(part);
  const rows = Buffer.alloc(height * (1 + width * 4));
  for (let y = 0; y < height; y++)
    rows.set(data.subarray(y * width * 4, (y + 1) * width * 4), y * (1 + width * 4) + 1);
  const head = Buffer.alloc(13);
  head.writeUInt32BE(width);
  head.writeUInt32BE(height, 4);
  // Eight bits each of red, green, blue and alpha.
  head.set([8, 6], 8);
  return Buffer.concat([
    Buffer.from("\x89PNG\r\n\x1a\n", "latin1"),
    chunk("IHDR", head),
    chunk("IDAT", deflateSync(rows, { level: 1 })),
    chunk("IEND", new Uint8Array()),
  ]);
}
