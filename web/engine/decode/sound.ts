import type { AudioSample, InputAudioTrack } from "mediabunny";
import { reasonOf } from "../../core/reasons";
import type { DecodedSound, VideoDecodeSourceApi } from "./api";
import { fileAt, openInput } from "./input";

/** A stretch of a sound, as it leaves the decoder. */
export interface SoundPiece {
  /** Seconds of the file at which it begins; below 0 for what is not heard. */
  t: number;
  rate: number;
  channels: readonly Float32Array<ArrayBuffer>[];
}

function pieceOf(sample: AudioSample): SoundPiece {
  const channels = Array.from({ length: sample.numberOfChannels }, (_, planeIndex) => {
    const plane = new Float32Array(sample.numberOfFrames);
    sample.copyTo(plane, { planeIndex, format: "f32-planar" });
    return plane;
  });
  return { t: sample.timestamp, rate: sample.sampleRate, channels };
}

/** The sound of a track piece by piece, up to a time in seconds. */
export async function* piecesOf(track: InputAudioTrack, until?: number): AsyncGenerator<SoundPiece, void> {
  const { AudioSampleSink } = await import("mediabunny");
  for await (const sample of new AudioSampleSink(track).samples(undefined, until)) {
    const piece = pieceOf(sample);
    sample.close();
    yield piece;
  }
}

/** Each piece at its time. An encoder's lead-in lies before 0 and is left out. */
function join(pieces: readonly SoundPiece[], context: BaseAudioContext): AudioBuffer {
  const last = pieces.at(-1)!;
  const places = pieces.map(({ t, rate }) => Math.round(t * rate));
  const length = places.at(-1)! + last.channels[0]!.length;
  const buffer = context.createBuffer(last.channels.length, Math.max(1, length), last.rate);
  for (const [i, { channels }] of pieces.entries()) {
    const at = places[i]!;
    for (let channel = 0; channel < buffer.numberOfChannels; channel++) {
      const plane = channels[channel] ?? channels[0]!;
      buffer.copyToChannel(plane.subarray(Math.max(0, -at)), channel, Math.max(0, at));
    }
  }
  return buffer;
}

async function decodeTrack(
  track: InputAudioTrack,
  context: BaseAudioContext,
  until?: number,
): Promise<DecodedSound> {
  if (!(await track.canDecode())) {
    const codec = (await track.getCodecParameterString()) ?? (await track.getInternalCodecId());
    return { hasTrack: true, error: `AudioDecoder không hỗ trợ ${codec ?? "mã này"}` };
  }
  const pieces: SoundPiece[] = [];
  try {
    for await (const piece of piecesOf(track, until)) pieces.push(piece);
  } catch (error) {
    // What comes before a damaged place can be heard.
    if (!pieces.length) return { hasTrack: true, error: reasonOf(error) };
  }
  return pieces.length ? { buffer: join(pieces, context) } : { hasTrack: true, error: "không ra mẫu" };
}

export const sound = {
  async decodeAudio(url, context, { maxSec } = {}) {
    if (!url || !("AudioDecoder" in globalThis) || !("EncodedAudioChunk" in globalThis)) return null;
    try {
      const input = await openInput(await fileAt(url));
      try {
        const track = await input.getPrimaryAudioTrack();
        return track ? await decodeTrack(track, context, maxSec) : { noTrack: true };
      } finally {
        input.dispose();
      }
    } catch (error) {
      console.warn("[Tiếng WebCodecs] lỗi:", error);
      return null;
    }
  },
} satisfies Partial<VideoDecodeSourceApi>;
