import type { PuppetMesh } from "../../puppet-api";

export interface MeshOptions {
  /** Cells along the longer side. */
  density: number;
  /** Rings of cells around the opaque part. */
  expand: number;
}

/** Whether a pixel of the picture is more than a trace; null: every one is. */
export type Opaque = ((x: number, y: number) => boolean) | null;

const LEAST = 4;
const MOST = 120;

function cellSize(w: number, h: number, density: number): number {
  const cells = Math.min(MOST, Math.max(LEAST, Math.round(density) || LEAST));
  return Math.max(LEAST, Math.ceil(Math.max(w, h) / cells));
}

function isOpaque(opaque: Opaque, x0: number, y0: number, cell: number, w: number, h: number): boolean {
  if (!opaque) return true;
  const step = Math.max(1, Math.floor(cell / 10));
  for (let y = y0; y < Math.min(h, y0 + cell); y += step) {
    for (let x = x0; x < Math.min(w, x0 + cell); x += step) if (opaque(x, y)) return true;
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

function keptCells(w: number, h: number, cell: number, expand: number, opaque: Opaque) {
  const columns = Math.ceil(w / cell);
  const rows = Math.ceil(h / cell);
  let kept = new Uint8Array(columns * rows);
  for (let j = 0; j < rows; j++) {
    for (let i = 0; i < columns; i++) {
      if (isOpaque(opaque, i * cell, j * cell, cell, w, h)) kept[j * columns + i] = 1;
    }
  }
  for (let ring = Math.round(expand) || 0; ring > 0; ring--) kept = grow(kept, columns, rows) as typeof kept;
  return { columns, rows, kept };
}

export function buildMesh(
  w: number,
  h: number,
  { density, expand }: MeshOptions,
  opaque: Opaque,
): PuppetMesh {
  const cell = cellSize(w, h, density);
  const { columns, rows, kept } = keptCells(w, h, cell, expand, opaque);
  const numbers = new Int32Array((columns + 1) * (rows + 1)).fill(-1);
  const points: number[] = [];
  const triangles: number[] = [];
  const vertex = (i: number, j: number): number => {
    const corner = j * (columns + 1) + i;
    if (numbers[corner]! < 0) {
      numbers[corner] = points.length / 2;
      points.push(Math.min(w, i * cell), Math.min(h, j * cell));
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
    cell,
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
  /** How far outside its triangle the point lies. */
  miss: number;
}

/** What `out` has moved to a point: the resting point, also a little beside the mesh. */
export function restingPoint(mesh: PuppetMesh, out: Float32Array, px: number, py: number): Found | null {
  const { idx, rx, ry } = mesh;
  let best: Found | null = null;
  for (let i = 0; i < idx.length; i += 3) {
    const [a, b, c] = [idx[i]!, idx[i + 1]!, idx[i + 2]!];
    const [ax, ay] = [out[2 * a]!, out[2 * a + 1]!];
    const [bx, by] = [out[2 * b]! - ax, out[2 * b + 1]! - ay];
    const [cx, cy] = [out[2 * c]! - ax, out[2 * c + 1]! - ay];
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
