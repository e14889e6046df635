import { deflateSync } from "node:zlib";
import { writePsdBuffer } from "ag-psd";
import { crcUpdate } from "../web/engine/zip/crc";

/** Figures as people draw them: each part on a sheet as large as the picture, the arms held away from the body. */

type Place = readonly [x: number, y: number];
type Part = readonly [name: string, from: Place, to: Place, radius: number, colour: number];

export const SHEET = { width: 900, height: 1200 };

const SKIN = 0xeebb99;
const SHIRT = 0x6688cc;
const TROUSERS = 0x335577;
const SHOES = 0x222222;

/** One side of the figure; its other side is the same in a mirror. */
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

const mirrored = ([x, y]: Place): Place => [SHEET.width - x, y];
const limbs = (side: "trái" | "phải"): Part[] =>
  LIMBS.map(([name, from, to, radius, colour]) =>
    side === "trái"
      ? [`${name} trái`, from, to, radius, colour]
      : [`${name} phải`, mirrored(from), mirrored(to), radius, colour],
  );

const RIGHT = limbs("phải");
export const BODY: readonly Part[] = [...RIGHT, ...TRUNK, ...limbs("trái")];
/** Only one arm and one leg are drawn. */
export const HALF_BODY: readonly Part[] = [...RIGHT, ...TRUNK];

/** Where the parts of each limb are joined to what carries them, in pixels of the sheet. */
export const JOINTS: readonly (readonly [part: string, joint: Place])[] = [...RIGHT, ...limbs("trái")].map(
  ([name, from]) => [name, from],
);

/** A stroke with round ends on an empty sheet. */
function painted([, [x0, y0], [x1, y1], radius, colour]: Part) {
  const { width, height } = SHEET;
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

/** All parts as layers of one document, none of them cut to what is painted. */
export const sheets = (parts: readonly Part[]): Uint8Array =>
  writePsdBuffer({
    ...SHEET,
    children: parts.map((part) => ({ name: part[0], left: 0, top: 0, imageData: painted(part) })),
  });

function chunk(type: string, content: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(type, "latin1"), content]);
  const framed = Buffer.alloc(body.length + 8);
  framed.writeUInt32BE(content.length);
  framed.set(body, 4);
  framed.writeUInt32BE(crcUpdate(0, body), body.length + 4);
  return framed;
}

/** One part as a picture file. */
export function picture(part: Part): Uint8Array {
  const { width, height, data } = painted(part);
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
