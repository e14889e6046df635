import type { Pen } from "../../../core/bitmap";
import { type Box, union } from "../../../core/box";
import type { Region } from "../../../core/region";
import type { Dab } from "./dab";

/** Large boxes are put together piece by piece, each side at most this long. */
export const TILE = 512;

let pixels: { image: ImageData; all: Int32Array } | undefined;

/** For the paint in a tile: only one is looked at at a time. */
export function tilePixels() {
  if (!pixels) {
    const image = new ImageData(TILE, TILE);
    pixels = { image, all: new Int32Array(image.data.buffer) };
  }
  return pixels;
}

/** Where the dabs of one stroke add up, beside the bitmap that it belongs to. Boxes are those of the bitmap. */
export interface Paint {
  /** Around all that was stamped. */
  readonly box: Box | null;
  /** How far its dabs reach, as a part of their size. */
  readonly reach: number;
  /** Only without a tail. */
  stamp(dab: Dab): void;
  /** Shows where the stroke will go, until `dropTail`. */
  addTail(dabs: readonly Dab[]): void;
  /** Takes the tail away; the box that it was in. */
  dropTail(): Box | null;
  /** Takes all paint away, the tail too. It lies nowhere but in the places that were touched. */
  clear(touched: Region): void;
  /** The paint inside a tile, until the next call; its rows may be longer. Null where there is none. */
  ink(tile: Box): ImageData | null;
  /** Draws the same into an empty bitmap, where that is quicker; false where there is none. */
  lay?(pen: Pen, tile: Box): boolean;
  release(touched: Region): void;
}

/** How far the tips reach from their middle, as a part of their size. Those with corners may be turned. */
export const ROUND = 0.5;
export const CORNERED = 0.75;

export function boxAround({ x, y, size }: Dab, reach: number): Box {
  const r = reach * size + 2;
  return { x0: x - r, y0: y - r, x1: x + r, y1: y + r };
}

export const boxOfAll = (dabs: readonly Dab[], reach: number): Box | null =>
  dabs.map((dab) => boxAround(dab, reach)).reduce<Box | null>(union, null);
