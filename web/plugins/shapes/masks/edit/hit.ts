import { bez, type FlatPath, type PathVertex, verts } from "../../../../model/path/bezier";

/** The part of a path that lies under the pointer: an outgoing or incoming handle, a vertex, or a segment. */
export interface PathHit {
  type: "out" | "in" | "vert" | "seg";
  /**
   * Index of the hit vertex, or of the vertex to which the hit handle belongs. For a segment, the index of the vertex
   * at its beginning.
   */
  i: number;
  /** How far along the hit segment the pointer is, from 0 (beginning) to 1 (end). 0 if no segment was hit. */
  u: number;
}

/** Distances in pixels of the viewer at which a handle or another part of a path is hit. */
const HANDLE_REACH_PX = 6;
export const PATH_REACH_PX = 7;
/** Number of straight segments by which a curve is approximated. */
const SEGMENTS_PER_CURVE = 24;

function handleAt(
  vertices: readonly PathVertex[],
  selectedVertices: readonly number[],
  px: number,
  py: number,
): PathHit | null {
  for (const [i, { x, y, ix, iy, ox, oy }] of vertices.entries()) {
    if (!selectedVertices.includes(i)) continue;
    const near = (dx: number, dy: number) =>
      (dx || dy) && Math.hypot(x + dx - px, y + dy - py) <= HANDLE_REACH_PX;
    if (near(ox, oy)) return { type: "out", i, u: 0 };
    if (near(ix, iy)) return { type: "in", i, u: 0 };
  }
  return null;
}

/**
 * Returns the position `u` (0 to 1) of the point on a curve that is nearest to (x, y), and the distance between both
 * points.
 */
function nearest(a: PathVertex, b: PathVertex, x: number, y: number): { u: number; distance: number } {
  let best = { u: 0, distance: Number.POSITIVE_INFINITY };
  let [px, py] = bez(a, b, 0);
  for (let k = 1; k <= SEGMENTS_PER_CURVE; k++) {
    const [qx, qy] = bez(a, b, k / SEGMENTS_PER_CURVE);
    const [dx, dy] = [qx - px, qy - py];
    const along = Math.min(1, Math.max(0, ((x - px) * dx + (y - py) * dy) / (dx * dx + dy * dy || 1)));
    const distance = Math.hypot(px + dx * along - x, py + dy * along - y);
    if (distance < best.distance) best = { u: (k - 1 + along) / SEGMENTS_PER_CURVE, distance };
    [px, py] = [qx, qy];
  }
  return best;
}

/**
 * Finds the part of a path at a point. The path is in pixels of the viewer. Only the handles of `selectedVertices` are
 * visible.
 */
export function hitPath(
  path: FlatPath,
  closed: boolean,
  selectedVertices: readonly number[],
  x: number,
  y: number,
): PathHit | null {
  const vertices = verts(path);
  const handle = handleAt(vertices, selectedVertices, x, y);
  if (handle) return handle;
  const vertex = vertices.findIndex((one) => Math.hypot(one.x - x, one.y - y) <= PATH_REACH_PX);
  if (vertex >= 0) return { type: "vert", i: vertex, u: 0 };
  let found: PathHit | null = null;
  let reach = PATH_REACH_PX;
  for (let i = 0; i < (closed ? vertices.length : vertices.length - 1); i++) {
    const { u, distance } = nearest(vertices[i]!, vertices[(i + 1) % vertices.length]!, x, y);
    if (distance >= reach) continue;
    reach = distance;
    found = { type: "seg", i, u };
  }
  return found;
}
