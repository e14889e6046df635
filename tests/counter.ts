import url from "./media/counter-sound.mp4?url";

/** The first sixty pictures of `media/counter.mp4`, 30 a second. Its sound lasts 0.3 s longer than the pictures. */
export const COUNTER_WITH_SOUND = { url, pictures: 60, seconds: 2.3 };

/**
 * Reads the number of a picture of `media/counter.mp4`. Sixteen black and white stripes in the picture encode the
 * number.
 */
export function numberIn(picture: CanvasImageSource): number {
  const canvas = new OffscreenCanvas(16, 1);
  const ctx = canvas.getContext("2d", { willReadFrequently: true })!;
  ctx.imageSmoothingEnabled = false;
  ctx.drawImage(picture, 0, 0, 16, 1);
  const { data } = ctx.getImageData(0, 0, 16, 1);
  let number = 0;
  for (let bit = 0; bit < 16; bit++) number = number * 2 + (data[bit * 4] > 127 ? 1 : 0);
  return number;
}
