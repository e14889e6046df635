import type { LayerSize } from "../../../../core/records";
import type { PuppetMesh } from "../../puppet-api";

export interface MeshOptions {
  /** Number of mesh cells along the longer side of the picture. */
  density: number;
  /** Number of mesh cells to add around the visible part of the picture. */
  expand: number;
}

/** Tells whether a pixel of the picture is visible. Null means that all pixels are visible. */
export type Opaque = ((x: number, y: number) => boolean) | null;

const MIN_CELLS = 4;
const MAX_CELLS = 120;

function cellSize(w: number, h: number, density: number): number {
  const cells = Math.min(MAX_CELLS, Math.max(MIN_CELLS, Math.round(density) || MIN_CELLS));
  return Math.max(MIN_CELLS, Math.ceil(Math.max(w, h) / cells));
}

/**
 * Returns the positions of the mesh's grid lines along one side of a picture with the length `size`.
 *
 * If the user has painted beyond the edges, the picture has grown. Its original area lies between `from` and `to` and
 * keeps its grid lines, which are `cell` apart. In the new area, they are `outer` apart.
 */
function gridLines(size: number, from: number, to: number, cell: number, outer: number): number[] {
  const lines: number[] = [];
  for (let at = from; at < to; at += cell) lines.push(at);
  lines.push(to);
  while (lines[0]! > 0) lines.unshift(Math.max(0, lines[0]! - outer));
  while (lines.at(-1)! < size) lines.push(Math.min(size, lines.at(-1)! + outer));
  return lines;
}

interface Grid {
  xs: readonly number[];
  ys: readonly number[];
  cell: number;
}

function gridOf(w: number, h: number, density: number, frame: LayerSize): Grid {
  const cell = cellSize(frame.w, frame.h, density);
  const outer = Math.max(cell, cellSize(w, h, density));
  const left = (w - frame.w) / 2 + (frame.cx ?? 0);
  const top = (h - frame.h) / 2 + (frame.cy ?? 0);
  return {
    xs: gridLines(w, left, left + frame.w, cell, outer),
    ys: gridLines(h, top, top + frame.h, cell, outer),
    cell,
  };
}

function isOpaque(opaque: Opaque, { xs, ys, cell }: Grid, i: number, j: number): boolean {
  if (!opaque) return true;
  const step = Math.max(1, Math.floor(cell / 10));
  for (let y = ys[j]!; y < ys[j + 1]!; y += step) {
    for (let x = xs[i]!; x < xs[i + 1]!; x += step) if (opaque(x, y)) return true;
  }
  return false;
}

function grow(kept: Uint8Array, columns: number, rows: number): Uint8Array {
  const grown = kept.slice();
  for (let j = 0; j < rows; j++) {
    for (let i = 0; i < columns; i++) {
      if (!kept[j * columns + i]) continue;
      for (let y = Math.max(0, j - 1); y <= Math.min(rows - 1, j + 1); y++) {
        grown.fill(1, y * columns + Math.max(0, i - 1), y * columns + Math.min(columns - 1, i + 1) + 1);
      }
    }
  }
  return grown;
}

function keptCells(grid: Grid, expand: number, opaque: Opaque) {
  const columns = grid.xs.length - 1;
  const rows = grid.ys.length - 1;
  let kept = new Uint8Array(columns * rows);
  for (let j = 0; j < rows; j++) {
    for (let i = 0; i < columns; i++) if (isOpaque(opaque, grid, i, j)) kept[j * columns + i] = 1;
  }
  for (let ring = Math.round(expand) || 0; ring > 0; ring--) kept = grow(kept, columns, rows) as typeof kept;
  return { columns, rows, kept };
}

/** Builds the mesh. `frame`: the area that the picture had before the user painted beyond its edge. */
export function buildMesh(
  w: number,
  h: number,
  { density, expand }: MeshOptions,
  opaque: Opaque,
  frame: LayerSize = { w, h },
): PuppetMesh {
  const grid = gridOf(w, h, density, frame);
  const { columns, rows, kept } = keptCells(grid, expand, opaque);
  const numbers = new Int32Array((columns + 1) * (rows + 1)).fill(-1);
  const points: number[] = [];
  const triangles: number[] = [];
  const vertex = (i: number, j: number): number => {
    const corner = j * (columns + 1) + i;
    if (numbers[corner]! < 0) {
      numbers[corner] = points.length / 2;
      points.push(grid.xs[i]!, grid.ys[j]!);
    }
    return numbers[corner]!;
  };
  for (let j = 0; j < rows; j++) {
    for (let i = 0; i < columns; i++) {
      if (!kept[j * columns + i]) continue;
      const [a, b, c, d] = [vertex(i, j), vertex(i + 1, j), vertex(i, j + 1), vertex(i + 1, j + 1)];
      triangles.push(a, b, c, b, d, c);
    }
  }
  const n = points.length / 2;
  const u = Float32Array.from({ length: n }, (_, k) => points[2 * k]!);
  const v = Float32Array.from({ length: n }, (_, k) => points[2 * k + 1]!);
  return {
    w,
    h,
    cell: grid.cell,
    n,
    rx: u.map((x) => x - w / 2),
    ry: v.map((y) => y - h / 2),
    u,
    v,
    idx: Uint32Array.from(triangles),
  };
}

interface Found {
  x: number;
  y: number;
  /**
   * Tells how far the searched point lies outside the triangle: the sum of its squared negative barycentric
   * coordinates, or 0 inside the triangle.
   */
  miss: number;
}

/**
 * Converts a point (`px`, `py`) of the deformed mesh to its original position. `deformedVertices` contains the x and
 * y coordinates of the mesh's vertices. Also works for points slightly outside the mesh.
 */
export function restingPoint(
  mesh: PuppetMesh,
  deformedVertices: Float32Array,
  px: number,
  py: number,
): Found | null {
  const { idx, rx, ry } = mesh;
  let best: Found | null = null;
  for (let i = 0; i < idx.length; i += 3) {
    const [a, b, c] = [idx[i]!, idx[i + 1]!, idx[i + 2]!];
    const [ax, ay] = [deformedVertices[2 * a]!, deformedVertices[2 * a + 1]!];
    const [bx, by] = [deformedVertices[2 * b]! - ax, deformedVertices[2 * b + 1]! - ay];
    const [cx, cy] = [deformedVertices[2 * c]! - ax, deformedVertices[2 * c + 1]! - ay];
    const area = bx * cy - cx * by;
    if (Math.abs(area) < 1e-12) continue;
    const beta = ((px - ax) * cy - cx * (py - ay)) / area;
    const gamma = (bx * (py - ay) - (px - ax) * by) / area;
    const alpha = 1 - beta - gamma;
    const outside = [alpha, beta, gamma].map((part) => Math.min(0, part));
    const inside = outside.every((part) => part >= -1e-3);
    const miss = inside ? 0 : outside.reduce((sum, part) => sum + part * part, 0);
    if (best && miss >= best.miss) continue;
    best = {
      x: alpha * rx[a]! + beta * rx[b]! + gamma * rx[c]!,
      y: alpha * ry[a]! + beta * ry[b]! + gamma * ry[c]!,
      miss,
    };
    if (inside) return best;
  }
  return best;
}
