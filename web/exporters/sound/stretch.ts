/**
 * Changes the speed of a sound without changing its pitch. Overlapping pieces of the sound are placed closer together
 * or further apart. Each piece is shifted slightly, so that its wave continues the previous piece.
 */
export interface StretchJob {
  channels: readonly Float32Array[];
  rate: number;
  /** Index of the first source sample to use. The source counts as silent before its beginning and after its end. */
  start: number;
  speed: number;
  /** Number of samples in the stretched sound. */
  length: number;
}

/**
 * Returns how many pieces of the original sound overlap at each point of the stretched sound. With enough overlap, no
 * short sound such as a drumbeat is skipped.
 */
const overlapAt = (speed: number): number => 4 * 2 ** Math.max(0, Math.ceil(Math.log2(speed / 2)));
/**
 * Maximum distance in seconds by which a piece is shifted to continue the previous one smoothly: half a wave of the
 * lowest notes.
 */
const MAX_SHIFT_SECONDS = 0.01;
const COARSE_STEP = 8;
/**
 * When two pieces of sound are compared, only every fourth sample is used. This gives the same result as using all.
 */
const COMPARE_STEP = 4;
/** Added to the measured loudness, so that nearly silent parts don't count as similar to everything. */
const MIN_LOUDNESS = 1e-9;

/** Finds similar places in a sound. Positions are in samples. */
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

  /**
   * Returns the position near `ideal` at which the sound is most similar to the sound at `wanted`. Differences in
   * loudness are ignored.
   */
  best(ideal: number, wanted: number): number {
    return this.#search(this.#search(ideal, wanted, this.reach, COARSE_STEP), wanted, COARSE_STEP - 1, 1);
  }

  #search(center: number, wanted: number, reach: number, step: number): number {
    let found = center;
    let most = this.#similarity(center, wanted);
    for (let place = center - reach; place <= center + reach; place += step) {
      const likeness = this.#similarity(place, wanted);
      if (likeness > most) {
        most = likeness;
        found = place;
      }
    }
    return found;
  }

  #similarity(place: number, wanted: number): number {
    const mono = this.#mono;
    const p = place - this.from;
    const q = wanted - this.from;
    let product = 0;
    let energy = MIN_LOUDNESS;
    for (let i = 0; i < this.length; i += COMPARE_STEP) {
      const value = mono[p + i];
      product += value * mono[q + i];
      energy += value * value;
    }
    return product / Math.sqrt(energy);
  }
}

/**
 * Adds a piece of the original sound to the stretched sound. `fade` contains a volume factor for each sample of the
 * piece.
 */
function addPiece(
  source: Float32Array,
  from: number,
  target: Float32Array,
  at: number,
  fade: Float32Array,
): void {
  const end = Math.min(fade.length, target.length - at, source.length - from);
  for (let i = Math.max(0, -at, -from); i < end; i++) target[at + i] += source[from + i] * fade[i];
}

/**
 * Changes the speed of a sound. `rest` is called regularly during the work and may return a promise, to let the page
 * react to the user.
 */
export async function stretchSound(
  { channels, rate, start, speed, length }: StretchJob,
  rest?: () => Promise<void> | undefined,
): Promise<Float32Array<ArrayBuffer>[]> {
  const size = rate >= 32_000 ? 2048 : 1024;
  const overlap = Math.min(size / 4, overlapAt(speed));
  const hop = size / overlap;
  const half = size / 2;
  const reach = Math.round(rate * MAX_SHIFT_SECONDS);
  const fade = Float32Array.from(
    { length: size },
    (_, i) => (1 - Math.cos((2 * Math.PI * i) / size)) / overlap,
  );
  // Align the centres of corresponding pieces in the original and in the stretched sound. If their beginnings were
  // aligned, the sound would be late at high speeds and early at low ones.
  const ideal = (at: number) => Math.round(start + (at + half) * speed) - half;
  // The stretched sound consists of overlapping pieces of the original. The first piece begins before the stretched
  // sound, so that its first samples are covered by as many pieces as all others and aren't too quiet.
  const first = hop - size;
  const searchMargin = 2 * reach + size;
  const matcher = new Matcher(
    channels,
    ideal(first) - searchMargin,
    ideal(length) + searchMargin + size,
    half,
    reach,
  );
  const output = channels.map(() => new Float32Array(length));
  let from = ideal(first);
  for (let at = first; at < length; at += hop) {
    if (at > first) from = matcher.best(ideal(at), from + hop);
    for (const [channel, target] of output.entries()) addPiece(channels[channel], from, target, at, fade);
    const pause = rest?.();
    if (pause) await pause;
  }
  return output;
}
