/** A picture that can be handed to a worker. */
export type Picture = VideoFrame | ImageBitmap;

export interface EncodeOrder {
  picture: Picture;
  w: number;
  h: number;
  /** JPEG when absent, for pictures that only this session shows. */
  type?: "image/png";
}

const QUALITY = 0.9;
const canvas = new OffscreenCanvas(1, 1);
const ctx = canvas.getContext("2d", { willReadFrequently: true })!;
// Nothing of the picture before shines through a transparent one.
ctx.globalCompositeOperation = "copy";

addEventListener("message", async ({ data }: MessageEvent<EncodeOrder>) => {
  const { picture, w, h, type = "image/jpeg" } = data;
  if (canvas.width !== w || canvas.height !== h) {
    canvas.width = w;
    canvas.height = h;
    ctx.globalCompositeOperation = "copy";
  }
  ctx.drawImage(picture, 0, 0, w, h);
  picture.close();
  postMessage(await canvas.convertToBlob({ type, quality: QUALITY }).catch(() => null));
});
