import type { MediaPeaks, SoundGap } from "../media/api";
import type { SoundPart } from "./api";

/**
 * To draw waveforms, a sound is divided into short sections (bins), for which only the smallest and the largest
 * sample are stored. This is the number of bins per second. Very long sounds have fewer.
 */
const BINS_PER_SECOND = 400;
const MAX_BINS = 3_000_000;
/**
 * For small waveforms, the whole sound is divided into this many equal parts. Only the loudest sample of each part is
 * stored.
 */
const SLICES = 1024;
/**
 * If a sound seems to be interrupted for less than this many seconds, that is only a rounding error of the times in its
 * file.
 */
const MIN_GAP_SECONDS = 0.005;

const doubled = (list: Float32Array): Float32Array<ArrayBuffer> => {
  const longer = new Float32Array(list.length * 2);
  longer.set(list);
  return longer;
};

/**
 * Collects the data for drawing a sound's waveform: the smallest and the largest sample of each short section. The
 * length of the sound needn't be known.
 */
export class PeakGatherer {
  #rate = BINS_PER_SECOND;
  #n = 0;
  #end = 0;
  #min = new Float32Array(1 << 14);
  #max = new Float32Array(1 << 14);

  readonly #gaps: SoundGap[] = [];

  constructor(readonly maxBins = MAX_BINS) {}

  readonly add = ({ t, rate, channels }: SoundPart): void => {
    const length = channels[0]?.length ?? 0;
    if (this.#n && t - this.#end > MIN_GAP_SECONDS) this.#gaps.push({ from: this.#end, to: t, back: t });
    this.#end = Math.max(this.#end, t + length / rate);
    let from = Math.max(0, Math.ceil(-t * rate));
    while (from < length) {
      const bin = Math.floor((t + from / rate) * this.#rate + 1e-6);
      if (bin >= this.maxBins) {
        this.#halve();
        continue;
      }
      const to = Math.min(length, Math.max(from + 1, Math.ceil(((bin + 1) / this.#rate - t) * rate - 1e-6)));
      this.#addToBin(bin, channels, from, to);
      from = to;
    }
  };

  #addToBin(bin: number, channels: readonly Float32Array[], from: number, to: number): void {
    while (bin >= this.#min.length) [this.#min, this.#max] = [doubled(this.#min), doubled(this.#max)];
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

  /** Merges each pair of neighbouring bins into one, to make room for a longer sound. */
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
    const bins = { n, rate, dur, min: this.#min.slice(0, n), max: this.#max.slice(0, n), gaps: this.#gaps };
    const slice = dur / SLICES;
    const peaks = Float32Array.from({ length: SLICES }, (_, i) => {
      const { low, high } = envelope(bins, i * slice, (i + 1) * slice) ?? { low: 0, high: 0 };
      return Math.max(-low, high);
    });
    return { ...bins, peaks };
  }
}

/** Returns the smallest and largest sample between two times of the file, in seconds; null outside the sound. */
export function envelope(
  { rate, n, min, max }: Pick<MediaPeaks, "rate" | "n" | "min" | "max">,
  startSeconds: number,
  endSeconds: number,
): { low: number; high: number } | null {
  const [from, to] = startSeconds < endSeconds ? [startSeconds, endSeconds] : [endSeconds, startSeconds];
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
