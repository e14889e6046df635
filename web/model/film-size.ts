/** Limits of video encoders: number of blocks of 16 × 16 pixels in a picture, and side length in pixels. */
const MAX_BLOCKS = 36_864;
const MAX_SIDE = 8688;
const BLOCK_SIZE = 16;

const blocks = (side: number): number => Math.ceil(side / BLOCK_SIZE);

const fits = (width: number, height: number, maxSide: number): boolean =>
  Math.max(width, height) <= maxSide && blocks(width) * blocks(height) <= MAX_BLOCKS;

const even = (side: number): number => Math.max(2, Math.round(side / 2) * 2);

/**
 * Returns the given size if video encoders support it, otherwise the largest supported size with the same
 * proportions.
 */
export function filmSize(width: number, height: number, maxSide = MAX_SIDE): [number, number] {
  let size: [number, number] = [width, height];
  let scale = Math.min(
    1,
    maxSide / Math.max(width, height),
    Math.sqrt((MAX_BLOCKS * BLOCK_SIZE * BLOCK_SIZE) / (width * height)),
  );
  while (!fits(...size, maxSide)) {
    size = [even(width * scale), even(height * scale)];
    scale *= 0.998;
  }
  return size;
}
