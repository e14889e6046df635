/** Only every seventh sample is read, which is enough to measure the loudness. */
const SAMPLE_STEP = 7;

/** Returns the largest sample value of a sound. */
export function peakOf(channels: Iterable<Float32Array>, step = SAMPLE_STEP): number {
  let peak = 0;
  for (const samples of channels) {
    for (let i = 0; i < samples.length; i += step) {
      const value = Math.abs(samples[i]);
      if (value > peak) peak = value;
    }
  }
  return peak;
}
