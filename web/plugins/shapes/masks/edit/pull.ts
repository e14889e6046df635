import { type FlatPath, flat, type PathVertex, verts } from "../../../../model/path/bezier";
import type { PathHit } from "./hit";

const isSmooth = ({ ix, iy, ox, oy }: PathVertex) =>
  Math.abs(ix * oy - iy * ox) < 0.001 * (Math.hypot(ix, iy) * Math.hypot(ox, oy) + 1) &&
  ix * ox + iy * oy < 0;

/**
 * Moves one handle of a vertex. If the vertex is smooth, the other handle stays opposite. With `mirror`, it also gets
 * the same length.
 */
function pullHandle(at: PathVertex, side: "in" | "out", dx: number, dy: number, mirror: boolean): PathVertex {
  const { x, y, ix, iy, ox, oy } = at;
  const [handle, other] =
    side === "out"
      ? [
          [ox, oy],
          [ix, iy],
        ]
      : [
          [ix, iy],
          [ox, oy],
        ];
  const [hx, hy] = [handle[0]! + dx, handle[1]! + dy];
  let [tx, ty] = other as [number, number];
  if (mirror || isSmooth(at)) {
    const length = Math.hypot(hx, hy);
    const k = length ? (mirror ? length : Math.hypot(tx, ty)) / length : 0;
    [tx, ty] = [-hx * k, -hy * k];
  }
  return side === "out" ? { x, y, ix: tx, iy: ty, ox: hx, oy: hy } : { x, y, ix: hx, iy: hy, ox: tx, oy: ty };
}

/**
 * Returns the path after the user has dragged a vertex, handle or segment by (`dx`, `dy`). A selected vertex takes
 * all selected vertices along. `mirror` keeps the two handles of a vertex symmetric.
 */
export function draggedPath(
  base: FlatPath,
  { type, i }: PathHit,
  selectedVertices: readonly number[],
  dx: number,
  dy: number,
  mirror: boolean,
): FlatPath {
  const vertices = verts(base);
  if (type === "in" || type === "out") {
    vertices[i] = pullHandle(vertices[i]!, type, dx, dy, mirror);
    return flat(vertices);
  }
  const segment = [i, (i + 1) % vertices.length];
  const moving = type === "seg" ? segment : selectedVertices.includes(i) ? selectedVertices : [i];
  return flat(vertices.map((at, k) => (moving.includes(k) ? { ...at, x: at.x + dx, y: at.y + dy } : at)));
}
