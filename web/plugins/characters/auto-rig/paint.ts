import { newBitmap, paintedBox, penOf } from "../../../core/bitmap";
import { type Box, wholePixels } from "../../../core/box";
import type { MediaItem } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { startJob } from "../../../ui/job";
import type { CharRigApi } from "../auto-rig-api";
import { naming } from "./names";

/** Pixels along the longer side of a quick look at the whole picture, and of an exact one. */
const COARSE = 480;
const FINE = 2048;
/** Decoding takes a core each, and memory for the whole sheet. */
const AT_ONCE = 4;

/** A region of a picture; its own pixels are `scale` to one of the picture's. */
export interface Region extends Box {
  scale: number;
  image: ImageData;
  /** What is painted in it, in pixels of the picture. */
  painted: Box;
}

export type Drawing = (pen: OffscreenCanvasRenderingContext2D) => void;

function look(draw: Drawing, { x0, y0, x1, y1 }: Box, most: number): Region | null {
  const scale = Math.min(1, most / Math.max(x1 - x0, y1 - y0));
  const pen = penOf(newBitmap(Math.ceil((x1 - x0) * scale), Math.ceil((y1 - y0) * scale)));
  pen.setTransform(scale, 0, 0, scale, -x0 * scale, -y0 * scale);
  draw(pen);
  const image = pen.getImageData(0, 0, pen.canvas.width, pen.canvas.height);
  const box = paintedBox(image);
  if (!box) return null;
  const painted = {
    x0: x0 + box.x0 / scale,
    y0: y0 + box.y0 / scale,
    x1: Math.min(x1, x0 + box.x1 / scale),
    y1: Math.min(y1, y0 + box.y1 / scale),
  };
  return { x0, y0, x1, y1, scale, image, painted };
}

/** The region in which something is painted; null where nothing is. `roughly` tells about where it lies. */
export function paintedRegion(draw: Drawing, w: number, h: number, roughly?: Box | null): Region | null {
  const all = { x0: 0, y0: 0, x1: w, y1: h };
  // Reading every sheet of a figure pixel by pixel would take a second.
  const found = roughly === undefined ? look(draw, all, COARSE)?.painted : roughly;
  const about = wholePixels(found ?? null, w, h, Math.ceil(Math.max(w, h) / COARSE));
  return look(draw, about ?? all, FINE);
}

/** What was seen of the pictures that were studied last. */
let studied = new Map<Blob, Region | null>();

async function see({ kind, file, width, height }: MediaItem): Promise<[Blob, Region | null][]> {
  if (kind !== "image" || !file || !width || !height) return [];
  const known = studied.get(file);
  if (known !== undefined) return [[file, known]];
  const scale = Math.min(1, FINE / Math.max(width, height));
  const size = { resizeWidth: Math.ceil(width * scale), resizeHeight: Math.ceil(height * scale) };
  // Drawings made of lines are only understood by elements: those are looked at when their turn comes.
  const bitmap = await createImageBitmap(file, scale < 1 ? size : {}).catch(() => null);
  if (!bitmap) return [];
  const region = paintedRegion((pen) => pen.drawImage(bitmap, 0, 0, width, height), width, height);
  bitmap.close();
  return [[file, region]];
}

/** What is painted of a medium; undefined when that is not known yet. */
export const seenOf = (mediaId: string | undefined): Region | null | undefined => {
  const file = Media.get(mediaId)?.file;
  return file ? studied.get(file) : undefined;
};

export const studying = {
  async study(layers) {
    const parts = layers.filter(({ name }) => naming.parseName(name).part);
    // Whatever lies on a head goes along with it.
    const hasHead = parts.some(({ name }) => naming.partKey(name) === "dau");
    const media = (hasHead ? layers : parts).flatMap(({ data }) => Media.get(data.mediaId) ?? []);
    const found: [Blob, Region | null][] = [];
    const job = startJob("Đang xem hình các bộ phận");
    for (let i = 0; i < media.length; i += AT_ONCE) {
      job.step(`${i + 1} / ${media.length}`, i / media.length);
      const seen = media.slice(i, i + AT_ONCE).map((item) => see(item).catch(() => []));
      found.push(...(await Promise.all(seen)).flat());
    }
    job.close();
    studied = new Map(found);
  },
} satisfies Partial<CharRigApi>;
