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

/** Adds a piece where it belongs, its channels mixed and its rate changed. */
function put({ samples, from }: Speech, { t, rate, channels }: SoundPiece): void {
  const length = channels[0]?.length ?? 0;
  const at = (i: number) => {
    let sum = 0;
    for (const channel of channels) sum += channel[Math.min(i, length - 1)]!;
    return sum / channels.length;
  };
  const first = Math.max(0, Math.ceil((t - from) * RATE));
  const end = Math.min(samples.length, Math.ceil((t + length / rate - from) * RATE));
  for (let i = first; i < end; i++) {
    const place = Math.max(0, (from + i / RATE - t) * rate);
    const before = Math.floor(place);
    const share = place - before;
    samples[i] = share ? at(before) * (1 - share) + at(before + 1) * share : at(before);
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
