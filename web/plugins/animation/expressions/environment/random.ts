import { countSteps } from "../script/budget";
import { listOf, numberOf, truthOf } from "../script/convert";
import type { Value } from "../script/things";
import { add, mul, sub } from "./numbers";

const HASH_RANGE = 2 ** 32;

/** Returns a 32-bit hash of the text. */
export function hashOf(text: string): number {
  let hash = 2166136261;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  return hash >>> 0;
}

function mixed(bits: number): number {
  let x = bits;
  x = Math.imul(x ^ (x >>> 16), 2246822507);
  x = Math.imul(x ^ (x >>> 13), 3266489909);
  return (x ^ (x >>> 16)) >>> 0;
}

/** Returns smooth noise between −1 and 1. It passes through a random value at each whole number. */
export function noiseAt(seed: number, x: number): number {
  const i = Math.floor(x);
  const f = x - i;
  const w = f * f * (3 - 2 * f);
  const height = (at: number) => (mixed((seed * 7919 + at * 104729) | 0) / HASH_RANGE) * 2 - 1;
  return height(i) * (1 - w) + height(i + 1) * w;
}

/**
 * Generates random numbers for expressions. Drawing the same frame again gives the same numbers, and another frame
 * gives others.
 */
export class Random {
  #state = 0;
  seed = 0;

  constructor(
    readonly base: number,
    readonly frame: number,
  ) {
    this.start(0, false);
  }

  /** Sets the seed of the random numbers. With `timeless`, all frames get the same numbers. */
  start(seed: number, timeless: boolean): void {
    this.seed = seed;
    const moment = timeless ? 0 : Math.imul(this.frame + 1, 40503);
    this.#state = this.base ^ Math.imul(seed, 2654435761) ^ moment;
  }

  draw = (): number => {
    this.#state = (this.#state + 0x6d2b79f5) | 0;
    let x = Math.imul(this.#state ^ (this.#state >>> 15), 1 | this.#state);
    x = (x + Math.imul(x ^ (x >>> 7), 61 | x)) ^ x;
    return ((x ^ (x >>> 14)) >>> 0) / HASH_RANGE;
  };

  /** Returns a random number from 0 to 1, from 0 to `a`, or from `a` to `b`. For arrays, each element is random. */
  between(a: Value, b: Value): Value {
    const r = this.draw();
    if (a === undefined) return r;
    if (b === undefined) return mul(a, r);
    const range = sub(b, a);
    const entries = listOf(range);
    return add(a, entries ? mul(range, entries.map(this.draw)) : mul(range, r));
  }

  /**
   * Returns a random number from 0 to 1, from 0 to `a`, or from `a` to `b`. Numbers near the middle are more likely.
   */
  gauss([a, b]: Value[]): number {
    const u = 1 - this.draw();
    const wave = Math.sqrt(-2 * Math.log(u)) * Math.cos(2 * Math.PI * this.draw());
    const g = (Math.max(-4, Math.min(4, wave)) / 4) * 0.5 + 0.5;
    if (a === undefined) return g;
    return b === undefined ? numberOf(a) * g : numberOf(a) + (numberOf(b) - numberOf(a)) * g;
  }

  reseed([seed, timeless]: Value[]): void {
    this.start(numberOf(seed) | 0, truthOf(timeless));
  }

  /** Returns noise that depends only on the layer, the property and `x`, not on the seed. */
  noise = (x: number): number => noiseAt(this.base, x) * 0.5 + 0.5;

  /** Returns how far `wiggle` moves one component of a value at the time `t`. */
  drift(
    dimension: number,
    t: number,
    [freq, amp, octaves, falloff]: readonly [number, number, number, number],
  ) {
    let sum = 0;
    let [frequency, amplitude] = [freq, amp];
    for (let octave = 0; octave < octaves; octave++) {
      countSteps(1);
      const seed = (this.base + 977 * dimension + 131 * octave + 31 * this.seed) | 0;
      sum += noiseAt(seed, t * frequency) * amplitude;
      frequency *= 2;
      amplitude *= falloff;
    }
    return sum;
  }
}
