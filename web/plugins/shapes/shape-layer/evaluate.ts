import { at, mulMat } from "../../../core/geometry";
import type { Layer, LayerSize, Matrix } from "../../../core/records";
import { util } from "../../../core/util";
import { type CompPlan, Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import type { FlatPath } from "../../../model/path/bezier";
import { flatten, trimRanges } from "../../../model/path/polyline";
import type { EditablePath } from "../masks-api";
import {
  type GroupTransform,
  Shape,
  type ShapeApi,
  type ShapeGroupEntry,
  type ShapePath,
  type ShapeStyle,
} from "../shape-layer-api";
import { TF_DEF } from "./data";

/** Transform, look and paths of a visible group at a certain time. */
export interface GroupNow {
  id: string;
  matrix: Matrix;
  style: ShapeStyle;
  /** Opacity from 0 to 1. */
  opacity: number;
  paths: { path: FlatPath; closed: boolean }[];
}

const number = (layer: Layer, prop: string, t: number, fallback = 0): number => {
  const value = Anim.value(layer, prop, t);
  return typeof value === "number" && Number.isFinite(value) ? value : fallback;
};

const share = (layer: Layer, prop: string, t: number) => util.clamp(number(layer, prop, t, 100) / 100, 0, 1);

export function pathAt(layer: Layer, { id }: ShapePath, t: number): FlatPath {
  const value = Anim.value(layer, `mask:${id}:path`, t);
  return Array.isArray(value) ? value : [];
}

export const isIdentity = ([a, b, c, d, e, f]: Matrix): boolean =>
  [a - 1, b, c, d - 1, e, f].every((v) => Math.abs(v) <= 1e-9);

/** Returns the factor by which a transform scales lengths. */
export const scaleOf = ([a, b, c, d]: Matrix): number => Math.sqrt(Math.abs(a * d - b * c)) || 1;

function evaluate(layer: Layer, t: number): GroupNow[] {
  return Shape.groupList(layer)
    .filter(({ hidden }) => !hidden)
    .map((group) => ({
      id: group.id,
      matrix: Shape.groupMatrix(layer, group, t),
      style: Shape.styleAt(layer, t, group),
      opacity: share(layer, group.prop("opacity"), t),
      paths: group.paths.map((path) => ({ path: pathAt(layer, path, t), closed: path.closed !== false })),
    }));
}

const cachedGroups = new WeakMap<CompPlan, Map<Layer, { t: number; groups: GroupNow[] }>>();

/**
 * Returns the current state of the layer's visible groups, the lowest first. Drawing a frame needs it several times,
 * for example for the layer's size and its picture. Therefore, it is cached until the frame is finished.
 */
export function groupsNow(layer: Layer, t: number): GroupNow[] {
  const { plan } = Renderer;
  if (!plan) return evaluate(layer, t);
  let layers = cachedGroups.get(plan);
  if (!layers) cachedGroups.set(plan, (layers = new Map()));
  let found = layers.get(layer);
  if (found?.t !== t) layers.set(layer, (found = { t, groups: evaluate(layer, t) }));
  return found.groups;
}

/**
 * A stretched group's stroke can need more space than the layer's size includes. Differences below this number of
 * pixels are only rounding errors.
 */
const MIN_BLEED = 1e-6;

/** Returns the factor by which a transform scales lengths in the direction in which it enlarges most. */
const largestScaleOf = ([a, b, c, d]: Matrix): number => {
  const squares = (a * a + b * b + c * c + d * d) / 2;
  return Math.sqrt(squares + Math.sqrt(Math.max(0, squares ** 2 - (a * d - b * c) ** 2)));
};

/** Returns the margin that the stroke needs around a path. Mitred corners extend further. */
function padOf({ stroke }: ShapeStyle, scale: number): number {
  return stroke.on ? stroke.w * (stroke.join === "miter" ? 2 : 0.75) * scale + 1 : 1;
}

/** Computes the look of a shape layer at a certain time. */
export const evaluation = {
  flatten,
  trimRanges,
  /** The feature for skeletons stores a function here that lets bones move groups of the layer. */
  groupHook: null,

  /** Returns the transform that a bone adds to the group, or null if no bone moves the group. */
  groupPre(layer: Layer, group: ShapeGroupEntry, t: number): Matrix | null {
    try {
      return Shape.groupHook?.(layer, group, t) || null;
    } catch {
      return null;
    }
  },

  groupMatrix(layer: Layer, group: ShapeGroupEntry, t: number): Matrix {
    const field = (name: keyof GroupTransform) => number(layer, group.prop(name), t, TF_DEF[name]);
    const angle = (field("rot") * Math.PI) / 180;
    const [sx, sy] = [field("scaleX") / 100, field("scaleY") / 100];
    const [ax, ay] = [field("anchorX"), field("anchorY")];
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    const turned: Matrix = [cos * sx, sin * sx, -sin * sy, cos * sy, field("posX"), field("posY")];
    const own = mulMat(turned, [1, 0, 0, 1, -ax, -ay]);
    const before = Shape.groupPre(layer, group, t);
    return before ? mulMat(before, own) : own;
  },

  pathMatrix(layer: Layer, path: EditablePath, t: number): Matrix {
    const world = Renderer.worldMatrix(layer, t);
    const group = layer.type === "shape" ? Shape.groupOfPath(layer, path) : null;
    return group ? mulMat(world, Shape.groupMatrix(layer, group, t)) : world;
  },

  styleAt(layer: Layer, t: number, given?: ShapeGroupEntry): ShapeStyle {
    const { trim, fill, stroke } = Shape.ensure(layer);
    const group = given ?? { fill, stroke, prop: (field: string) => `shape:${field}` };
    return {
      fill: {
        on: Boolean(group.fill.on),
        color: group.fill.color,
        op: share(layer, group.prop("fillOpacity"), t),
      },
      stroke: {
        on: Boolean(group.stroke.on),
        color: group.stroke.color,
        w: Math.max(0, number(layer, group.prop("strokeWidth"), t)),
        op: share(layer, group.prop("strokeOpacity"), t),
        cap: group.stroke.cap || "round",
        join: group.stroke.join || "round",
        dash: Math.max(0, Number(group.stroke.dash) || 0),
        gap: Math.max(0, Number(group.stroke.gap) || 0),
      },
      trim: {
        on: Boolean(trim.on),
        s: number(layer, "shape:trimStart", t),
        e: number(layer, "shape:trimEnd", t, 100),
        o: number(layer, "shape:trimOffset", t),
      },
    };
  },

  bounds(layer: Layer, t: number): LayerSize {
    let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
    // If a group is stretched in one direction, its stroke is wider there than `margin`. `bleed` is the difference.
    let bleed = 0;
    for (const { matrix, style, paths } of groupsNow(layer, t)) {
      const margin = padOf(style, scaleOf(matrix));
      bleed = Math.max(bleed, padOf(style, largestScaleOf(matrix)) - margin);
      for (const { path, closed } of paths) {
        for (const point of flatten(path, closed)) {
          const [x, y] = at(matrix, point);
          left = Math.min(left, x - margin);
          right = Math.max(right, x + margin);
          top = Math.min(top, y - margin);
          bottom = Math.max(bottom, y + margin);
        }
      }
    }
    if (left > right) return { w: 1, h: 1, cx: 0, cy: 0 };
    const [w, h] = [Math.max(1, right - left), Math.max(1, bottom - top)];
    const box = { w, h, cx: (left + right) / 2, cy: (top + bottom) / 2 };
    return bleed > MIN_BLEED ? { ...box, bleed } : box;
  },
} satisfies Partial<ShapeApi>;
