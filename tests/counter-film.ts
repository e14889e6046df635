import url from "./media/counter.mp4?url";

/** Sixty pictures, 30 a second, each showing its own number; the sound goes on for 0.3 s after the last one. */
export const COUNTER = { url, fps: 30, pictures: 60, seconds: 2.3 };

const BITS = 6;

/** The number that a picture of the counter film shows: a column for each bit, white above black for 1. */
export function numberIn(picture: CanvasImageSource): number {
  const canvas = new OffscreenCanvas(BITS * 4, 8);
  const ctx = canvas.getContext("2d", { willReadFrequently: true })!;
  ctx.drawImage(picture, 0, 0, canvas.width, canvas.height);
  const lit = (bit: number, y: number) => ctx.getImageData(bit * 4 + 2, y, 1, 1).data[0]!;
  const bits = Array.from({ length: BITS }, (_, bit) => (lit(bit, 2) > lit(bit, 6) ? 1 << bit : 0));
  return bits.reduce((sum, bit) => sum + bit, 0);
}
