import type { MediaItem } from "../../../core/records";
import { MediaSound, type SoundPiece } from "../../../engine/sound/api";

/** The rate for which the shapes of speech were tuned. */
export const RATE = 44_100;
/** Seconds beside the wanted stretch that its first and last moments take in. */
const AROUND = 0.05;

/** A stretch of a sound in one channel. */
export interface Speech {
  samples: Float32Array;
  /** Seconds of the file at which it begins. */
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

/** Adds a piece where it belongs, its channels mixed and its rate changed. */
function put({ samples, from }: Speech, { t, rate, channels }: SoundPiece): void {
  const sound = mixed(channels);
  const last = sound.length - 1;
  const first = Math.max(0, Math.ceil((t - from) * RATE));
  const end = Math.min(samples.length, Math.ceil((t + sound.length / rate - from) * RATE));
  const step = rate / RATE;
  const start = (from - t) * rate;
  for (let i = first; i < end; i++) {
    const place = Math.max(0, start + i * step);
    const before = Math.min(last, Math.floor(place));
    const here = sound[before]!;
    samples[i] = here + (sound[Math.min(last, before + 1)]! - here) * (place - before);
  }
}

/**
 * The sound of a medium between two times of its file; null when it can't be read. Only this stretch is kept: an hour
 * of sound would take more memory than some devices have.
 */
export async function speechOf(
  item: MediaItem,
  start: number,
  end: number,
  onProgress: (fraction: number) => void,
  signal: AbortSignal,
): Promise<Speech | null> {
  const from = Math.max(0, start - AROUND);
  const to = end + AROUND;
  const speech = { from, samples: new Float32Array(Math.max(1, Math.ceil((to - from) * RATE))) };
  const enough = new AbortController();
  const stop = () => enough.abort();
  signal.addEventListener("abort", stop);
  const use = (piece: SoundPiece) => {
    put(speech, piece);
    onProgress(piece.t / to);
    if (piece.t > to) stop();
  };
  const read = await MediaSound.read(item, use, enough.signal).finally(() =>
    signal.removeEventListener("abort", stop),
  );
  return read || enough.signal.aborted ? speech : null;
}
