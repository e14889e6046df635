import { cropOf, newBitmap, paintedBox, penOf } from "../core/bitmap";
import { type Box, union } from "../core/box";
import { partAround } from "./part-around";

export interface SheetOrder {
  id: number;
  file: Blob;
}

/** What has to be drawn of a picture. */
export interface SheetPart {
  /** Of the whole picture. */
  width: number;
  height: number;
  /** Null: nothing is painted. */
  box: Box | null;
  picture?: ImageBitmap;
}

/** Without a part where the whole picture has to be drawn, or none can be read. */
export interface SheetAnswer {
  id: number;
  part?: SheetPart;
}

/** Rows that are looked at in one go: each time costs, and so does the memory for them. */
const BAND = 2048;

function paintedOn(whole: ImageBitmap): Box | null {
  const { width, height } = whole;
  const pen = penOf(newBitmap(width, Math.min(BAND, height)));
  pen.globalCompositeOperation = "copy";
  let all: Box | null = null;
  for (let y = 0; y < height; y += BAND) {
    pen.drawImage(whole, 0, -y);
    const found = paintedBox(pen.getImageData(0, 0, width, Math.min(BAND, height - y)));
    if (found) all = union(all, { ...found, y0: found.y0 + y, y1: found.y1 + y });
  }
  return all;
}

async function look(file: Blob): Promise<SheetPart | undefined> {
  const whole = await createImageBitmap(file);
  const { width, height } = whole;
  try {
    const painted = paintedOn(whole);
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

addEventListener("message", async ({ data: { id, file } }: MessageEvent<SheetOrder>) => {
  const part = await look(file).catch(() => undefined);
  const hand = part?.picture ? [part.picture] : [];
  postMessage({ id, part } satisfies SheetAnswer, { transfer: hand });
});
