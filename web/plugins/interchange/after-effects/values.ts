import type { Layer, PropValue } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import type { AEColor, AEKey, AEValue } from "../after-effects-api";

/** Rounds to six decimals, the precision of all exported numbers. */
export const r6 = (x: number): number => Math.round(x * 1e6) / 1e6;

/**
 * Returns the rounded number, or the rounded `fallback` if `x` isn't a number. Damaged files may contain anything.
 */
export const num = (x: unknown, fallback = 0): number =>
  Number.isFinite(x) ? r6(x as number) : r6(Number.isFinite(fallback) ? fallback : 0);

/** Returns a rounded copy of a property's value, so that the export never shares arrays with keyframes. */
export const vnum = <T extends PropValue>(value: T): T =>
  (Array.isArray(value) ? value.map((one) => num(one)) : num(value)) as T;

/** Converts a colour like "#rrggbb" or "#rgb" into numbers from 0 to 1. Anything else gives black. */
export function hexRGB(text: unknown): AEColor {
  const digits = String(text ?? "").replace("#", "");
  const long = digits.length === 3 ? digits.replace(/./g, "$&$&") : digits;
  return [0, 2, 4].map((at) => {
    const pair = long.slice(at, at + 2);
    return /^[0-9a-f]{2}$/i.test(pair) ? r6(Number.parseInt(pair, 16) / 255) : 0;
  }) as AEColor;
}

export function keyList<T extends PropValue>(layer: Layer, prop: string): AEKey<T>[] {
  if (!Anim.hasKeys(layer, prop)) return [];
  return Anim.sorted(layer, prop).map((key) => ({
    t: r6(key.t),
    v: vnum(key.v) as T,
    i: Anim.interpOf(key),
  }));
}

/** Returns a number property for After Effects: its keyframes, or its fixed value. */
export function numberOf(layer: Layer, prop: string, value: unknown, usual = 0): AEValue<number> {
  const keys = keyList<number>(layer, prop);
  return keys.length ? { keys } : { v: num(value, usual) };
}

/**
 * Returns a path property for After Effects: its keyframes, or its fixed value. In After Effects, all keyframes of a
 * path must have the same number of vertices. Keyframes that differ from the first one are dropped.
 */
export function pathOf(layer: Layer, prop: string, value: number[]): AEValue<number[]> {
  const keys = keyList<number[]>(layer, prop);
  const same = keys.filter(({ v }) => v.length === keys[0]!.v.length);
  return same.length ? { keys: same } : { v: vnum(value) };
}

export function mapValue<T>(value: AEValue<T>, change: (one: T) => T): AEValue<T> {
  if (!("keys" in value)) return { v: change(value.v) };
  return { keys: value.keys.map((key) => ({ ...key, v: change(key.v) })) };
}

const listOf = (value: PropValue): number[] => (Array.isArray(value) ? value : [value]);

/**
 * Keyframes that hardly change a curve are dropped. Small errors may add up if many successive keyframes are dropped,
 * so their total error is limited to the error allowed for one keyframe times this factor.
 */
const MAX_TOTAL_ERROR_FACTOR = 10;

/**
 * Decides which keyframes can be dropped. Without them, the values follow a straight line from the keyframe `start` to
 * the next one that is kept. This class stores how steep the line may be to pass close to all dropped keyframes.
 */
class SlopeRange {
  readonly #from: number[];
  readonly #low: number[];
  readonly #high: number[];

  constructor(
    private readonly start: AEKey<PropValue>,
    private readonly tolerance: number,
  ) {
    this.#from = listOf(start.v);
    this.#low = this.#from.map(() => Number.NEGATIVE_INFINITY);
    this.#high = this.#from.map(() => Number.POSITIVE_INFINITY);
  }

  addDropped({ t, v }: AEKey<PropValue>): void {
    const dt = t - this.start.t;
    for (const [d, to] of listOf(v).entries()) {
      const difference = to - this.#from[d]!;
      this.#low[d] = Math.max(this.#low[d]!, (difference - this.tolerance) / dt);
      this.#high[d] = Math.min(this.#high[d]!, (difference + this.tolerance) / dt);
    }
  }

  leadsTo({ t, v }: AEKey<PropValue>): boolean {
    return listOf(v).every((to, d) => {
      const slope = (to - this.#from[d]!) / (t - this.start.t);
      return slope >= this.#low[d]! && slope <= this.#high[d]!;
    });
  }
}

/** Drops keyframes that lie practically on the line between the last kept keyframe and the next one. */
export function dropNeedlessKeys<T extends PropValue>(keys: AEKey<T>[], tolerance: number): AEKey<T>[] {
  if (keys.length < 3) return keys;
  const kept = [keys[0]!];
  let slopes = new SlopeRange(keys[0]!, MAX_TOTAL_ERROR_FACTOR * tolerance);
  for (let i = 1; i < keys.length - 1; i++) {
    const [previous, current, next] = [kept.at(-1)!, keys[i]!, keys[i + 1]!];
    const fraction = (current.t - previous.t) / (next.t - previous.t);
    const [from, here, to] = [listOf(previous.v), listOf(current.v), listOf(next.v)];
    const near = here.every((v, d) => Math.abs(from[d]! + (to[d]! - from[d]!) * fraction - v) <= tolerance);
    slopes.addDropped(current);
    if (near && slopes.leadsTo(next)) continue;
    kept.push(current);
    slopes = new SlopeRange(current, MAX_TOTAL_ERROR_FACTOR * tolerance);
  }
  return [...kept, keys.at(-1)!];
}

/**
 * Maximum error of exported positions (in pixels) and scales (in percent). A keyframe is left out if the values stay
 * this exact without it.
 */
export const MAX_PLACE_ERROR = 0.005;
/**
 * Maximum error of exported rotations (in degrees) and opacities (in percent). A keyframe is left out if the values
 * stay this exact without it.
 */
export const MAX_NUMBER_ERROR = 0.001;

/**
 * Returns linear keyframes for the given times. Their times and values are rounded. Leaves out keyframes that lie on
 * the line between their neighbours. `tolerance`: allowed distance from this line.
 */
export function bakedKeys<T extends PropValue>(
  times: readonly number[],
  valueAt: (index: number) => T,
  tolerance: number,
): AEKey<T>[] {
  return dropNeedlessKeys(
    times.map((t, i) => ({ t: r6(t), v: vnum(valueAt(i)), i: "linear" })),
    tolerance,
  );
}

/** Returns a function that makes names unique by appending " 2", " 3" and so on. */
export function uniqueNames(): (name: string) => string {
  const taken = new Set<string>();
  return (name) => {
    let unique = name;
    for (let n = 2; taken.has(unique); n++) unique = `${name} ${n}`;
    taken.add(unique);
    return unique;
  };
}
