import type { LayerSize } from "../../../core/records";
import { Mesh } from "../../../engine/mesh";
import type { UV } from "../distort-api";

const CELLS = 16;
/** Meshes of so many sizes are kept. */
const MOST = 32;

interface Grid {
  mesh: Mesh;
  /** Its corners in the frame. */
  points: UV[];
}

const grids = new Map<string, Grid>();

/** Where the lines of the grid cross a side, in units; the outer ones go around what reaches beyond the frame. */
function lines(side: number, bleed: number): number[] {
  const inner = Array.from({ length: CELLS + 1 }, (_, i) => bleed + (i / CELLS) * side);
  return bleed ? [0, ...inner, side + 2 * bleed] : inner;
}

/** The corners of two triangles for each cell. */
function trianglesOf(columns: number, rows: number): number[] {
  return Array.from({ length: (columns - 1) * (rows - 1) }, (_, cell) => {
    const a = Math.floor(cell / (columns - 1)) * columns + (cell % (columns - 1));
    return [a, a + 1, a + columns + 1, a, a + columns + 1, a + columns];
  }).flat();
}

/** A grid over a layer's picture. */
export function gridOf({ w, h, bleed = 0 }: LayerSize): Grid {
  const key = [w, h, bleed].join();
  const known = grids.get(key);
  if (known) return known;
  const [columns, rows] = [lines(w, bleed), lines(h, bleed)];
  const rest = rows.flatMap((y) => columns.flatMap((x) => [x, y]));
  const mesh = new Mesh(w + 2 * bleed, h + 2 * bleed, rest, trianglesOf(columns.length, rows.length));
  const points = rows.flatMap((y) => columns.map((x): UV => [(x - bleed) / w, (y - bleed) / h]));
  const grid = { mesh, points };
  if (grids.size >= MOST) grids.clear();
  grids.set(key, grid);
  return grid;
}
