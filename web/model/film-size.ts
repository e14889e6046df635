/** Encoders take pictures of so many blocks of 16 × 16 pixels, and of no longer side. */
const MOST_BLOCKS = 36_864;
const LONGEST_SIDE = 8688;
const BLOCK = 16;

const blocks = (side: number): number => Math.ceil(side / BLOCK);

const fits = (width: number, height: number, longest: number): boolean =>
  Math.max(width, height) <= longest && blocks(width) * blocks(height) <= MOST_BLOCKS;

const even = (side: number): number => Math.max(2, Math.round(side / 2) * 2);

/** The size itself where a film can have it, else the largest one of the same shape. */
export function filmSize(width: number, height: number, longest = LONGEST_SIDE): [number, number] {
  let size: [number, number] = [width, height];
  let scale = Math.min(
    1,
    longest / Math.max(width, height),
    Math.sqrt((MOST_BLOCKS * BLOCK * BLOCK) / (width * height)),
  );
  while (!fits(...size, longest)) {
    size = [even(width * scale), even(height * scale)];
    scale *= 0.998;
  }
  return size;
}
