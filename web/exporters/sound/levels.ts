import type { SoundStepApi } from "./api";

/** Only every seventh sample is read, which is enough to measure the loudness. */
const SAMPLE_STEP = 7;

function highest(buffer: AudioBuffer, from: number, to: number, step: number): number {
  let peak = 0;
  for (let channel = 0; channel < buffer.numberOfChannels; channel++) {
    const samples = buffer.getChannelData(channel);
    for (let i = from; i < to; i += step) {
      const value = Math.abs(samples[i]);
      if (value > peak) peak = value;
    }
  }
  return peak;
}

export const levels = {
  peak: (buffer, step = SAMPLE_STEP) => (buffer ? highest(buffer, 0, buffer.length, step) : 0),

  peakRange(buffer, from, to) {
    if (!buffer) return 0;
    const { length, sampleRate } = buffer;
    const first = Math.max(0, Math.floor(from * sampleRate));
    return highest(buffer, first, Math.min(length, Math.ceil(to * sampleRate)), SAMPLE_STEP);
  },
} satisfies Partial<SoundStepApi>;
