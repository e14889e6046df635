import { type Bitmap, empty, newBitmap, penOf } from "../../../core/bitmap";
import type { Box } from "../../../core/box";
import { isLossless, type PackedBitmap, packBitmap, unpackBitmap } from "../../../core/packed-bitmap";

/** A drawing to be converted. */
export type Order =
  /** A picture file or a copy of the drawing's bitmap, to be compressed. The bitmap has `width` × `height` pixels. */
  | { pack: Blob | ImageBitmap; width: number; height: number }
  /** Compressed pixels to be drawn. `part`: the box that the picture covers. */
  | { unpack: PackedBitmap; part: Box }
  /** Compressed pixels to be converted to a PNG file. */
  | { encode: PackedBitmap };

export type Answer = PackedBitmap | ImageBitmap | Blob | null;

/** If the compressed pixels would need more than this share of the bitmap's memory, compressing isn't worth it. */
const MAX_SHARE = 0.7;

/** The result of `isBrowserExact`, once it is known. */
let knownExactness: boolean | undefined;

/**
 * Whether a bitmap returns exactly the colours that were written into it, for every alpha value. This depends on the
 * browser.
 */
function isBrowserExact(): boolean {
  if (knownExactness !== undefined) return knownExactness;
  const bitmap = newBitmap(256, 256);
  const image = new ImageData(256, 256);
  for (let i = 0; i < 65_536; i++) image.data.set([i & 255, 255 - (i & 255), i & 255, i >> 8], 4 * i);
  penOf(bitmap).putImageData(image, 0, 0);
  knownExactness = isLossless(packBitmap(bitmap), bitmap);
  return knownExactness;
}

/** Whether there was memory for the bitmap. Otherwise, browsers ignore everything that is painted on it. */
function isUsable(bitmap: Bitmap): boolean {
  const pen = penOf(bitmap);
  pen.fillRect(0, 0, 1, 1);
  return pen.getImageData(0, 0, 1, 1).data[3] === 255;
}

/** The bitmap for pictures to be compressed. It is kept, because allocating it takes longer than drawing a picture. */
let canvas = newBitmap(1, 1);

function drawn(picture: ImageBitmap, width: number, height: number): Bitmap {
  if (canvas.width !== width || canvas.height !== height) {
    empty(canvas);
    canvas = newBitmap(width, height);
  }
  const pen = penOf(canvas);
  pen.clearRect(0, 0, width, height);
  pen.drawImage(picture, 0, 0);
  return canvas;
}

async function pack(source: Blob | ImageBitmap, width: number, height: number): Promise<PackedBitmap | null> {
  const picture = source instanceof Blob ? await createImageBitmap(source) : source;
  const bitmap = drawn(picture, width, height);
  const packed = packBitmap(bitmap);
  picture.close();
  const isSmall = packed.bytes.length <= MAX_SHARE * 4 * width * height;
  // The page discards a bitmap after it was compressed, so check that all of its pixels can be restored exactly. A
  // picture file can still be read again. So it is enough to check once whether this browser keeps colours exactly:
  // opening a project with hundreds of drawings must not take long.
  const isExact = source instanceof Blob ? isBrowserExact() : isLossless(packed, bitmap);
  if (packed.box === null && !isUsable(bitmap)) {
    // The browser had no memory for the pixels of this bitmap. Free the bitmap, so that the next attempt gets a new
    // one.
    empty(bitmap);
    throw new Error("Không đủ bộ nhớ để nén hình của lớp vẽ");
  }
  return isSmall && isExact ? packed : null;
}

function answer(order: Order): Promise<Answer> | Answer {
  if ("pack" in order) return pack(order.pack, order.width, order.height);
  if ("encode" in order) return unpackBitmap(order.encode).convertToBlob({ type: "image/png" });
  return unpackBitmap(order.unpack, order.part).transferToImageBitmap();
}

// Answer even if the conversion fails, because the page waits for an answer.
addEventListener("message", async ({ data: { id, order } }: MessageEvent<{ id: number; order: Order }>) => {
  try {
    const result = await answer(order);
    postMessage({ id, result }, { transfer: result instanceof ImageBitmap ? [result] : [] });
  } catch (error) {
    postMessage({ id, error: String(error) });
  }
});
