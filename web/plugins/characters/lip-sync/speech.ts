import type { MediaItem } from "../../../core/records";
import { MediaSound, type SoundPart } from "../../../engine/sound/api";

/** Sample rate in hertz for which the recognition of mouth shapes was tuned. */
export const SPEECH_SAMPLE_RATE = 44_100;
/** Seconds of sound to read before and after the wanted range. Measurements at its ends need this sound. */
const MARGIN_S = 0.05;

/** A section of a sound file, mixed down to one channel. */
export interface Speech {
  samples: Float32Array;
  /** Start of the section, in seconds of the sound file. */
  from: number;
}

function mixed(channels: readonly Float32Array[]): Float32Array {
  const [first = new Float32Array(), ...others] = channels;
  if (!others.length) return first;
  const mix = first.slice();
  for (const channel of others) for (let i = 0; i < mix.length; i++) mix[i]! += channel[i]!;
  for (let i = 0; i < mix.length; i++) mix[i]! /= channels.length;
  return mix;
}

/** Mixes down and resamples one decoded section of a sound, and writes it at its position in `samples`. */
function writePiece({ samples, from }: Speech, { t, rate, channels }: SoundPart): void {
  const sound = mixed(channels);
  const last = sound.length - 1;
  const first = Math.max(0, Math.ceil((t - from) * SPEECH_SAMPLE_RATE));
  const end = Math.min(samples.length, Math.ceil((t + sound.length / rate - from) * SPEECH_SAMPLE_RATE));
  const step = rate / SPEECH_SAMPLE_RATE;
  const start = (from - t) * rate;
  for (let i = first; i < end; i++) {
    const place = Math.max(0, start + i * step);
    const before = Math.min(last, Math.floor(place));
    const here = sound[before]!;
    samples[i] = here + (sound[Math.min(last, before + 1)]! - here) * (place - before);
  }
}

/**
 * Reads the sound of a medium between two times of its file. Returns null if the sound can't be read.
 *
 * Only the sound between these times is kept in memory, because a whole hour would need more memory than some devices
 * have.
 */
export async function speechOf(
  item: MediaItem,
  start: number,
  end: number,
  onProgress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<Speech | null> {
  const from = Math.max(0, start - MARGIN_S);
  const to = end + MARGIN_S;
  const speech = {
    from,
    samples: new Float32Array(Math.max(1, Math.ceil((to - from) * SPEECH_SAMPLE_RATE))),
  };
  const enough = new AbortController();
  const stop = () => enough.abort();
  signal.addEventListener("abort", stop);
  const use = (piece: SoundPart) => {
    writePiece(speech, piece);
    onProgress(Math.max(0, piece.t - from) / (to - from));
    if (piece.t > to) stop();
  };
  const read = await MediaSound.read(item, use, enough.signal, from).finally(() =>
    signal.removeEventListener("abort", stop),
  );
  return read || enough.signal.aborted ? speech : null;
}
