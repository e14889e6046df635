import { messageOf } from "../../core/app";
import {
  type DecodedSound,
  type TrackSample,
  type TrackTable,
  VideoDecodeSource,
  type VideoDecodeSourceApi,
} from "../decode-api";
import { fileAt, movieOf } from "./movie";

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
  const first = samples.reduce((least, { off }) => Math.min(least, off), Number.POSITIVE_INFINITY);
  const end = samples.reduce((most, { off, size }) => Math.max(most, off + size), 0);
  const bytes = new Uint8Array(await file.slice(first, end).arrayBuffer());
  const decoded: Decoded = { parts: [], rate: 0 };
  const decoder = new AudioDecoder({
    output: (data) => take(data, decoded),
    error: (error) => {
      decoded.error ??= error;
    },
  });
  decoder.configure(config);
  for (const { off, size, pts, us } of samples) {
    if (decoded.error) break;
    const data = bytes.subarray(off - first, off - first + size);
    decoder.decode(new EncodedAudioChunk({ type: "key", timestamp: Math.max(0, pts), duration: us, data }));
  }
  await decoder.flush().catch((error) => {
    decoded.error ??= error;
  });
  if (decoder.state !== "closed") decoder.close();
  return decoded;
}

function join({ parts, rate }: Decoded, context: BaseAudioContext): AudioBuffer {
  const channels = parts.at(-1)!.length;
  const length = parts.reduce((sum, [plane]) => sum + plane.length, 0);
  const buffer = context.createBuffer(channels, length, rate);
  let at = 0;
  for (const planes of parts) {
    for (let channel = 0; channel < channels; channel++) {
      buffer.copyToChannel(planes[channel] ?? planes[0], channel, at);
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
  if (decoded.error) return { hasTrack: true, error: messageOf(decoded.error) };
  return decoded.parts.length
    ? { buffer: join(decoded, context) }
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
