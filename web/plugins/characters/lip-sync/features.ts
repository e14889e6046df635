import type { LipFeatures } from "../lip-sync-api";
import { Spectrum, WINDOW_SAMPLES } from "./spectrum";

/** Frequency range of speech, and the borders between its three bands. */
const MIN_SPEECH_HZ = 80;
const MAX_SPEECH_HZ = 8000;
const LOW_BAND_END_HZ = 800;
const MIDDLE_BAND_END_HZ = 2000;

const SILENCE: LipFeatures = { rms: 0, zcr: 0, low: 0, mid: 0, high: 0, cen: 0 };

function bandsOf(spectrum: Spectrum, rate: number): Pick<LipFeatures, "low" | "mid" | "high" | "cen"> {
  let [low, mid, high, weighted] = [0, 0, 0, 0];
  for (let bin = 1; bin < WINDOW_SAMPLES / 2; bin++) {
    const frequency = (bin * rate) / WINDOW_SAMPLES;
    if (frequency < MIN_SPEECH_HZ || frequency > MAX_SPEECH_HZ) continue;
    const energy = spectrum.energy(bin);
    weighted += energy * frequency;
    if (frequency < LOW_BAND_END_HZ) low += energy;
    else if (frequency < MIDDLE_BAND_END_HZ) mid += energy;
    else high += energy;
  }
  const total = low + mid + high;
  if (!total) return { low: 0, mid: 0, high: 0, cen: 0 };
  return { low: low / total, mid: mid / total, high: high / total, cen: weighted / total };
}

function loudnessOf(samples: Float32Array): Pick<LipFeatures, "rms" | "zcr"> {
  let squares = 0;
  let crossings = 0;
  for (let i = 0; i < WINDOW_SAMPLES; i++) {
    squares += samples[i]! ** 2;
    if (i && samples[i]! >= 0 !== samples[i - 1]! >= 0) crossings++;
  }
  return { rms: Math.sqrt(squares / WINDOW_SAMPLES), zcr: crossings / WINDOW_SAMPLES };
}

/**
 * Measures the loudness and the frequencies of speech around each of the times. The shape of the speaker's mouth is
 * guessed from these values. Times are in seconds from the first sample.
 */
export function features(samples: Float32Array, rate: number, times: readonly number[]): LipFeatures[] {
  const spectrum = new Spectrum();
  const part = new Float32Array(WINDOW_SAMPLES);
  return times.map((t) => {
    const from = Math.round(t * rate) - WINDOW_SAMPLES / 2;
    const [first, last] = [Math.max(0, from), Math.min(samples.length, from + WINDOW_SAMPLES)];
    if (first >= last) return { ...SILENCE };
    part.fill(0);
    part.set(samples.subarray(first, last), first - from);
    spectrum.take(part);
    return { ...loudnessOf(part), ...bandsOf(spectrum, rate) };
  });
}
