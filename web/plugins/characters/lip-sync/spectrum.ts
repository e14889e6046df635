/** Number of samples around a moment that are analysed together. */
export const WINDOW_SAMPLES = 1024;
const BITS = Math.log2(WINDOW_SAMPLES);

const WINDOW = Float64Array.from(
  { length: WINDOW_SAMPLES },
  (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / (WINDOW_SAMPLES - 1)),
);
const COS = Float64Array.from({ length: WINDOW_SAMPLES / 2 }, (_, i) =>
  Math.cos((2 * Math.PI * i) / WINDOW_SAMPLES),
);
const SIN = Float64Array.from(
  { length: WINDOW_SAMPLES / 2 },
  (_, i) => -Math.sin((2 * Math.PI * i) / WINDOW_SAMPLES),
);

function mirrored(index: number): number {
  let result = 0;
  for (let bit = 0; bit < BITS; bit++) result |= ((index >> bit) & 1) << (BITS - 1 - bit);
  return result;
}
const ORDER = Uint16Array.from({ length: WINDOW_SAMPLES }, (_, i) => mirrored(i));

/**
 * Calculates how strong each frequency is in a short piece of sound, with a fast Fourier transform. `take` analyses
 * new samples and overwrites the result for the previous ones.
 */
export class Spectrum {
  readonly re = new Float64Array(WINDOW_SAMPLES);
  readonly im = new Float64Array(WINDOW_SAMPLES);

  take(samples: ArrayLike<number>): void {
    const { re, im } = this;
    im.fill(0);
    for (let i = 0; i < WINDOW_SAMPLES; i++) re[ORDER[i]!] = samples[i]! * WINDOW[i]!;
    for (let half = 1; half < WINDOW_SAMPLES; half *= 2) this.#join(half);
  }

  energy(bin: number): number {
    return this.re[bin]! ** 2 + this.im[bin]! ** 2;
  }

  /** Combines neighbouring Fourier transforms of `half` samples into transforms of twice as many samples. */
  #join(half: number): void {
    const { re, im } = this;
    const step = WINDOW_SAMPLES / 2 / half;
    for (let from = 0; from < WINDOW_SAMPLES; from += 2 * half) {
      for (let i = 0; i < half; i++) {
        const [a, b] = [from + i, from + i + half];
        const [c, s] = [COS[i * step]!, SIN[i * step]!];
        const x = re[b]! * c - im[b]! * s;
        const y = re[b]! * s + im[b]! * c;
        re[b] = re[a]! - x;
        im[b] = im[a]! - y;
        re[a]! += x;
        im[a]! += y;
      }
    }
  }
}
