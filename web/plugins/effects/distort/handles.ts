import { at, type Point } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Viewer } from "../../../panels/viewer/api";
import { now } from "../../../tools/edited-layers";
import { type DistortMode, DistortWarp, type UV } from "../distort-api";
import { distortCorners, gridPoint, homography, inverse, mapping, nearZero, project } from "./geometry";

/** A corner, or a point of the grid: `at` is where its offsets begin in the value. */
export interface Handle extends Point {
  at: number;
  /** Where it stands without a deformation. */
  home: UV;
}

/** Within this distance (px) a press takes a handle. */
const REACH = 9;

/** From the layer's frame to the stage. */
export function toStage(layer: Layer, t = now()): (point: UV) => Point {
  const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(layer, t);
  const world = Renderer.worldMatrix(layer, t);
  return ([u, v]) => {
    return Viewer.compToScreen(...at(world, [cx + (u - 0.5) * w, cy + (v - 0.5) * h]));
  };
}

/** From the composition to the layer's frame. */
function toFrame(layer: Layer, x: number, y: number, t = now()): UV {
  const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(layer, t);
  const local = Renderer.toLocal(layer, t, x, y);
  return [(local.x - cx) / (w || 1) + 0.5, (local.y - cy) / (h || 1) + 0.5];
}

/** The perspective that carries the points of the grid; null without a distortion. */
function perspective(layer: Layer): ReturnType<typeof homography> | null {
  const distort = DistortWarp.value(layer, "distort", now());
  return nearZero(distort) ? null : homography(distortCorners(distort));
}

export function handlesOf(layer: Layer, mode: DistortMode): Handle[] {
  const stage = toStage(layer);
  if (mode === "distort") {
    const corners = distortCorners(DistortWarp.value(layer, "distort", now()));
    return corners.map((corner, k) => ({ ...stage(corner), at: 2 * k, home: distortCorners([])[k]! }));
  }
  const warp = DistortWarp.value(layer, "warp", now());
  const map = perspective(layer);
  return Array.from({ length: 9 }, (_, k) => {
    const [column, row] = [k % 3, Math.floor(k / 3)];
    const point = gridPoint(warp, column, row);
    return { ...stage(map ? project(map, point) : point), at: 2 * k, home: [column / 2, row / 2] };
  });
}

/** The nearest handle under the pointer; of equally near ones the later. */
export function handleAt(handles: readonly Handle[], x: number, y: number): Handle | null {
  const distance = (one: Handle) => Math.hypot(one.x - x, one.y - y);
  const near = handles.filter((one) => distance(one) <= REACH);
  return near.reduce<Handle | null>(
    (best, one) => (best && distance(best) < distance(one) ? best : one),
    null,
  );
}

/** The offsets that bring a handle to a point of the composition. */
export function pulledTo(layer: Layer, mode: DistortMode, { home }: Handle, x: number, y: number): UV {
  let point = toFrame(layer, x, y);
  const map = mode === "warp" ? perspective(layer) : null;
  const back = map && inverse(map);
  if (back) point = project(back, point);
  return [point[0] - home[0], point[1] - home[1]];
}

/** The lines of the warp grid, each as points on the stage. */
export function gridLines(layer: Layer): Point[][] {
  const map = mapping(DistortWarp.value(layer, "distort", now()), DistortWarp.value(layer, "warp", now()));
  const stage = toStage(layer);
  const along = (point: (k: number) => UV) => Array.from({ length: 17 }, (_, k) => stage(map(point(k / 16))));
  return [0, 0.5, 1].flatMap((fixed) => [along((k) => [k, fixed]), along((k) => [fixed, k])]);
}
