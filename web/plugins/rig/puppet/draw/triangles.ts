/*
 * Draws a deformed picture on a 2D canvas, one triangle at a time. The whole picture is drawn for
 * each triangle, through the affine transform that takes the original corners to their deformed
 * places, and a slightly enlarged clip hides the rest.
 */
import type { Mesh } from "../kernel/mesh";

type Ctx = CanvasRenderingContext2D;

/** By how many pixels of the screen neighbouring triangles overlap, so that no seam shows. */
const OVERLAP = 0.9;

/** Each triangle a clipped and turned piece of the picture, for pages without a graphics processor. */
export function drawTriangles(ctx: Ctx, picture: CanvasImageSource, mesh: Mesh, out: Float32Array): void {
  const { a, b } = ctx.getTransform();
  // Converts screen pixels to canvas units: at a scale of 2, corners move outwards by 0.45.
  const grow = OVERLAP / (Math.hypot(a, b) || 1);
  ctx.imageSmoothingEnabled = true;
  for (let i = 0; i < mesh.idx.length; i += 3) {
    const corners = [mesh.idx[i]!, mesh.idx[i + 1]!, mesh.idx[i + 2]!];
    drawTriangle(ctx, picture, mesh, out, corners, grow);
  }
}

function drawTriangle(
  ctx: Ctx,
  picture: CanvasImageSource,
  { u, v, w, h }: Mesh,
  out: Float32Array,
  corners: number[],
  grow: number,
): void {
  const [u0, u1, u2] = corners.map((k) => u[k]!) as [number, number, number];
  const [v0, v1, v2] = corners.map((k) => v[k]!) as [number, number, number];
  const [x0, x1, x2] = corners.map((k) => out[2 * k]!) as [number, number, number];
  const [y0, y1, y2] = corners.map((k) => out[2 * k + 1]!) as [number, number, number];
  const area = (u1 - u0) * (v2 - v0) - (u2 - u0) * (v1 - v0);
  // Without an area, the divisions in `slope` would give infinite or NaN values.
  if (Math.abs(area) < 1e-6) return;
  // Returns the change per unit of u and of v. Corners (0, 0), (10, 0) and (0, 10) with x values
  // 5, 25 and 5 give a = 2 and c = 0.
  const slope = (p0: number, p1: number, p2: number) => [
    ((p1 - p0) * (v2 - v0) - (p2 - p0) * (v1 - v0)) / area,
    ((p2 - p0) * (u1 - u0) - (p1 - p0) * (u2 - u0)) / area,
  ];
  const [a, c] = slope(x0, x1, x2) as [number, number];
  const [b, d] = slope(y0, y1, y2) as [number, number];

  ctx.save();
  ctx.beginPath();
  const [cx, cy] = [(x0 + x1 + x2) / 3, (y0 + y1 + y2) / 3];
  for (const [x, y] of [
    [x0, y0],
    [x1, y1],
    [x2, y2],
  ] as const) {
    const away = Math.hypot(x - cx, y - cy) || 1;
    ctx.lineTo(x + ((x - cx) * grow) / away, y + ((y - cy) * grow) / away);
  }
  // Clip before transforming, because the path consists of deformed positions.
  ctx.clip();
  ctx.transform(a, b, c, d, x0 - a * u0 - c * v0, y0 - b * u0 - d * v0);
  ctx.drawImage(picture, 0, 0, w, h);
  ctx.restore();
}
