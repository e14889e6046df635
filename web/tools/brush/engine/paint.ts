import type { Pen } from "../../../core/bitmap";
import { type Box, union } from "../../../core/box";
import type { Region } from "../../../core/region";
import type { Dab } from "./dab";

/** Maximum width and height in pixels of a tile. Large areas are processed in tiles. */
export const TILE_SIDE_PX = 512;

let pixels: { image: ImageData; colours: Int32Array } | undefined;

/**
 * Returns a pixel buffer with the size of one tile. All callers share the buffer, so the next user overwrites its
 * content.
 */
export function tilePixels() {
  if (!pixels) {
    const image = new ImageData(TILE_SIDE_PX, TILE_SIDE_PX);
    pixels = { image, colours: new Int32Array(image.data.buffer) };
  }
  return pixels;
}

/** Collects the dabs of one stroke, before the stroke is mixed into the bitmap. Boxes are in pixels of the bitmap. */
export interface Paint {
  /** Bounding box of all dabs. */
  readonly box: Box | null;
  /** How far a dab's paint extends from the dab's centre, as a fraction of the dab's size. */
  readonly reach: number;
  /** Adds a dab. Not allowed while a preview that `addTail` has added is shown. */
  stamp(dab: Dab): void;
  /** Adds a preview of the stroke's next dabs. `dropTail` removes them again. */
  addTail(dabs: readonly Dab[]): void;
  /**
   * Removes the preview of the stroke's next dabs, which `addTail` has painted. Returns the preview's area, or null
   * if there was no preview.
   */
  dropTail(): Box | null;
  /**
   * Removes everything that was painted, including the preview. Only the region `touched` is cleared, so this region
   * must contain all dabs.
   */
  clear(touched: Region): void;
  /**
   * Returns the pixels that the stroke has painted inside a tile of the bitmap, or null if there are none. The result
   * is valid until the next call, and its rows may be longer than the tile.
   */
  ink(tile: Box): ImageData | null;
  /**
   * Draws what the stroke has painted inside a tile of the bitmap. `pen` draws on an empty canvas that has the size of
   * the tile. Returns false if the stroke hasn't painted there.
   *
   * This method is missing if it is faster to read the painted pixels with `ink`.
   */
  lay?(pen: Pen, tile: Box): boolean;
  release(touched: Region): void;
}

/**
 * How far a brush tip's shape extends from its centre, as a fraction of the tip's size. Tips with corners may be
 * rotated, so they extend further.
 */
export const ROUND_REACH = 0.5;
export const CORNERED_REACH = 0.75;

export function boxAround({ x, y, size }: Dab, reach: number): Box {
  const r = reach * size + 2;
  return { x0: x - r, y0: y - r, x1: x + r, y1: y + r };
}

export const boxOfAll = (dabs: readonly Dab[], reach: number): Box | null =>
  dabs.map((dab) => boxAround(dab, reach)).reduce<Box | null>(union, null);
