import type { Keyframe, PropValue } from "../../../../core/records";
import { Anim } from "../../../../model/anim/api";
import { numberOf, textOf, wholeOf } from "../script/convert";
import { fail } from "../script/failure";
import { ScriptObject, type Value } from "../script/things";
import { add, mul, sub } from "./numbers";
import { type EvaluatedProperty, rawAt } from "./place";

const MIN_SPAN = 1e-9;

const copy = (value: PropValue): Value => (Array.isArray(value) ? value.slice() : value);

export const keysOf = ({ layer, prop }: EvaluatedProperty): Keyframe[] => Anim.sorted(layer, prop);

const described = ({ t, v }: Keyframe, index: Value): Value =>
  new ScriptObject(new Map<string, Value>(Object.entries({ time: t, value: copy(v), index })));

export function key(property: EvaluatedProperty, n: Value): Value {
  const found = keysOf(property)[Math.round(numberOf(n)) - 1];
  return found ? described(found, n) : fail(`Không có keyframe số ${textOf(n)}`);
}

export function nearestKey(property: EvaluatedProperty, t: Value): Value {
  const list = keysOf(property);
  const time = numberOf(t);
  let nearest = 0;
  for (const [i, one] of list.entries()) {
    if (Math.abs(one.t - time) < Math.abs(list[nearest]!.t - time)) nearest = i;
  }
  return list.length ? described(list[nearest]!, nearest + 1) : fail("Không có keyframe");
}

/**
 * Continues the value in a straight line before the first or after the last keyframe, with the speed at this
 * keyframe. `edge` is the keyframe's time. `step` is the short time span in which the speed is measured.
 */
function continuedValue(property: EvaluatedProperty, edge: number, step: number): Value {
  const velocity = mul(sub(rawAt(property, edge + step), rawAt(property, edge)), 1 / step);
  return add(rawAt(property, edge), mul(velocity, property.t - edge));
}

/**
 * Implements `loopOut` for expressions, which repeats the animation after the last keyframe. If `back` is set,
 * implements `loopIn`, which repeats the animation before the first keyframe.
 *
 * `n` is the number of intervals between keyframes that are repeated, counted from the last or first keyframe. By
 * default all are repeated.
 */
export function loop(property: EvaluatedProperty, [kind, n]: Value[], back: boolean): Value {
  const times = keysOf(property).map(({ t }) => t);
  const type = kind === undefined ? "cycle" : textOf(kind);
  const last = times.length - 1;
  const segments = Math.min(last, Math.max(0, wholeOf(n))) || last;
  const [start, end] = back ? [times[0]!, times[segments]!] : [times[last - segments]!, times[last]!];
  const span = end - start;
  const { t } = property;
  if (last < 1 || span <= MIN_SPAN || (back ? t >= start : t <= end)) return property.value;

  const frame = 1 / property.scope.comp.fps;
  if (type === "continue")
    return back ? continuedValue(property, start, frame) : continuedValue(property, end, -frame);
  const turns = (back ? start - t : t - start) / span;
  const turn = Math.floor(turns);
  const into = (turns - turn) * span;
  const backwards = type === "pingpong" ? turn % 2 === 1 : back;
  const value = rawAt(property, backwards ? end - into : start + into);
  if (type !== "offset") return value;
  return add(value, mul(sub(rawAt(property, end), rawAt(property, start)), back ? -(turn + 1) : turn));
}
