import { MIN_SELECTED } from "../masks/refine";

/**
 * Maximum number of cells in the grid from which the selection's outline is computed. For larger masks, each cell
 * covers several pixels.
 */
const MAX_CELLS = 1_500_000;

interface Grid {
  /**
   * One value per grid cell: 1 inside the selection, otherwise 0. The grid has an additional empty cell on every
   * side, so no index is ever out of range.
   */
  cells: Uint8Array;
  /** Number of grid cells per row, and side of a cell in pixels. */
  cellsPerRow: number;
  cellSide: number;
}

function gridOf(mask: Uint8Array, w: number, h: number): Grid {
  let cellSide = 1;
  while ((w / cellSide) * (h / cellSide) > MAX_CELLS) cellSide++;
  const [columns, rows] = [Math.ceil(w / cellSide), Math.ceil(h / cellSide)];
  const cellsPerRow = columns + 2;
  const cells = new Uint8Array(cellsPerRow * (rows + 2));
  for (let y = 0; y < rows; y++) {
    const from = y * cellSide * w;
    const to = (y + 1) * cellsPerRow + 1;
    for (let x = 0; x < columns; x++) cells[to + x] = mask[from + x * cellSide]! >= MIN_SELECTED ? 1 : 0;
  }
  return { cells, cellsPerRow, cellSide };
}

/** Bit that marks grid cells whose upper edge already belongs to a traced outline. */
const VISITED = 2;

/**
 * Traces the outline of the selection clockwise, starting and ending at the upper left corner of the cell `start`.
 * Returns the corners as alternating x and y coordinates.
 */
function traceLoop({ cells, cellsPerRow, cellSide }: Grid, start: number): number[] {
  // A corner of a grid cell has the index of the cell to its lower right. Each list contains one offset for each
  // direction: right, down, left, up. `steps` leads from a corner to the next one.
  const steps = [1, cellsPerRow, -1, -cellsPerRow];
  // While the outline is followed in a direction, one grid cell lies on its right side and one on its left side. For
  // each of the four directions, these lists contain the offset from the present corner to that cell.
  const onRight = [0, -1, -cellsPerRow - 1, -cellsPerRow];
  const onLeft = [-cellsPerRow, 0, -1, -cellsPerRow - 1];
  const points: number[] = [];
  let corner = start;
  let direction = 0;
  do {
    const x = corner % cellsPerRow;
    points.push((x - 1) * cellSide, ((corner - x) / cellsPerRow - 1) * cellSide);
    // Follow the outline in the same direction as long as the grid cell on the right is selected and the cell on the
    // left isn't. Then turn.
    for (;;) {
      if (direction === 0) cells[corner]! |= VISITED;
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
 * Returns the edge of the selection as closed loops, in pixels of the layer. The viewer draws each loop as a moving
 * dashed line. Pixels count as selected if their mask value is at least half the maximum.
 */
export function buildOutline(mask: Uint8Array, w: number, h: number): number[][] {
  const grid = gridOf(mask, w, h);
  const { cells, cellsPerRow } = grid;
  const loops: number[][] = [];
  for (let i = cellsPerRow; i < cells.length; i++) {
    if (cells[i] === 1 && !cells[i - cellsPerRow]) loops.push(traceLoop(grid, i));
  }
  return loops;
}
