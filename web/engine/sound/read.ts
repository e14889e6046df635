import type { AudioSample } from "mediabunny";
import { VideoDecodeSource } from "../decode/api";
import { fileAt } from "../decode/movie";
import { MediaSound, type MediaSoundApi, type SoundPiece } from "./api";

/** The page gets its turn after so many milliseconds of work. */
const LONGEST_TASK = 8;
/** Sounds that no piecewise decoder takes are decoded whole up to this length in seconds. */
const LONGEST_WHOLE = 20 * 60;

function pieceOf(sample: AudioSample): SoundPiece {
  const channels = Array.from({ length: sample.numberOfChannels }, (_, planeIndex) => {
    const plane = new Float32Array(sample.numberOfFrames);
    sample.copyTo(plane, { planeIndex, format: "f32-planar" });
    return plane;
  });
  return { t: sample.timestamp, rate: sample.sampleRate, channels };
}

/** Null when this way is closed, false when the file has no sound. */
async function inPieces(
  file: Blob,
  use: (piece: SoundPiece) => void,
  signal?: AbortSignal,
): Promise<boolean | null> {
  const { ALL_FORMATS, AudioSampleSink, BlobSource, Input } = await import("mediabunny");
  const input = new Input({ source: new BlobSource(file), formats: ALL_FORMATS });
  try {
    const track = await input.getPrimaryAudioTrack();
    if (!track) return false;
    if (!(await track.canDecode())) return null;
    let since = performance.now();
    for await (const sample of new AudioSampleSink(track).samples()) {
      use(pieceOf(sample));
      sample.close();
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

/** What browsers decode only as a whole, and films whose sound only their own tables lead to. */
async function atOnce(url: string): Promise<AudioBuffer | null> {
  const context = new OfflineAudioContext(1, 1, 48_000);
  const first = await MediaSound.decodeFile(context, url).catch(() => null);
  return first ?? (await VideoDecodeSource.decodeAudio(url, context))?.buffer ?? null;
}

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
