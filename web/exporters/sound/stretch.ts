import type { Stereo } from "./api";

/** A sound whose speed is to be changed without changing its pitch. */
export interface StretchJob {
  rate: number;
  /** Index of the first source sample to use. The source counts as silent before its beginning and after its end. */
  start: number;
  speed: number;
  /** Returns samples of the original sound. `first` may be negative. */
  read(first: number, length: number): Promise<Stereo>;
}

/**
 * To change the speed of a sound, short pieces are copied from it and placed at new times, so that they overlap.
 * Returns how many pieces overlap at each moment. High speeds need more pieces, or short sounds such as drumbeats
 * would be skipped.
 */
const overlapAt = (speed: number): number => 4 * 2 ** Math.max(0, Math.ceil(Math.log2(speed / 2)));
/**
 * To change the speed of a sound, short overlapping pieces of it are placed at new times. Each piece may be taken from
 * up to this many seconds earlier or later in the original, so that its wave continues the wave of the previous piece.
 * The value is half a wave of the lowest notes.
 */
const MAX_SHIFT_SECONDS = 0.01;
/**
 * When a sound is slowed down, the pieces whose waves fit best come from places in the original that are too late by
 * this many seconds on average. To make up for this, such pieces are searched around an earlier place.
 */
const SLOW_SOUND_LEAD_SECONDS = 0.005;
/**
 * To find the best place for a piece quickly, only every eighth sample is tried first, and then all around the best
 * one.
 */
const COARSE_STEP = 8;
/** To compare two places of a sound, only every fourth sample is read. This is faster and gives the same result. */
const COMPARE_STEP = 4;
/** Added to the measured loudness, so that nearly silent parts don't count as similar to everything. */
const MIN_LOUDNESS = 1e-9;

/**
 * Finds the piece of a sound whose wave fits best to the end of the previous piece, so that nobody hears where one
 * piece changes to the next. Positions are in samples.
 */
class Matcher {
  readonly #mono: Float32Array;

  constructor(
    [left, right]: Stereo,
    private readonly from: number,
    private readonly length: number,
    private readonly reach: number,
  ) {
    this.#mono = left.map((sample, i) => sample + right[i]);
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
    for (let position = center - reach; position <= center + reach; position += step) {
      const likeness = this.#similarity(position, wanted);
      if (likeness > most) {
        most = likeness;
        found = position;
      }
    }
    return found;
  }

  #similarity(position: number, wanted: number): number {
    const mono = this.#mono;
    const p = position - this.from;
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
  for (let i = Math.max(0, -at); i < fade.length; i++) target[at + i] += source[from + i] * fade[i];
}

/**
 * Changes the speed of a sound without changing its pitch. To do this, short overlapping pieces of the original sound
 * are placed closer together or further apart.
 *
 * The stretched sound is made part by part, from front to back, so it may be long.
 */
export class Stretcher {
  readonly #pieceSamples: number;
  readonly #pieceDistance: number;
  readonly #maxShift: number;
  readonly #lead: number;
  readonly #fade: Float32Array;
  /** First sample of the stretched sound that wasn't returned yet. */
  #returned = 0;
  /** Position of the next piece in the stretched sound. */
  #nextPieceStart: number;
  /** Place in the original sound from which the latest piece was copied. Null before the first piece. */
  #lastPieceSource: number | null = null;
  /**
   * The stretched sound is the sum of overlapping pieces. Some pieces already begin in the returned samples, but end
   * after them. These are the sums of such ends, to which the next pieces are added.
   */
  #pieceEnds: Stereo;

  constructor(private readonly job: StretchJob) {
    const { rate, speed } = job;
    const pieceSamples = rate >= 32_000 ? 2048 : 1024;
    const overlap = Math.min(pieceSamples / 4, overlapAt(speed));
    this.#pieceSamples = pieceSamples;
    this.#pieceDistance = pieceSamples / overlap;
    this.#maxShift = Math.round(rate * MAX_SHIFT_SECONDS);
    this.#lead = speed < 1 ? Math.round(rate * SLOW_SOUND_LEAD_SECONDS) : 0;
    this.#fade = Float32Array.from(
      { length: pieceSamples },
      (_, i) => (1 - Math.cos((2 * Math.PI * i) / pieceSamples)) / overlap,
    );
    // At each moment, the new sound is the sum of several overlapping pieces. So the first pieces begin before the new
    // sound does. Otherwise its beginning would be too quiet.
    this.#nextPieceStart = this.#pieceDistance - pieceSamples;
    this.#pieceEnds = [new Float32Array(pieceSamples), new Float32Array(pieceSamples)];
  }

  /** Returns a copy that continues the stretched sound from where this stretcher is now. */
  copy(): Stretcher {
    const copy = new Stretcher(this.job);
    copy.#returned = this.#returned;
    copy.#nextPieceStart = this.#nextPieceStart;
    copy.#lastPieceSource = this.#lastPieceSource;
    copy.#pieceEnds = this.#pieceEnds;
    return copy;
  }

  /**
   * Returns the next samples of the stretched sound. `afterPiece` is called after each piece and may return a promise,
   * to let the page react to the user.
   */
  async next(length: number, afterPiece?: () => Promise<void> | undefined): Promise<Stereo> {
    const pieceSamples = this.#pieceSamples;
    const margin = 2 * this.#maxShift + pieceSamples;
    const first = this.#sourceStartOf(this.#nextPieceStart) - margin;
    const last = this.#sourceStartOf(this.#returned + length) + margin + pieceSamples;
    const source = await this.job.read(first, last - first);
    const matcher = new Matcher(source, first, pieceSamples / 2, this.#maxShift);
    const output = this.#pieceEnds.map((samples) => {
      const longer = new Float32Array(length + pieceSamples);
      longer.set(samples);
      return longer;
    });
    for (; this.#nextPieceStart < this.#returned + length; this.#nextPieceStart += this.#pieceDistance) {
      const ideal = this.#sourceStartOf(this.#nextPieceStart);
      this.#lastPieceSource =
        this.#lastPieceSource === null
          ? ideal
          : matcher.best(ideal - this.#lead, this.#lastPieceSource + this.#pieceDistance);
      for (const [channel, target] of output.entries()) {
        addPiece(
          source[channel],
          this.#lastPieceSource - first,
          target,
          this.#nextPieceStart - this.#returned,
          this.#fade,
        );
      }
      const pause = afterPiece?.();
      if (pause) await pause;
    }
    this.#returned += length;
    this.#pieceEnds = [output[0].subarray(length), output[1].subarray(length)];
    return [output[0].subarray(0, length), output[1].subarray(0, length)];
  }

  /**
   * Returns where a piece begins in the original sound. `at`: the sample at which it begins in the stretched sound. The
   * middle of the piece is aligned. If its beginning were aligned, the sound would be late at high speeds and early at
   * low ones.
   */
  #sourceStartOf(at: number): number {
    const half = this.#pieceSamples / 2;
    return Math.round(this.job.start + (at + half) * this.job.speed) - half;
  }
}
