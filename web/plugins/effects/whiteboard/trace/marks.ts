/**
 * Functions for arrays that mark pixels of a picture with 1 or 0, row by row. The pixels on the picture's border
 * never change.
 */

/** Grows or shrinks the marked areas by one pixel on all sides. */
export function morph(map: Uint8Array, w: number, h: number, grow: boolean): void {
  const before = map.slice();
  const wanted = grow ? 1 : 0;
  for (let y = 1; y < h - 1; y++) {
    for (let i = y * w + 1; i < (y + 1) * w - 1; i++) {
      if (before[i] === wanted) continue;
      const touches = (row: number) =>
        before[row - 1] === wanted || before[row] === wanted || before[row + 1] === wanted;
      if (touches(i - w) || touches(i) || touches(i + w)) map[i] = wanted;
    }
  }
}

export function clearBorder(map: Uint8Array, w: number, h: number): void {
  map.fill(0, 0, w);
  map.fill(0, (h - 1) * w);
  for (let row = 0; row < map.length; row += w) map[row] = map[row + w - 1] = 0;
}

/** Maximum number of passes for thinning lines. Each pass removes one pixel on both sides of a line. */
const MAX_PASSES = 20;

/**
 * Tables for making a line thinner. An entry is 1 if a pixel can be removed without breaking or shortening the line.
 * The index tells which of the eight neighbours are marked, one bit each, clockwise from the north.
 *
 * The first table removes pixels at the lower right edge of a line, the second at the upper left edge. Each binary
 * number stands for a group of three neighbours. A pixel is only removed if both groups of the table contain a
 * neighbour that isn't marked.
 */
const REMOVABLE = [
  [0b00010101, 0b01010100],
  [0b01000101, 0b01010001],
].map((neighbourTriples) =>
  Uint8Array.from({ length: 256 }, (_, markedNeighbours) => {
    const bits = Array.from({ length: 8 }, (_, i) => (markedNeighbours >> i) & 1);
    const count = bits.filter(Boolean).length;
    const starts = bits.filter((bit, i) => !bit && bits[(i + 1) % 8]).length;
    const open = neighbourTriples.every((triple) => (markedNeighbours & triple) !== triple);
    return Number(count >= 2 && count <= 6 && starts === 1 && open);
  }),
);

/** Thins lines to a width of one pixel along their middle. */
export function thin(map: Uint8Array, w: number, h: number): void {
  const clockwise = [-w, -w + 1, 1, w + 1, w, w - 1, -1, -w - 1];
  let remaining: number[] = [];
  for (let y = 1; y < h - 1; y++) {
    for (let i = y * w + 1; i < (y + 1) * w - 1; i++) if (map[i]) remaining.push(i);
  }
  for (let round = 0; round < MAX_PASSES; round++) {
    const before = remaining.length;
    for (const removed of REMOVABLE) {
      const goes = remaining.filter((i) => {
        let around = 0;
        for (let k = 0; k < 8; k++) around |= map[i + clockwise[k]!]! << k;
        return removed[around];
      });
      for (const i of goes) map[i] = 0;
      if (goes.length) remaining = remaining.filter((i) => map[i]);
    }
    if (remaining.length === before) return;
  }
}
