import { HALF } from "../masks/refine";

/** The grid on which the outline follows the mask has at most so many cells. */
const MOST_CELLS = 1_500_000;

interface Grid {
  /** 1 inside of the selection. With an empty cell on every side, so that nobody has to ask where it ends. */
  cells: Uint8Array;
  /** The length of a row, and the side of a cell in pixels. */
  across: number;
  step: number;
}

function gridOf(mask: Uint8Array, w: number, h: number): Grid {
  let step = 1;
  while ((w / step) * (h / step) > MOST_CELLS) step++;
  const [columns, rows] = [Math.ceil(w / step), Math.ceil(h / step)];
  const across = columns + 2;
  const cells = new Uint8Array(across * (rows + 2));
  for (let y = 0; y < rows; y++) {
    const from = y * step * w;
    const to = (y + 1) * across + 1;
    for (let x = 0; x < columns; x++) cells[to + x] = mask[from + x * step]! >= HALF ? 1 : 0;
  }
  return { cells, across, step };
}

/** An upper edge that a loop has passed. */
const PASSED = 2;

/**
 * Follows the edge from the upper left corner of a cell, clockwise with the selection on the right hand, and back.
 * Answers its corners: x and y in turn.
 */
function follow({ cells, across, step }: Grid, start: number): number[] {
  // Right, down, left, up: the way to the next corner, and from there the cells on both hands that lie ahead. A
  // corner has the number of the cell below and to the right of it.
  const steps = [1, across, -1, -across];
  const onRight = [0, -1, -across - 1, -across];
  const onLeft = [-across, 0, -1, -across - 1];
  const points: number[] = [];
  let corner = start;
  let direction = 0;
  do {
    const x = corner % across;
    points.push((x - 1) * step, ((corner - x) / across - 1) * step);
    // Straight on, as long as the cell on the right hand is inside and the one on the left hand is not.
    for (;;) {
      if (direction === 0) cells[corner]! |= PASSED;
      corner += steps[direction]!;
      const right = cells[corner + onRight[direction]!];
      if (right && !cells[corner + onLeft[direction]!]) continue;
      direction = (direction + (right ? 3 : 1)) % 4;
      break;
    }
  } while (corner !== start || direction !== 0);
  return points;
}

/**
 * The edge of the selection at half strength as closed loops, in pixels of the layer. In one piece each, the dashes run
 * along it without a break.
 */
export function buildOutline(mask: Uint8Array, w: number, h: number): number[][] {
  const grid = gridOf(mask, w, h);
  const { cells, across } = grid;
  const loops: number[][] = [];
  for (let i = across; i < cells.length; i++) {
    if (cells[i] === 1 && !cells[i - across]) loops.push(follow(grid, i));
  }
  return loops;
}
