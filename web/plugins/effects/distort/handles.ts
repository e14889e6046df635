import { at, type Point } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Viewer } from "../../../panels/viewer/api";
import { now } from "../../../tools/edited-layers";
import { type DistortMode, DistortWarp, type UV } from "../distort-api";
import { distortCorners, gridPoint, homography, inverse, mapping, nearZero, project } from "./geometry";

/**
 * A corner or grid point that the user drags to deform a layer. The deformation is a list with two offsets for each
 * of these points, horizontal and vertical. `at` is the index of this point's first offset.
 */
export interface Handle extends Point {
  at: number;
  /** Position in the layer's picture without the deformation. Both coordinates are from 0 to 1. */
  home: UV;
}

/** Maximum distance in pixels at which a press grabs a handle. */
const HANDLE_REACH_PX = 9;

/** Returns a function that converts points of the layer's frame into positions in the viewer. */
export function toStage(layer: Layer, t = now()): (point: UV) => Point {
  const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(layer, t);
  const world = Renderer.worldMatrix(layer, t);
  return ([u, v]) => {
    return Viewer.compToScreen(...at(world, [cx + (u - 0.5) * w, cy + (v - 0.5) * h]));
  };
}

/**
 * Converts a point of the composition into a point of the layer's frame, where (0, 0) is the top left corner and (1,
 * 1) the bottom right one.
 */
function toFrame(layer: Layer, x: number, y: number, t = now()): UV {
  const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(layer, t);
  const local = Renderer.toLocal(layer, t, x, y);
  return [(local.x - cx) / (w || 1) + 0.5, (local.y - cy) / (h || 1) + 0.5];
}

/**
 * Returns the perspective transform that results from moving the layer's corners, or null if no corner was moved. This
 * transform also moves the grid points that the user can drag.
 */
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

/** Returns the nearest handle at a point. If several are equally near, the last one is returned. */
export function handleAt(handles: readonly Handle[], x: number, y: number): Handle | null {
  const distance = (one: Handle) => Math.hypot(one.x - x, one.y - y);
  const near = handles.filter((one) => distance(one) <= HANDLE_REACH_PX);
  return near.reduce<Handle | null>(
    (best, one) => (best && distance(best) < distance(one) ? best : one),
    null,
  );
}

/** Returns the offsets that move a handle to a point of the composition. */
export function offsetsTowards(layer: Layer, mode: DistortMode, { home }: Handle, x: number, y: number): UV {
  let point = toFrame(layer, x, y);
  const map = mode === "warp" ? perspective(layer) : null;
  const inverseTransform = map && inverse(map);
  if (inverseTransform) point = project(inverseTransform, point);
  return [point[0] - home[0], point[1] - home[1]];
}

/** Returns the lines of the deformation grid as points in the viewer. */
export function gridLines(layer: Layer): Point[][] {
  const map = mapping(DistortWarp.value(layer, "distort", now()), DistortWarp.value(layer, "warp", now()));
  const stage = toStage(layer);
  const along = (point: (k: number) => UV) => Array.from({ length: 17 }, (_, k) => stage(map(point(k / 16))));
  return [0, 0.5, 1].flatMap((fixed) => [along((k) => [k, fixed]), along((k) => [fixed, k])]);
}
