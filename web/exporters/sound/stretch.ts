/** A sound whose speed is to be changed without changing its pitch. */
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
 * To change the speed of a sound, short pieces are copied from it and placed at new times, so that they overlap.
 * Returns how many pieces overlap at each moment. High speeds need more pieces, or short sounds such as drumbeats
 * would be skipped.
 */
const overlapAt = (speed: number): number => 4 * 2 ** Math.max(0, Math.ceil(Math.log2(speed / 2)));
/**
 * To change the speed of a sound, short pieces are copied from it, so that they overlap. Each piece may be taken from
 * up to this many seconds earlier or later. Its wave can then continue the wave of the previous piece. The value is
 * half a wave of the lowest notes.
 */
const MAX_SHIFT_SECONDS = 0.01;
const COARSE_STEP = 8;
/** Two places of a sound are compared by every fourth sample only, which is faster and gives the same result. */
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
 * Changes the speed of a sound without changing its pitch. To do this, short overlapping pieces of the original sound
 * are placed closer together or further apart.
 *
 * `rest` is called after each piece and may return a promise, to let the page react to the user.
 */
export async function stretchSound(
  { channels, rate, start, speed, length }: StretchJob,
  rest?: () => Promise<void> | undefined,
): Promise<Float32Array<ArrayBuffer>[]> {
  const pieceSamples = rate >= 32_000 ? 2048 : 1024;
  const overlap = Math.min(pieceSamples / 4, overlapAt(speed));
  const pieceDistance = pieceSamples / overlap;
  const halfPiece = pieceSamples / 2;
  const maxShift = Math.round(rate * MAX_SHIFT_SECONDS);
  const fade = Float32Array.from(
    { length: pieceSamples },
    (_, i) => (1 - Math.cos((2 * Math.PI * i) / pieceSamples)) / overlap,
  );
  // Returns the first sample to copy from the original sound for the piece that begins at sample `at` of the
  // stretched sound. The centres of both pieces are aligned. If their beginnings were aligned, the sound would be
  // late at high speeds and early at low ones.
  const sourceStartOf = (at: number) => Math.round(start + (at + halfPiece) * speed) - halfPiece;
  // Each piece of the new sound is faded in and out, and overlaps its neighbours. The first piece begins before the
  // new sound does. Otherwise too few pieces would overlap at the beginning, which would be too quiet.
  const firstPieceAt = pieceDistance - pieceSamples;
  const searchMargin = 2 * maxShift + pieceSamples;
  const matcher = new Matcher(
    channels,
    sourceStartOf(firstPieceAt) - searchMargin,
    sourceStartOf(length) + searchMargin + pieceSamples,
    halfPiece,
    maxShift,
  );
  const output = channels.map(() => new Float32Array(length));
  let from = sourceStartOf(firstPieceAt);
  for (let at = firstPieceAt; at < length; at += pieceDistance) {
    if (at > firstPieceAt) from = matcher.best(sourceStartOf(at), from + pieceDistance);
    for (const [channel, target] of output.entries()) addPiece(channels[channel], from, target, at, fade);
    const pause = rest?.();
    if (pause) await pause;
  }
  return output;
}
