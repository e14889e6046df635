import { fileAt, openInput } from "../decode/input";
import { endOf, soundParts } from "../decode/sound-parts";
import { playedSoundTrack } from "../decode/sound-track";
import { MediaSound, type MediaSoundApi, type SoundPart } from "./api";

/** Milliseconds of work after which the page gets time for other tasks. */
const MAX_TASK_MS = 8;
/** Maximum length, in seconds, of sounds that are decoded as a whole because they can't be decoded part by part. */
const MAX_WHOLE_SECONDS = 20 * 60;

/**
 * Decodes a sound part by part, from the time `from` on. Resolves to null if that isn't possible, and to false if the
 * file has no sound.
 */
async function readParts(
  file: Blob,
  use: (part: SoundPart) => void,
  signal: AbortSignal | undefined,
  from: number,
): Promise<boolean | null> {
  const input = await openInput(file);
  try {
    const track = await playedSoundTrack(input);
    if (!track) return false;
    if (!(await track.canDecode())) return null;
    let since = performance.now();
    for await (const part of soundParts(track, from)) {
      use(part);
      if (performance.now() - since < MAX_TASK_MS) continue;
      await new Promise((resolve) => setTimeout(resolve));
      if (signal?.aborted) return false;
      since = performance.now();
    }
    return true;
  } finally {
    input.dispose();
  }
}

/** Returns the rest of a decoded sound, beginning at the time `seconds`. */
function partFrom(buffer: AudioBuffer, seconds: number): SoundPart {
  const { numberOfChannels: length, sampleRate: rate } = buffer;
  const first = Math.min(buffer.length, Math.round(seconds * rate));
  const channels = Array.from({ length }, (_, i) => buffer.getChannelData(i).subarray(first));
  return { t: first / rate, rate, channels };
}

/** Decodes a whole file at once. Browsers support some codecs only in this way. */
const decodeWhole = (url: string): Promise<AudioBuffer | null> =>
  MediaSound.decodeFile(new OfflineAudioContext(1, 1, 48_000), url).catch(() => null);

export const reading = {
  async read({ url, duration, audioTrack }, use, signal, from = 0) {
    if (!url || audioTrack === false) return false;
    const file = await fileAt(url);
    let end = from;
    const usePart = (part: SoundPart) => {
      use(part);
      end = Math.max(end, endOf(part));
    };
    const read = await readParts(file, usePart, signal, from).catch(() => null);
    if (read !== null || signal?.aborted) return read ?? false;
    const buffer = duration < MAX_WHOLE_SECONDS ? await decodeWhole(url) : null;
    // Decoding part by part has failed, so `buffer` contains the whole sound, decoded at once. The caller already has
    // the sound before `end`, so `use` only gets the rest.
    if (buffer) use(partFrom(buffer, end));
    return buffer !== null || end > from;
  },
} satisfies Partial<MediaSoundApi>;
