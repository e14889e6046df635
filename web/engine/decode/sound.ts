import type { AudioSample, InputAudioTrack } from "mediabunny";
import { noteStep } from "../../core/movement";
import { reasonOf } from "../../core/reasons";
import type { DecodedSound, VideoDecodeSourceApi } from "./api";
import { fileAt, openInput } from "./input";
import { SoundDecoder, type SoundPart } from "./sound-decoder";
import { playedSoundTrack } from "./sound-track";

export type { SoundPart };

/**
 * Decoding starts this many seconds early, in addition to the time that the codec needs, so that the sound is the same
 * as if the whole file had been decoded.
 */
const LEAD_IN_SECONDS = 0.1;

const endOf = ({ t, rate, channels }: SoundPart): number => t + (channels[0]?.length ?? 0) / rate;

function copySample(sample: AudioSample): SoundPart {
  const { sampleRate: rate, timestamp } = sample;
  const channels = Array.from({ length: sample.numberOfChannels }, (_, planeIndex) => {
    const plane = new Float32Array(sample.numberOfFrames);
    sample.copyTo(plane, { planeIndex, format: "f32-planar" });
    return plane;
  });
  sample.close();
  noteStep();
  return { t: Math.round(timestamp * rate) / rate, rate, channels };
}

async function* uncompressedParts(track: InputAudioTrack, from: number, until: number) {
  const { AudioSampleSink } = await import("mediabunny");
  for await (const sample of new AudioSampleSink(track).samples(from, until)) yield copySample(sample);
}

async function* decodedParts(track: InputAudioTrack, from: number, until: number) {
  const { EncodedPacketSink } = await import("mediabunny");
  const sink = new EncodedPacketSink(track);
  const start = from - LEAD_IN_SECONDS - ((await track.getPreRollDuration()) ?? 0);
  const first = (await sink.getKeyPacket(start)) ?? (await sink.getFirstKeyPacket());
  if (!first) return;
  const decoder = await SoundDecoder.open(track);
  try {
    for await (const packet of sink.packets(first)) {
      if (packet.timestamp >= until) break;
      await decoder.add(packet);
      yield* decoder.take();
    }
    await decoder.flush();
    yield* decoder.take();
  } catch (error) {
    yield* decoder.take();
    throw error;
  } finally {
    decoder.close();
  }
}

/**
 * Decodes the sound of a track part by part, from the part that contains the time `from` to the one that contains the
 * time `until`. Both are in seconds from the start of the file. Where the file has a gap, such as after lost packets
 * or a pause of the recorder, the next part starts later.
 */
export async function* soundParts(
  track: InputAudioTrack,
  from = Number.NEGATIVE_INFINITY,
  until = Number.POSITIVE_INFINITY,
): AsyncGenerator<SoundPart, void> {
  const isUncompressed = String(await track.getCodec()).startsWith("pcm");
  for await (const part of (isUncompressed ? uncompressedParts : decodedParts)(track, from, until)) {
    if (endOf(part) > from && part.t < until) yield part;
  }
}

/**
 * Joins the parts of a sound, each at its start time. Encoders add some silence before time 0. This silence isn't
 * part of the sound, so it is left out.
 */
function joinParts(parts: readonly SoundPart[], context: BaseAudioContext): AudioBuffer {
  const last = parts.at(-1)!;
  const places = parts.map(({ t, rate }) => Math.round(t * rate));
  const length = places.at(-1)! + last.channels[0]!.length;
  const buffer = context.createBuffer(last.channels.length, Math.max(1, length), last.rate);
  for (const [i, { channels }] of parts.entries()) {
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
  const parts: SoundPart[] = [];
  try {
    for await (const part of soundParts(track, undefined, until)) parts.push(part);
  } catch (error) {
    // The sound before a damaged part can still be used.
    if (!parts.length) return { hasTrack: true, error: reasonOf(error) };
  }
  return parts.length ? { buffer: joinParts(parts, context) } : { hasTrack: true, error: "không ra mẫu" };
}

export const sound = {
  async decodeAudio(url, context, { maxSec } = {}) {
    if (!url || !("AudioDecoder" in globalThis) || !("EncodedAudioChunk" in globalThis)) return null;
    try {
      const input = await openInput(await fileAt(url));
      try {
        const track = await playedSoundTrack(input);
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
