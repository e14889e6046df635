import { type Box, wholePixels } from "../core/box";

/** Number of transparent pixels to keep around the copied part of a picture, so that its edges stay smooth. */
const TRANSPARENT_RIM = 2;
/**
 * Some pictures are mostly transparent. To draw them faster, only the part with the painted pixels is copied and
 * drawn. The copy may be downscaled by up to this factor. The part begins at a multiple of this factor, so that the
 * downscaled copy has the same pixels as the whole downscaled picture.
 */
export const MAX_REDUCTION = 16;
/**
 * If the painted part covers more than this share of a picture, drawing the whole picture is as fast as drawing a
 * copy of the part.
 */
const MAX_COPIED_SHARE = 0.7;

/**
 * Returns the rectangle around the painted pixels of a picture. Drawing a copy of this rectangle is faster than
 * drawing the whole picture. Returns null if the rectangle is so large that a copy would save no time.
 */
export function partAround(painted: Box, width: number, height: number): Box | null {
  const { x0, y0, x1, y1 } = wholePixels(painted, width, height, TRANSPARENT_RIM)!;
  const down = (side: number) => Math.floor(side / MAX_REDUCTION) * MAX_REDUCTION;
  const up = (side: number, end: number) => Math.min(end, Math.ceil(side / MAX_REDUCTION) * MAX_REDUCTION);
  const box = { x0: down(x0), y0: down(y0), x1: up(x1, width), y1: up(y1, height) };
  const isLarge = (box.x1 - box.x0) * (box.y1 - box.y0) > MAX_COPIED_SHARE * width * height;
  return isLarge ? null : box;
}
