/** A picture that can be transferred to a worker. */
export type Picture = VideoFrame | ImageBitmap;

export interface EncodeOrder {
  picture: Picture;
  w: number;
  h: number;
  /** Image format. If this is missing, the picture becomes a JPEG, which is good enough for temporary pictures. */
  type?: "image/png";
}

const QUALITY = 0.9;
const canvas = new OffscreenCanvas(1, 1);
const ctx = canvas.getContext("2d", { willReadFrequently: true })!;
// "copy" replaces the previous picture, which would otherwise shine through a transparent one.
ctx.globalCompositeOperation = "copy";

async function encode({ picture, w, h, type }: EncodeOrder): Promise<Blob> {
  if (canvas.width !== w || canvas.height !== h) {
    canvas.width = w;
    canvas.height = h;
    ctx.globalCompositeOperation = "copy";
  }
  try {
    ctx.drawImage(picture, 0, 0, w, h);
  } finally {
    picture.close();
  }
  return canvas.convertToBlob({ type: type ?? "image/jpeg", quality: QUALITY });
}

// A failure is answered with null. Without an answer, the page would wait forever.
addEventListener("message", async ({ data }: MessageEvent<EncodeOrder>) => {
  postMessage(await encode(data).catch(() => null));
});
