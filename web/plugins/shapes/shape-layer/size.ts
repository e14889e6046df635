import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { flat, verts } from "../../../model/path/bezier";
import { flatten } from "../../../model/path/polyline";
import { Shape } from "./api";
import { pathAt } from "./evaluate";

export type Axis = "x" | "y";

export interface GroupBox {
  x: number;
  y: number;
  w: number;
  h: number;
}

const pathsOf = (layer: Layer, id: string) =>
  Shape.groupList(layer).find((group) => group.id === id)?.paths ?? [];

/** What the group's paths span at a time, in their own coordinates; null without a point. */
export function groupBox(layer: Layer, id: string, t: number): GroupBox | null {
  const points = pathsOf(layer, id).flatMap((path) => flatten(pathAt(layer, path, t), path.closed !== false));
  if (!points.length) return null;
  const xs = points.map(([x]) => x);
  const ys = points.map(([, y]) => y);
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, w: Math.max(...xs) - x, h: Math.max(...ys) - y };
}

/** Stretches the group's paths about their middle; a line without extent on that axis stays. */
export function setGroupSize(layer: Layer, id: string, axis: Axis, length: number): void {
  const t = App.state.time;
  const box = groupBox(layer, id, t);
  const now = box && (axis === "x" ? box.w : box.h);
  if (!box || !now || now <= 1e-6 || !(length > 0)) return;
  const k = length / now;
  const middle = box[axis] + now / 2;
  for (const path of pathsOf(layer, id)) {
    const value = pathAt(layer, path, t);
    const stretched = verts(value.length ? value : path.path).map((at) =>
      axis === "x"
        ? { ...at, x: middle + (at.x - middle) * k, ix: at.ix * k, ox: at.ox * k }
        : { ...at, y: middle + (at.y - middle) * k, iy: at.iy * k, oy: at.oy * k },
    );
    const prop = `mask:${path.id}:path`;
    if (Anim.hasKeys(layer, prop)) Anim.setValue(layer, prop, flat(stretched), t);
    else path.path = flat(stretched);
  }
}
