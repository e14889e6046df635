import { forTwoLoudspeakers } from "../stereo";
import type { SoundLevels, SoundPart } from "./api";

/**
 * The loudness of a sound is measured for each frame of the film. The start time of each frame is rounded down to a
 * multiple of 1 / 44100 second, so that it is the same for all sounds, whatever their sample rate is.
 */
const FRAME_START_RATE = 44_100;
const CHANNELS = 2;
const ROUNDING = 1e-6;

/**
 * Computes the loudness of each frame of a sound on two loudspeakers. The length of the sound needn't be known.
 */
export class LevelGatherer {
  /** For each channel, the energy of each frame: the sum of its squared samples. */
  readonly #energy: number[][] = Array.from({ length: CHANNELS }, () => []);
  #end = 0;
  #channels = 1;

  constructor(readonly fps: number) {}

  /** Returns the start time of a film frame in seconds, rounded down to a multiple of 1 / `FRAME_START_RATE`. */
  #frameStart = (frame: number): number =>
    Math.floor((frame / this.fps) * FRAME_START_RATE) / FRAME_START_RATE;

  readonly add = ({ t, rate, channels: given }: SoundPart): void => {
    const channels = forTwoLoudspeakers(given);
    const length = channels[0]?.length ?? 0;
    this.#end = Math.max(this.#end, t + length / rate);
    this.#channels = Math.max(this.#channels, Math.min(CHANNELS, channels.length));
    let from = Math.max(0, Math.ceil(-t * rate - ROUNDING));
    for (let frame = Math.max(0, Math.floor((t + from / rate) * this.fps) - 1); from < length; frame++) {
      const to = Math.min(length, Math.ceil((this.#frameStart(frame + 1) - t) * rate - ROUNDING));
      if (to <= from) continue;
      for (const [i, energy] of this.#energy.entries()) {
        const samples = channels[i];
        if (samples) energy[frame] = (energy[frame] ?? 0) + sumOfSquares(samples, from, to) / rate;
      }
      from = to;
    }
  };

  result(): SoundLevels {
    const count = Math.max(1, Math.ceil(this.#end * this.fps - ROUNDING));
    const seconds = Float64Array.from(
      { length: count },
      (_, i) => Math.min(this.#end, this.#frameStart(i + 1)) - this.#frameStart(i),
    );
    const channels = this.#energy
      .slice(0, this.#channels)
      .map((energy) => Float32Array.from(seconds, (time, i) => (time > 0 ? (energy[i] ?? 0) / time : 0)));
    return { fps: this.fps, duration: this.#end, channels };
  }
}

function sumOfSquares(samples: Float32Array, from: number, to: number): number {
  let sum = 0;
  for (let i = from; i < to; i++) sum += samples[i]! * samples[i]!;
  return sum;
}
