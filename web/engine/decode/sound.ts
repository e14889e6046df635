import { reasonOf } from "../../core/reasons";
import {
  type DecodedSound,
  type TrackSample,
  type TrackTable,
  VideoDecodeSource,
  type VideoDecodeSourceApi,
} from "./api";
import { fileAt, movieOf } from "./movie";
import { SampleReader } from "./source";

/** Decoded stretches of sound, each as one list of samples for every channel. */
interface Decoded {
  parts: Float32Array<ArrayBuffer>[][];
  rate: number;
  error?: unknown;
}

function take(data: AudioData, into: Decoded): void {
  into.rate = data.sampleRate;
  into.parts.push(
    Array.from({ length: data.numberOfChannels }, (_, planeIndex) => {
      const plane = new Float32Array(data.numberOfFrames);
      data.copyTo(plane, { planeIndex, format: "f32-planar" });
      return plane;
    }),
  );
  data.close();
}

async function decode(file: Blob, samples: TrackSample[], config: AudioDecoderConfig): Promise<Decoded> {
  const reader = new SampleReader(file);
  const decoded: Decoded = { parts: [], rate: 0 };
  const decoder = new AudioDecoder({
    output: (data) => take(data, decoded),
    error: (error) => {
      decoded.error ??= error;
    },
  });
  decoder.configure(config);
  for (const sample of samples) {
    const data = await reader.read(sample);
    if (decoded.error) break;
    const timestamp = Math.max(0, sample.pts);
    decoder.decode(new EncodedAudioChunk({ type: "key", timestamp, duration: sample.us, data }));
  }
  await decoder.flush().catch((error) => {
    decoded.error ??= error;
  });
  if (decoder.state !== "closed") decoder.close();
  return decoded;
}

/** `begin`: seconds of the file at which the sound begins. An encoder's lead-in lies before 0 and is left out. */
function join({ parts, rate }: Decoded, context: BaseAudioContext, begin: number): AudioBuffer {
  const channels = parts.at(-1)!.length;
  let at = Math.round(begin * rate);
  const length = parts.reduce((sum, [plane]) => sum + plane.length, at);
  const buffer = context.createBuffer(channels, Math.max(1, length), rate);
  for (const planes of parts) {
    for (let channel = 0; channel < channels; channel++) {
      const plane = planes[channel] ?? planes[0];
      buffer.copyToChannel(plane.subarray(Math.max(0, -at)), channel, Math.max(0, at));
    }
    at += planes[0].length;
  }
  return buffer;
}

async function decodeTrack(
  file: Blob,
  track: TrackTable,
  context: BaseAudioContext,
  maxSec?: number,
): Promise<DecodedSound> {
  const { codec, description, channels, rate, samples } = track;
  const config = { codec, description, sampleRate: rate, numberOfChannels: channels || 2 };
  const { supported } = await AudioDecoder.isConfigSupported(config);
  if (!supported) return { hasTrack: true, error: `AudioDecoder không hỗ trợ ${codec}` };
  const wanted = maxSec ? samples.filter(({ pts }) => pts < maxSec * 1e6) : samples;
  const decoded = await decode(file, wanted.length ? wanted : samples.slice(0, 1), config);
  if (decoded.error) return { hasTrack: true, error: reasonOf(decoded.error) };
  return decoded.parts.length
    ? { buffer: join(decoded, context, samples[0].pts / 1e6) }
    : { hasTrack: true, error: "không ra mẫu" };
}

export const sound = {
  async decodeAudio(url, context, { maxSec } = {}) {
    if (!url || !("AudioDecoder" in globalThis) || !("EncodedAudioChunk" in globalThis)) return null;
    try {
      const file = await fileAt(url);
      const movie = await movieOf(file);
      if (!movie) return null;
      const track = VideoDecodeSource.parse(movie, "soun");
      if ("err" in track) return track.none ? { noTrack: true } : { hasTrack: true, error: track.err };
      if (!track.samples.length) return { hasTrack: true, error: "không ra mẫu" };
      return await decodeTrack(file, track, context, maxSec);
    } catch (error) {
      console.warn("[Tiếng WebCodecs] lỗi:", error);
      return null;
    }
  },
} satisfies Partial<VideoDecodeSourceApi>;
