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

export function key(place: EvaluatedProperty, n: Value): Value {
  const found = keysOf(place)[Math.round(numberOf(n)) - 1];
  return found ? described(found, n) : fail(`Không có keyframe số ${textOf(n)}`);
}

export function nearestKey(place: EvaluatedProperty, t: Value): Value {
  const list = keysOf(place);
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
function continuedValue(place: EvaluatedProperty, edge: number, step: number): Value {
  const velocity = mul(sub(rawAt(place, edge + step), rawAt(place, edge)), 1 / step);
  return add(rawAt(place, edge), mul(velocity, place.t - edge));
}

/**
 * Implements `loopOut` for expressions, and `loopIn` if `back` is set: repeats the keyframes after the last one or
 * before the first one.
 *
 * `n` is the number of intervals between keyframes that are repeated, counted from the last or first keyframe. By
 * default all are repeated.
 */
export function loop(place: EvaluatedProperty, [kind, n]: Value[], back: boolean): Value {
  const times = keysOf(place).map(({ t }) => t);
  const type = kind === undefined ? "cycle" : textOf(kind);
  const last = times.length - 1;
  const segments = Math.min(last, Math.max(0, wholeOf(n))) || last;
  const [start, end] = back ? [times[0]!, times[segments]!] : [times[last - segments]!, times[last]!];
  const span = end - start;
  const { t } = place;
  if (last < 1 || span <= MIN_SPAN || (back ? t >= start : t <= end)) return place.value;

  const frame = 1 / place.home.comp.fps;
  if (type === "continue")
    return back ? continuedValue(place, start, frame) : continuedValue(place, end, -frame);
  const turns = (back ? start - t : t - start) / span;
  const turn = Math.floor(turns);
  const into = (turns - turn) * span;
  const backwards = type === "pingpong" ? turn % 2 === 1 : back;
  const value = rawAt(place, backwards ? end - into : start + into);
  if (type !== "offset") return value;
  return add(value, mul(sub(rawAt(place, end), rawAt(place, start)), back ? -(turn + 1) : turn));
}
