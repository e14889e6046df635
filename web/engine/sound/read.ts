import { fileAt, openInput } from "../decode/input";
import { piecesOf } from "../decode/sound";
import { MediaSound, type MediaSoundApi, type SoundPiece } from "./api";

/** The page gets its turn after so many milliseconds of work. */
const LONGEST_TASK = 8;
/** Sounds that no piecewise decoder takes are decoded whole up to this length in seconds. */
const LONGEST_WHOLE = 20 * 60;

/** Null when this way is closed, false when the file has no sound. */
async function inPieces(
  file: Blob,
  use: (piece: SoundPiece) => void,
  signal?: AbortSignal,
): Promise<boolean | null> {
  const input = await openInput(file);
  try {
    const track = await input.getPrimaryAudioTrack();
    if (!track) return false;
    if (!(await track.canDecode())) return null;
    let since = performance.now();
    for await (const piece of piecesOf(track)) {
      use(piece);
      if (performance.now() - since < LONGEST_TASK) continue;
      await new Promise((resolve) => setTimeout(resolve));
      if (signal?.aborted) return false;
      since = performance.now();
    }
    return true;
  } finally {
    input.dispose();
  }
}

function asPiece(buffer: AudioBuffer): SoundPiece {
  const { numberOfChannels: length, sampleRate: rate } = buffer;
  return { t: 0, rate, channels: Array.from({ length }, (_, i) => buffer.getChannelData(i)) };
}

/** What browsers decode only as a whole. */
const atOnce = (url: string): Promise<AudioBuffer | null> =>
  MediaSound.decodeFile(new OfflineAudioContext(1, 1, 48_000), url).catch(() => null);

export const reading = {
  async read({ url, duration, audioTrack }, use, signal) {
    if (!url || audioTrack === false) return false;
    const file = await fileAt(url);
    const read = await inPieces(file, use, signal).catch(() => null);
    if (read !== null) return read;
    const buffer = duration < LONGEST_WHOLE ? await atOnce(url) : null;
    if (buffer) use(asPiece(buffer));
    return buffer !== null;
  },
} satisfies Partial<MediaSoundApi>;
