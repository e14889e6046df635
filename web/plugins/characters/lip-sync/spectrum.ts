/** The samples around one moment that are measured. */
export const SIZE = 1024;
const BITS = Math.log2(SIZE);

const WINDOW = Float64Array.from(
  { length: SIZE },
  (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / (SIZE - 1)),
);
const COS = Float64Array.from({ length: SIZE / 2 }, (_, i) => Math.cos((2 * Math.PI * i) / SIZE));
const SIN = Float64Array.from({ length: SIZE / 2 }, (_, i) => -Math.sin((2 * Math.PI * i) / SIZE));

function mirrored(index: number): number {
  let result = 0;
  for (let bit = 0; bit < BITS; bit++) result |= ((index >> bit) & 1) << (BITS - 1 - bit);
  return result;
}
const ORDER = Uint16Array.from({ length: SIZE }, (_, i) => mirrored(i));

/** Fast Fourier transform of the windowed samples; the results are overwritten by the next call. */
export class Spectrum {
  readonly re = new Float64Array(SIZE);
  readonly im = new Float64Array(SIZE);

  take(samples: ArrayLike<number>): void {
    const { re, im } = this;
    im.fill(0);
    for (let i = 0; i < SIZE; i++) re[ORDER[i]!] = samples[i]! * WINDOW[i]!;
    for (let half = 1; half < SIZE; half *= 2) this.#join(half);
  }

  energy(bin: number): number {
    return this.re[bin]! ** 2 + this.im[bin]! ** 2;
  }

  /** Joins neighbouring transforms of this length in pairs. */
  #join(half: number): void {
    const { re, im } = this;
    const step = SIZE / 2 / half;
    for (let from = 0; from < SIZE; from += 2 * half) {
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
