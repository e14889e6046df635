import { type Box, wholePixels } from "../../../../core/box";
import { blurColumns, blurRows } from "../../../../core/util/blur";
import type { BitMask } from "./mask";

/**
 * Side in pixels of the tiles in which a selection's mask is smoothed. Tiles without an edge of the selection can be
 * skipped.
 */
const TILE_SIDE_PX = 256;

/** Radii in pixels for blurring a selection's mask: `gap` closes narrow gaps, `soft` rounds the edge. */
interface Radii {
  gap: number;
  soft: number;
}

function isUniform({ bits, w }: BitMask, { x0, y0, x1, y1 }: Box): boolean {
  const first = bits[y0 * w + x0];
  for (let row = y0 * w; row < y1 * w; row += w) {
    for (let i = row + x0; i < row + x1; i++) if (bits[i] !== first) return false;
  }
  return true;
}

function smoothed({ bits, w }: BitMask, { x0, y0, x1, y1 }: Box, { gap, soft }: Radii): Float32Array {
  const [across, down] = [x1 - x0, y1 - y0];
  const grey = new Float32Array(across * down);
  for (let y = 0; y < down; y++) {
    const from = (y0 + y) * w + x0;
    grey.set(bits.subarray(from, from + across), y * across);
  }
  const buffer = new Float32Array(grey.length);
  const blur = (radius: number) => {
    blurRows(grey, buffer, radius, across, down);
    blurColumns(buffer, grey, radius, across, down);
  };
  const applyThreshold = (threshold: number) => {
    for (let i = 0; i < grey.length; i++) grey[i] = grey[i]! >= threshold ? 1 : 0;
  };
  // Close narrow gaps in the selection: enlarge the selected area until its parts touch, then shrink it again. Both
  // steps blur the mask and then apply a threshold. `singlePixelValue` is what blurring adds to a pixel for each
  // selected neighbour.
  const singlePixelValue = 1 / (2 * gap + 1) ** 2;
  blur(gap);
  applyThreshold(singlePixelValue / 2);
  blur(gap);
  applyThreshold(1 - singlePixelValue / 2);
  blur(soft);
  blur(soft);
  applyThreshold(0.5);
  return grey;
}

/** Closes narrow gaps and rounds the edge of a selection. */
export function smoothEdge(area: BitMask, strength: number): void {
  const { w, h } = area;
  const radii = { gap: Math.max(1, Math.round(strength / 2)), soft: Math.max(1, Math.round(strength / 3)) };
  const margin = 2 * (radii.gap + radii.soft);
  const before = { ...area, bits: area.bits.slice() };
  for (let y0 = 0; y0 < h; y0 += TILE_SIDE_PX) {
    for (let x0 = 0; x0 < w; x0 += TILE_SIDE_PX) {
      const tile = { x0, y0, x1: Math.min(w, x0 + TILE_SIDE_PX), y1: Math.min(h, y0 + TILE_SIDE_PX) };
      const tileWithMargin = wholePixels(tile, w, h, margin)!;
      if (isUniform(before, tileWithMargin)) continue;
      const grey = smoothed(before, tileWithMargin, radii);
      for (let y = y0; y < tile.y1; y++) {
        const from =
          (y - tileWithMargin.y0) * (tileWithMargin.x1 - tileWithMargin.x0) + x0 - tileWithMargin.x0;
        area.bits.set(grey.subarray(from, from + tile.x1 - x0), y * w + x0);
      }
    }
  }
}
