import type { SoundLevels } from "../../../engine/sound/api";
import type { AmplitudeOptions, Measured } from "../amplitude-api";
import { encode } from "./data";

/**
 * Share of the frames that are quieter than the highest level. The loudest 3 % of the frames all get the highest level,
 * so that a single loud noise doesn't make everything else quiet.
 */
const FULL_LEVEL_SHARE = 0.97;
const SILENCE = 1e-6;

/** Returns the loudness of a sound in each frame as the root mean square. */
function loudness({ channels }: SoundLevels, channel: AmplitudeOptions["channel"]): Float64Array {
  const [left, right = left] = channels as [Float32Array, Float32Array?];
  const chosen: readonly Float32Array[] = { left: [left], right: [right], both: channels }[channel ?? "both"];
  const meanAt = (i: number) => chosen.reduce<number>((sum, energy) => sum + energy[i]!, 0) / chosen.length;
  return Float64Array.from(left, (_, i) => Math.sqrt(meanAt(i)));
}

/** Smooths the measured loudness. The level rises faster than it falls, because mouths open fast and close slowly. */
function smoothed(raw: Float64Array, fps: number, fallTime: number): Float64Array {
  if (fallTime === 0) return raw;
  const falling = Math.max(1, fallTime);
  const rising = Math.max(1, falling / 4);
  const [up, down] = [rising, falling].map((time) => Math.exp(-1000 / fps / time)) as [number, number];
  let level = 0;
  return raw.map((value) => {
    const keep = value > level ? up : down;
    level = keep * level + (1 - keep) * value;
    return level;
  });
}

/** Measures the loudness of a sound in each frame. Returns the data that is saved in the project. */
export function measure(sound: SoundLevels, { channel, smooth = 80, gain }: AmplitudeOptions = {}): Measured {
  const { fps, duration } = sound;
  const levels = smoothed(loudness(sound, channel), fps, smooth);
  const count = levels.length;
  const sorted = levels.toSorted();
  const reference =
    sorted[Math.min(count - 1, Math.floor(FULL_LEVEL_SHARE * count))] || sorted.at(-1) || SILENCE;
  const scale = (gain || 1) / Math.max(reference, SILENCE);
  const bytes = Uint8Array.from(levels, (level) => Math.round(Math.min(1, Math.max(0, level * scale)) * 255));
  return { fps, count, values: encode(bytes), duration };
}
