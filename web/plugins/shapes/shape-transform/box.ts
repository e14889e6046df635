import { App } from "../../../core/app";
import type { ToolEvent } from "../../../core/defs";
import { mulMat, type Point, pointAt } from "../../../core/geometry";
import type { ViewerApi } from "../../../core/ports";
import type { Layer, Matrix } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { boundsOf, flatten, type PathBox } from "../../../model/path/polyline";
import { now } from "../../../tools/edited-layers";
import { isMiddleOfSmall, KNOB_DISTANCE_PX } from "../../../tools/grip";
import type { ShapeGroupEntry } from "../shape-layer-api";
import { type GroupBox, type GroupHandle, ShapeXf, type ShapeXfApi } from "../shape-transform-api";

/**
 * The selected group of a shape layer has handles in the viewer. The pointer hits a handle within this distance in
 * pixels. `anchor` moves the anchor point, `knob` rotates, `handle` scales, and `ring` is a zone outside the corners
 * that also rotates.
 */
const REACH_PX = { anchor: 8, knob: 9, handle: 7, ring: 24 };
const FIELDS = ["posX", "posY", "anchorX", "anchorY", "scaleX", "scaleY", "rot"] as const;

const middle = (a: Point, b: Point): Point => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 });

export const groupOf = (layer: Layer | null, id: string | null): ShapeGroupEntry | undefined =>
  layer ? App.Shape?.groupList(layer).find((group) => group.id === id) : undefined;

/** Whether the group was never moved, rotated or scaled. Then its centre serves as its anchor. */
export function isPristine(layer: Layer, group: ShapeGroupEntry): boolean {
  return FIELDS.every((field) => {
    const value = Anim.getStatic(layer, group.prop(field));
    const fallback = App.Shape!.TF_DEF[field];
    const isDefault = typeof value !== "number" || Math.abs(value - fallback) <= 1e-9;
    return isDefault && !Anim.hasKeys(layer, group.prop(field));
  });
}

/** Widens a side of a bounding box that has almost no length, so that the user can grab a straight line. */
const widened = (from: number, to: number): [number, number] =>
  to - from < 2 ? [from - 1, to + 1] : [from, to];

function spanOf(layer: Layer, group: ShapeGroupEntry, t: number): PathBox | null {
  const points = group.paths.flatMap(({ id, closed }) => {
    const value = Anim.value(layer, `mask:${id}:path`, t);
    return Array.isArray(value) ? flatten(value, closed !== false) : [];
  });
  const box = boundsOf(points);
  if (!box) return null;
  const [x0, x1] = widened(box.x0, box.x1);
  const [y0, y1] = widened(box.y0, box.y1);
  return { x0, y0, x1, y1 };
}

function anchorOf(layer: Layer, group: ShapeGroupEntry, { x0, y0, x1, y1 }: PathBox, t: number): Point {
  if (isPristine(layer, group)) return { x: (x0 + x1) / 2, y: (y0 + y1) / 2 };
  const field = (name: string) => Number(Anim.value(layer, group.prop(name), t)) || 0;
  return { x: field("anchorX"), y: field("anchorY") };
}

function knobOf(top: Point, center: Point): Point {
  const [dx, dy] = [top.x - center.x, top.y - center.y];
  const length = Math.hypot(dx, dy) || 1;
  return { x: top.x + (dx / length) * KNOB_DISTANCE_PX, y: top.y + (dy / length) * KNOB_DISTANCE_PX };
}

/** Computes the frame of the selected group and its handles. */
export const boxes = {
  /**
   * A group's position is relative to its layer, or to the bone that moves the group. Returns the transform from these
   * coordinates to the composition.
   */
  parentMat(layer: Layer, group: ShapeGroupEntry, t: number): Matrix {
    const world = Renderer.worldMatrix(layer, t);
    const boneTransform = App.Shape?.groupPre(layer, group, t);
    return boneTransform ? mulMat(world, boneTransform) : world;
  },

  /** Returns the transform from the coordinates of the group's paths to the composition. */
  pathMat: (layer: Layer, group: ShapeGroupEntry, t: number): Matrix =>
    mulMat(Renderer.worldMatrix(layer, t), App.Shape!.groupMatrix(layer, group, t)),

  geo(viewer: ViewerApi): GroupBox | null {
    const t = now();
    const layer = App.getLayer(ShapeXf.state.lid);
    const group = groupOf(layer, ShapeXf.state.gid);
    const b = layer && group && Renderer.isActive(layer, t) ? spanOf(layer, group, t) : null;
    if (!layer || !group || !b) return null;
    const pathToComp = ShapeXf.pathMat(layer, group, t);
    const stage = (point: Point) => {
      const { x, y } = pointAt(pathToComp, point.x, point.y);
      return viewer.compToScreen(x, y);
    };
    const { x0, y0, x1, y1 } = b;
    const c = [
      stage({ x: x0, y: y0 }),
      stage({ x: x1, y: y0 }),
      stage({ x: x1, y: y1 }),
      stage({ x: x0, y: y1 }),
    ];
    const mids = c.map((corner, i) => middle(corner, c[(i + 1) % 4]!));
    const centre = middle(c[0]!, c[2]!);
    const anchor = anchorOf(layer, group, b, t);
    const at = { anchor, anchorComp: pointAt(pathToComp, anchor.x, anchor.y), anchorStage: stage(anchor) };
    return { layer, group, t, E: pathToComp, b, c, mids, cen: centre, knob: knobOf(mids[0]!, centre), ...at };
  },

  hitHandle(box: GroupBox, { sx, sy }: Pick<ToolEvent, "sx" | "sy">): GroupHandle | null {
    if (isMiddleOfSmall(box.c, { x: sx, y: sy }, REACH_PX.handle)) return null;
    const far = ({ x, y }: Point) => Math.hypot(x - sx, y - sy);
    if (far(box.anchorStage) <= REACH_PX.anchor) return { kind: "anchor" };
    if (far(box.knob) <= REACH_PX.knob) return { kind: "rot" };
    if (box.c.some((corner) => far(corner) <= REACH_PX.handle)) return { kind: "scale" };
    const side = box.mids.findIndex((mid) => far(mid) <= REACH_PX.handle);
    if (side >= 0) return { kind: "scale1", axis: side % 2 ? "x" : "y" };
    const outside = (corner: Point) =>
      far(corner) <= REACH_PX.ring && far(box.cen) > Math.hypot(corner.x - box.cen.x, corner.y - box.cen.y);
    return box.c.some(outside) ? { kind: "rot" } : null;
  },
} satisfies Partial<ShapeXfApi>;
