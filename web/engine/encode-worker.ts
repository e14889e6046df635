import { empty, newBitmap, penOf, requireMemory } from "../core/bitmap";

/** A picture that can be transferred to a worker. */
export type Picture = VideoFrame | ImageBitmap;

export interface EncodeOrder {
  picture: Picture;
  w: number;
  h: number;
  /**
   * Image format. If this is missing, the picture becomes a JPEG. That is good enough for temporary pictures, unless
   * they are transparent.
   */
  type?: "image/png" | "image/webp" | undefined;
}

const QUALITY = 0.9;
let canvas = newBitmap(1, 1);

/** Draws the picture on a canvas of this size, which is used again for the next picture. */
function draw({ picture, w, h }: EncodeOrder): void {
  if (canvas.width !== w || canvas.height !== h) {
    empty(canvas);
    canvas = newBitmap(w, h);
  }
  const pen = penOf(canvas);
  try {
    // Without enough memory, the canvas would stay empty. That must be an error, because the encoded picture may become
    // the only copy of a drawing.
    requireMemory(pen);
    // "copy" replaces the previous picture, which would otherwise shine through a transparent one.
    pen.globalCompositeOperation = "copy";
    pen.drawImage(picture, 0, 0, w, h);
  } catch (error) {
    empty(canvas);
    throw error;
  } finally {
    picture.close();
  }
}

async function encode(order: EncodeOrder): Promise<Blob> {
  draw(order);
  const { type } = order;
  return canvas.convertToBlob({ type: type ?? "image/jpeg", quality: QUALITY });
}

// A failure is answered with null. Without an answer, the page would wait forever.
addEventListener("message", async ({ data }: MessageEvent<EncodeOrder>) => {
  postMessage(await encode(data).catch(() => null));
});
