/** A picture that can be handed to a worker. */
export type Picture = VideoFrame | ImageBitmap;

export interface EncodeOrder {
  picture: Picture;
  w: number;
  h: number;
}

const QUALITY = 0.9;
const canvas = new OffscreenCanvas(1, 1);
const ctx = canvas.getContext("2d", { willReadFrequently: true })!;

addEventListener("message", async ({ data: { picture, w, h } }: MessageEvent<EncodeOrder>) => {
  // Setting a canvas size resets the canvas even if the value is the same, so only real changes
  // are assigned.
  if (canvas.width !== w) canvas.width = w;
  if (canvas.height !== h) canvas.height = h;
  ctx.drawImage(picture, 0, 0, w, h);
  picture.close();
  // If encoding fails, posts null, so that the sender still gets an answer.
  postMessage(await canvas.convertToBlob({ type: "image/jpeg", quality: QUALITY }).catch(() => null));
});
