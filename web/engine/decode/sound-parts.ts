import type { AudioSample, InputAudioTrack } from "mediabunny";
import { noteStep } from "../../core/movement";
import { endOf, SoundDecoder, type SoundPart } from "./sound-decoder";
import { hasCentreOfFour } from "./sound-track";

export { endOf, type SoundPart };

/**
 * Decoding starts this many seconds early, in addition to the time that the codec needs, so that the sound is the same
 * as if the whole file had been decoded.
 */
const LEAD_IN_SECONDS = 0.1;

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
 * Adds a second back channel to a sound with the four channels left, right, centre and back. Later code then only needs
 * to know the usual order of five channels.
 */
function withTwoBacks({ channels: [left, right, centre, back], ...part }: SoundPart): SoundPart {
  return { ...part, channels: [left!, right!, centre!, back!, back!.slice()] };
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
  // Of four channels, only one is a back channel if another one is the centre.
  const hasSingleBack = await hasCentreOfFour(track);
  for await (const part of (isUncompressed ? uncompressedParts : decodedParts)(track, from, until)) {
    if (endOf(part) > from && part.t < until) yield hasSingleBack ? withTwoBacks(part) : part;
  }
}
