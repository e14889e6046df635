/**
 * Changes the pace of sound and keeps its pitch: overlapping pieces of the sound are laid closer together or
 * further apart, each one moved a little so that its wave goes on where the previous piece leaves off.
 */
export interface StretchJob {
  channels: readonly Float32Array[];
  rate: number;
  /** The sample of the sound that is heard first; before the sound's beginning and after its end is silence. */
  start: number;
  speed: number;
  /** Samples of the result. */
  length: number;
}

/** So many pieces lie over each other that no short sound, such as a drum's, is skipped. */
const overlapAt = (speed: number): number => 4 * 2 ** Math.max(0, Math.ceil(Math.log2(speed / 2)));
/** Pieces move at most by this many seconds: half a wave of the lowest notes. */
const REACH = 0.01;
const COARSE_STEP = 8;
/** Comparing every fourth sample finds the same place. */
const COMPARE_STEP = 4;
/** Keeps near silence from resembling everything. */
const FLOOR = 1e-9;

/** Finds places in the sound that resemble each other. Positions are samples of the sound. */
class Matcher {
  readonly #mono: Float32Array;

  constructor(
    channels: readonly Float32Array[],
    private readonly from: number,
    to: number,
    private readonly length: number,
    private readonly reach: number,
  ) {
    this.#mono = new Float32Array(to - from);
    for (const channel of channels) {
      const end = Math.min(to, channel.length);
      for (let i = Math.max(0, from); i < end; i++) this.#mono[i - from] += channel[i];
    }
  }

  /** The place near `ideal` that best goes on like the sound at `wanted`, loudness aside. */
  best(ideal: number, wanted: number): number {
    return this.#search(this.#search(ideal, wanted, this.reach, COARSE_STEP), wanted, COARSE_STEP - 1, 1);
  }

  #search(center: number, wanted: number, reach: number, step: number): number {
    let found = center;
    let most = this.#likeness(center, wanted);
    for (let place = center - reach; place <= center + reach; place += step) {
      const likeness = this.#likeness(place, wanted);
      if (likeness > most) {
        most = likeness;
        found = place;
      }
    }
    return found;
  }

  #likeness(place: number, wanted: number): number {
    const mono = this.#mono;
    const p = place - this.from;
    const q = wanted - this.from;
    let product = 0;
    let energy = FLOOR;
    for (let i = 0; i < this.length; i += COMPARE_STEP) {
      const value = mono[p + i];
      product += value * mono[q + i];
      energy += value * value;
    }
    return product / Math.sqrt(energy);
  }
}

/** Adds a piece of the sound, faded in and out, to the result. */
function lay(source: Float32Array, from: number, target: Float32Array, at: number, fade: Float32Array): void {
  const end = Math.min(fade.length, target.length - at, source.length - from);
  for (let i = Math.max(0, -at, -from); i < end; i++) target[at + i] += source[from + i] * fade[i];
}

/** `rest` is called after each piece, so that long sounds leave the page time. */
export async function stretchSound(
  { channels, rate, start, speed, length }: StretchJob,
  rest?: () => Promise<void> | undefined,
): Promise<Float32Array<ArrayBuffer>[]> {
  const size = rate >= 32_000 ? 2048 : 1024;
  const overlap = Math.min(size / 4, overlapAt(speed));
  const hop = size / overlap;
  const half = size / 2;
  const reach = Math.round(rate * REACH);
  const fade = Float32Array.from(
    { length: size },
    (_, i) => (1 - Math.cos((2 * Math.PI * i) / size)) / overlap,
  );
  // Middles lie on middles; otherwise everything would come late when fast and early when slow.
  const ideal = (at: number) => Math.round(start + (at + half) * speed) - half;
  // As many pieces overlap at the beginning as later on: the sound is there at once.
  const first = hop - size;
  const room = 2 * reach + size;
  const matcher = new Matcher(channels, ideal(first) - room, ideal(length) + room + size, half, reach);
  const output = channels.map(() => new Float32Array(length));
  let from = ideal(first);
  for (let at = first; at < length; at += hop) {
    if (at > first) from = matcher.best(ideal(at), from + hop);
    for (const [channel, target] of output.entries()) lay(channels[channel], from, target, at, fade);
    const pause = rest?.();
    if (pause) await pause;
  }
  return output;
}
