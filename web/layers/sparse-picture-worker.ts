import { cropOf, newBitmap, paintedBox, penOf } from "../core/bitmap";
import { type Box, union } from "../core/box";
import { partAround } from "./part-around";

export interface PaintedPartRequest {
  id: number;
  file: Blob;
}

/** The painted part of a picture that is mostly transparent. */
export interface PaintedPart {
  /** Size of the whole picture. */
  width: number;
  height: number;
  /** Position of the painted part; null if the picture is empty. */
  box: Box | null;
  picture?: ImageBitmap;
}

/**
 * Answer to a request to find the painted part of a picture. `part` is missing if the picture has hardly any
 * transparent areas, or if the file can't be read.
 */
export interface PaintedPartAnswer {
  id: number;
  part?: PaintedPart;
}

/** Number of pixel rows that are examined at once. Fewer would be slower, more would need much memory. */
const BAND_ROWS = 2048;

/** Returns the box around all painted pixels; null if the picture is empty. */
function boxOfPaintedPixels(whole: ImageBitmap): Box | null {
  const { width, height } = whole;
  const pen = penOf(newBitmap(width, Math.min(BAND_ROWS, height)));
  pen.globalCompositeOperation = "copy";
  let all: Box | null = null;
  for (let y = 0; y < height; y += BAND_ROWS) {
    pen.drawImage(whole, 0, -y);
    const found = paintedBox(pen.getImageData(0, 0, width, Math.min(BAND_ROWS, height - y)));
    if (found) all = union(all, { ...found, y0: found.y0 + y, y1: found.y1 + y });
  }
  return all;
}

async function paintedPartIn(file: Blob): Promise<PaintedPart | undefined> {
  const whole = await createImageBitmap(file);
  const { width, height } = whole;
  try {
    const painted = boxOfPaintedPixels(whole);
    if (!painted) return { width, height, box: null };
    const box = partAround(painted, width, height);
    if (!box) return undefined;
    const { x0, y0, x1, y1 } = box;
    const picture = cropOf(whole, x0, y0, x1 - x0, y1 - y0).transferToImageBitmap();
    return { width, height, box, picture };
  } finally {
    whole.close();
  }
}

addEventListener("message", async ({ data: { id, file } }: MessageEvent<PaintedPartRequest>) => {
  const part = await paintedPartIn(file).catch(() => undefined);
  const transfer = part?.picture ? [part.picture] : [];
  postMessage({ id, part } satisfies PaintedPartAnswer, { transfer });
});
