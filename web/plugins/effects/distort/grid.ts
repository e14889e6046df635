import type { LayerSize } from "../../../core/records";
import { Mesh } from "../../../engine/mesh";
import type { UV } from "../distort-api";

const CELLS_PER_SIDE = 16;
/** Maximum number of cached meshes. */
const MAX_CACHED_MESHES = 32;

interface Grid {
  mesh: Mesh;
  /** Positions of the mesh points in the layer's frame, from 0 to 1. */
  points: UV[];
}

const grids = new Map<string, Grid>();

/**
 * Returns the positions of the mesh lines along one side of a layer. `bleed` is how far the layer's content extends
 * beyond its frame. If it isn't 0, there are additional outer lines.
 */
function gridLinePositions(side: number, bleed: number): number[] {
  const inner = Array.from({ length: CELLS_PER_SIDE + 1 }, (_, i) => bleed + (i / CELLS_PER_SIDE) * side);
  return bleed ? [0, ...inner, side + 2 * bleed] : inner;
}

/** Returns the point indexes of two triangles per cell. */
function trianglesOf(columns: number, rows: number): number[] {
  return Array.from({ length: (columns - 1) * (rows - 1) }, (_, cell) => {
    const a = Math.floor(cell / (columns - 1)) * columns + (cell % (columns - 1));
    return [a, a + 1, a + columns + 1, a, a + columns + 1, a + columns];
  }).flat();
}

/** Returns the mesh with which a layer's picture is deformed. */
export function gridOf({ w, h, bleed = 0 }: LayerSize): Grid {
  const key = [w, h, bleed].join();
  const cachedGrid = grids.get(key);
  if (cachedGrid) return cachedGrid;
  const [columns, rows] = [gridLinePositions(w, bleed), gridLinePositions(h, bleed)];
  const rest = rows.flatMap((y) => columns.flatMap((x) => [x, y]));
  const mesh = new Mesh(w + 2 * bleed, h + 2 * bleed, rest, trianglesOf(columns.length, rows.length));
  const points = rows.flatMap((y) => columns.map((x): UV => [(x - bleed) / w, (y - bleed) / h]));
  const grid = { mesh, points };
  if (grids.size >= MAX_CACHED_MESHES) grids.clear();
  grids.set(key, grid);
  return grid;
}
