import type { Matrix } from "../../core/records";

/** Bézier paths for masks, shapes, motion paths and selections. The functions never modify their arguments. */

/**
 * A path as a flat list with six numbers per vertex: x, y, incoming handle x and y, outgoing handle x and y. Handles
 * are relative to their vertex; both are zero at a corner. The owner stores whether the path is closed.
 *
 * Never modify a path: computed values are cached by array.
 */
export type FlatPath = number[];

/**
 * A vertex of a path. `ix` and `iy` are the incoming handle, `ox` and `oy` the outgoing one; both are relative to the
 * vertex.
 */
export interface PathVertex {
  x: number;
  y: number;
  ix: number;
  iy: number;
  ox: number;
  oy: number;
}

export type PathPoint = [x: number, y: number];

/** A drawing context or a `Path2D`. */
export type PathSink = Pick<CanvasPath, "moveTo" | "bezierCurveTo" | "closePath">;

const FIELDS = 6;
/** Length of the handles with which four curves approximate a circle of radius 1. */
const CIRCLE_HANDLE = 0.5522847498;

/** Returns the number of complete vertices in a flat path, which has six numbers for each vertex. */
export const vertexCount = (flat: readonly number[]): number => Math.floor(flat.length / FIELDS);

export const corner = (x: number, y: number): PathVertex => ({ x, y, ix: 0, iy: 0, ox: 0, oy: 0 });

export function verts(flat: readonly number[]): PathVertex[] {
  return Array.from({ length: vertexCount(flat) }, (_, i) => {
    const [x, y, ix, iy, ox, oy] = flat.slice(i * FIELDS, (i + 1) * FIELDS) as [
      number,
      number,
      number,
      number,
      number,
      number,
    ];
    return { x, y, ix, iy, ox, oy };
  });
}

export function flat(vertices: readonly PathVertex[]): FlatPath {
  return vertices.flatMap(({ x, y, ix, iy, ox, oy }) => [x, y, ix, iy, ox, oy]);
}

/** Returns a rectangle between two opposite corners, clockwise from the top left corner. */
export function rect(x0: number, y0: number, x1: number, y1: number): FlatPath {
  const [left, right] = [Math.min(x0, x1), Math.max(x0, x1)];
  const [top, bottom] = [Math.min(y0, y1), Math.max(y0, y1)];
  return flat([corner(left, top), corner(right, top), corner(right, bottom), corner(left, bottom)]);
}

/** Returns an ellipse, clockwise from its top. */
export function ellipse(cx: number, cy: number, rx: number, ry: number): FlatPath {
  const [a, b] = [rx * CIRCLE_HANDLE, ry * CIRCLE_HANDLE];
  return flat([
    { x: cx, y: cy - ry, ix: -a, iy: 0, ox: a, oy: 0 },
    { x: cx + rx, y: cy, ix: 0, iy: -b, ox: 0, oy: b },
    { x: cx, y: cy + ry, ix: a, iy: 0, ox: -a, oy: 0 },
    { x: cx - rx, y: cy, ix: 0, iy: b, ox: 0, oy: -b },
  ]);
}

/** Adds the path to `sink`. A single vertex draws nothing. */
export function addTo(sink: PathSink, path: readonly number[], closed: boolean): void {
  const count = vertexCount(path);
  if (!count) return;
  sink.moveTo(path[0]!, path[1]!);
  if (count < 2) return;
  for (let i = 0; i < (closed ? count : count - 1); i++) {
    const a = i * FIELDS;
    const b = ((i + 1) % count) * FIELDS;
    const [x, y] = [path[b]!, path[b + 1]!];
    const [ox, oy] = [path[a]! + path[a + 4]!, path[a + 1]! + path[a + 5]!];
    sink.bezierCurveTo(ox, oy, x + path[b + 2]!, y + path[b + 3]!, x, y);
  }
  if (closed) sink.closePath();
}

/** Replaces the context's current path. The result is empty if there are fewer than two vertices. */
export function trace(ctx: CanvasRenderingContext2D, path: readonly number[], closed: boolean): void {
  ctx.beginPath();
  if (vertexCount(path) > 1) addTo(ctx, path, closed);
}

/** Returns the path transformed by a matrix. */
export function transformed(path: readonly number[], [a, b, c, d, e, f]: Matrix): FlatPath {
  const moved: FlatPath = [];
  for (let i = 0; i + 1 < path.length; i += 2) {
    const [x, y] = [path[i]!, path[i + 1]!];
    // Handles are relative to their vertex, so they are not translated.
    const shift = i % FIELDS === 0 ? 1 : 0;
    moved.push(a * x + c * y + e * shift, b * x + d * y + f * shift);
  }
  return moved;
}

/** Returns the point at fraction `u` of the curve between two vertices. */
export function bez(a: PathVertex, b: PathVertex, u: number): PathPoint {
  const v = 1 - u;
  const [k0, k1, k2, k3] = [v * v * v, 3 * v * v * u, 3 * v * u * u, u * u * u];
  return [
    k0 * a.x + k1 * (a.x + a.ox) + k2 * (b.x + b.ix) + k3 * b.x,
    k0 * a.y + k1 * (a.y + a.oy) + k2 * (b.y + b.iy) + k3 * b.y,
  ];
}

export interface PathSplit {
  /** The new vertex. It splits the curve from vertex `a` to vertex `b` without changing its shape. */
  v: PathVertex;
  /** New outgoing handle of vertex `a`, with which the curve keeps its shape. */
  a2: Pick<PathVertex, "ox" | "oy">;
  /** New incoming handle of vertex `b`, with which the curve keeps its shape. */
  b2: Pick<PathVertex, "ix" | "iy">;
}

/** Divides the curve from vertex `a` to vertex `b` at the fraction `u` (from 0 to 1). */
export function split(a: PathVertex, b: PathVertex, u: number): PathSplit {
  const lerp = (p: PathPoint, q: PathPoint): PathPoint => [
    p[0] + (q[0] - p[0]) * u,
    p[1] + (q[1] - p[1]) * u,
  ];
  const p1: PathPoint = [a.x + a.ox, a.y + a.oy];
  const p2: PathPoint = [b.x + b.ix, b.y + b.iy];
  const [q0, q1, q2] = [lerp([a.x, a.y], p1), lerp(p1, p2), lerp(p2, [b.x, b.y])];
  const [r0, r1] = [lerp(q0, q1), lerp(q1, q2)];
  const [x, y] = lerp(r0, r1);
  return {
    v: { x, y, ix: r0[0] - x, iy: r0[1] - y, ox: r1[0] - x, oy: r1[1] - y },
    a2: { ox: q0[0] - a.x, oy: q0[1] - a.y },
    b2: { ix: q2[0] - b.x, iy: q2[1] - b.y },
  };
}

/**
 * Returns the vertex with smooth handles, parallel to the line between its neighbours. The first and last vertex of
 * an open path get only one handle.
 */
export function smoothFrom(vertices: readonly PathVertex[], i: number, closed: boolean): PathVertex {
  const at = vertices[i]!;
  const before = vertices[i - 1] ?? ((closed && vertices.at(-1)) || at);
  const after = vertices[i + 1] ?? ((closed && vertices[0]) || at);
  const [dx, dy] = [after.x - before.x, after.y - before.y];
  const third = (Math.hypot(dx, dy) || 1) * 3;
  const into = Math.hypot(before.x - at.x, before.y - at.y) / third;
  const out = Math.hypot(after.x - at.x, after.y - at.y) / third;
  return { x: at.x, y: at.y, ix: -dx * into, iy: -dy * into, ox: dx * out, oy: dy * out };
}
