import type { Layer, PropValue } from "../../core/records";
import type { Interpolation } from "../layer";
import { Anim, type AnimApi } from "./api";

const SHAPES: Record<Exclude<Interpolation, "hold">, (u: number) => number> = {
  linear: (u) => u,
  ease: (u) => u * u * (3 - 2 * u),
  easeIn: (u) => u * u,
  easeOut: (u) => 1 - (1 - u) * (1 - u),
};

/** Times that differ by less than this many seconds count as equal, because they may contain rounding errors. */
const TOLERANCE = 1e-6;

/** Returns the index of the last keyframe at or before `t`. The list must not be empty. */
function segmentAt(list: readonly { t: number }[], t: number): number {
  let low = 0;
  let high = list.length - 1;
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (list[middle]!.t <= t + TOLERANCE) low = middle;
    else high = middle;
  }
  return low;
}

/**
 * Part of `Anim` that interpolates values between keyframes. The fraction `u` is 0 at the earlier keyframe and 1 at
 * the later one.
 */
export const values = {
  _copy<T extends PropValue>(v: T): T {
    return (Array.isArray(v) ? v.slice() : v) as T;
  },

  _mix(a: PropValue, b: PropValue, u: number): PropValue {
    if (typeof a === "number") return typeof b === "number" ? a + (b - a) * u : a;
    if (!Array.isArray(b) || a.length !== b.length) return Anim._copy(a);
    const mixed = new Array<number>(a.length);
    for (let i = 0; i < a.length; i++) mixed[i] = a[i]! + (b[i]! - a[i]!) * u;
    return mixed;
  },

  valueRaw(layer: Layer, prop: string, t: number): PropValue | undefined {
    if (!Anim.hasKeys(layer, prop)) return Anim.getStatic(layer, prop);
    const list = Anim.sorted(layer, prop);
    const first = list[0]!;
    const last = list[list.length - 1]!;
    if (t <= first.t) return Anim._copy(first.v);
    if (t >= last.t - TOLERANCE) return Anim._copy(last.v);
    const index = segmentAt(list, t);
    const a = list[index]!;
    const b = list[index + 1]!;
    const mode = Anim.interpOf(a);
    if (mode === "hold") return Anim._copy(a.v);
    const u = Math.max(0, t - a.t) / Math.max(1e-9, b.t - a.t);
    return Anim._mix(a.v, b.v, (SHAPES[mode] ?? SHAPES.linear)(u));
  },

  value(layer: Layer, prop: string, t: number): PropValue | undefined {
    const value = Anim.valueRaw(layer, prop, t);
    if (value === undefined || !Anim.exprEval || !layer.expr?.[prop]?.on) return value;
    return Anim.exprEval(layer, prop, t, value);
  },
} satisfies Partial<AnimApi>;
