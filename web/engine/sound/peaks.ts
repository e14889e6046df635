import type { MediaPeaks } from "../media/api";
import type { SoundPiece } from "./api";

/** Bins per second, as long as there is room for them. */
const RATE = 400;
const MOST_BINS = 3_000_000;
/** The whole sound in so many slices, for drawings that show much of it at once. */
const SLICES = 1024;

const grown = (list: Float32Array): Float32Array<ArrayBuffer> => {
  const longer = new Float32Array(list.length * 2);
  longer.set(list);
  return longer;
};

/** Gathers the smallest and largest samples of a sound whose length nobody knows yet. */
export class PeakGatherer {
  #rate = RATE;
  #n = 0;
  #end = 0;
  #min = new Float32Array(1 << 14);
  #max = new Float32Array(1 << 14);

  constructor(readonly mostBins = MOST_BINS) {}

  readonly add = ({ t, rate, channels }: SoundPiece): void => {
    const length = channels[0]?.length ?? 0;
    this.#end = Math.max(this.#end, t + length / rate);
    let from = Math.max(0, Math.ceil(-t * rate));
    while (from < length) {
      const bin = Math.floor((t + from / rate) * this.#rate + 1e-6);
      if (bin >= this.mostBins) {
        this.#halve();
        continue;
      }
      const to = Math.min(length, Math.max(from + 1, Math.ceil(((bin + 1) / this.#rate - t) * rate - 1e-6)));
      this.#put(bin, channels, from, to);
      from = to;
    }
  };

  #put(bin: number, channels: readonly Float32Array[], from: number, to: number): void {
    while (bin >= this.#min.length) [this.#min, this.#max] = [grown(this.#min), grown(this.#max)];
    let [low, high] = [this.#min[bin]!, this.#max[bin]!];
    for (const samples of channels) {
      for (let i = from; i < to; i++) {
        const value = samples[i]!;
        if (value < low) low = value;
        else if (value > high) high = value;
      }
    }
    this.#min[bin] = low;
    this.#max[bin] = high;
    this.#n = Math.max(this.#n, bin + 1);
  }

  /** Makes room for a longer sound: two bins become one. */
  #halve(): void {
    for (let i = 0; i < this.#n; i++) {
      const half = i >> 1;
      this.#min[half] = i % 2 ? Math.min(this.#min[half]!, this.#min[i]!) : this.#min[i]!;
      this.#max[half] = i % 2 ? Math.max(this.#max[half]!, this.#max[i]!) : this.#max[i]!;
    }
    const kept = (this.#n + 1) >> 1;
    this.#min.fill(0, kept);
    this.#max.fill(0, kept);
    this.#n = kept;
    this.#rate /= 2;
  }

  result(): MediaPeaks {
    const [n, rate, dur] = [this.#n, this.#rate, this.#end];
    const bins = { n, rate, dur, min: this.#min.slice(0, n), max: this.#max.slice(0, n) };
    const slice = dur / SLICES;
    const peaks = Float32Array.from({ length: SLICES }, (_, i) => {
      const { low, high } = envelope(bins, i * slice, (i + 1) * slice) ?? { low: 0, high: 0 };
      return Math.max(-low, high);
    });
    return { ...bins, peaks };
  }
}

/** How far a sound swings within a stretch of its file; null outside of it. */
export function envelope(
  { rate, n, min, max }: Omit<MediaPeaks, "peaks">,
  m0: number,
  m1: number,
): { low: number; high: number } | null {
  const [from, to] = m0 < m1 ? [m0, m1] : [m1, m0];
  const first = Math.floor(from * rate);
  const last = Math.max(first, Math.ceil(to * rate) - 1);
  if (last < 0 || first >= n) return null;
  let [low, high] = [0, 0];
  for (let i = Math.max(0, first); i <= Math.min(last, n - 1); i++) {
    if (min[i]! < low) low = min[i]!;
    if (max[i]! > high) high = max[i]!;
  }
  return { low, high };
}
