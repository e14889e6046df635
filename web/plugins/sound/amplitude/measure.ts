import type { SoundLevels } from "../../../engine/sound/api";
import type { AmplitudeOptions, Measured } from "../amplitude-api";
import { encode } from "./data";

/**
 * Loudness is stored as a value from 0 to 255. This share of frames is quieter than 255. The loudest 3 % all get 255,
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
function smoothed(raw: Float64Array, fps: number, release: number): Float64Array {
  if (release === 0) return raw;
  const falling = Math.max(1, release);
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
