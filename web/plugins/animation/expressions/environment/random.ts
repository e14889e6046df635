import { pay } from "../script/budget";
import { listOf, numberOf, truthOf } from "../script/convert";
import type { Value } from "../script/things";
import { add, mul, sub } from "./numbers";

const RANGE = 2 ** 32;

/** A number for a text, always the same. */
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

/** A wave through a random height from -1 to 1 at each whole number. */
export function noiseAt(seed: number, x: number): number {
  const i = Math.floor(x);
  const f = x - i;
  const w = f * f * (3 - 2 * f);
  const height = (at: number) => (mixed((seed * 7919 + at * 104729) | 0) / RANGE) * 2 - 1;
  return height(i) * (1 - w) + height(i + 1) * w;
}

/** Draws the same numbers each time the same frame is drawn, and others in the next. */
export class Random {
  #state = 0;
  seed = 0;

  constructor(
    readonly base: number,
    readonly frame: number,
  ) {
    this.start(0, false);
  }

  /** `timeless` draws the same numbers in all frames. */
  start(seed: number, timeless: boolean): void {
    this.seed = seed;
    const moment = timeless ? 0 : Math.imul(this.frame + 1, 40503);
    this.#state = this.base ^ Math.imul(seed, 2654435761) ^ moment;
  }

  draw = (): number => {
    this.#state = (this.#state + 0x6d2b79f5) | 0;
    let x = Math.imul(this.#state ^ (this.#state >>> 15), 1 | this.#state);
    x = (x + Math.imul(x ^ (x >>> 7), 61 | x)) ^ x;
    return ((x ^ (x >>> 14)) >>> 0) / RANGE;
  };

  /** A number from 0 to 1, up to one bound, or between two; for lists, in each entry. */
  between(a: Value, b: Value): Value {
    const r = this.draw();
    if (a === undefined) return r;
    if (b === undefined) return mul(a, r);
    const range = sub(b, a);
    const entries = listOf(range);
    return add(a, entries ? mul(range, entries.map(this.draw)) : mul(range, r));
  }

  /** The same with numbers near the middle drawn more often. */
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

  /** The same for the same layer, property and place, whatever was seeded. */
  noise = (x: number): number => noiseAt(this.base, x) * 0.5 + 0.5;

  /** How far one dimension of a value has drifted at a time. */
  drift(
    dimension: number,
    t: number,
    [freq, amp, octaves, falloff]: readonly [number, number, number, number],
  ) {
    let sum = 0;
    let [frequency, amplitude] = [freq, amp];
    for (let octave = 0; octave < octaves; octave++) {
      pay(1);
      const seed = (this.base + 977 * dimension + 131 * octave + 31 * this.seed) | 0;
      sum += noiseAt(seed, t * frequency) * amplitude;
      frequency *= 2;
      amplitude *= falloff;
    }
    return sum;
  }
}
