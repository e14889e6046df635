import type { ExportSoundApi, SoundTrackWriter } from "../video/api";

export interface SoundEncoder {
  /** Encodes the next samples, given as one array per channel. Resolves when more samples are accepted. */
  add(planes: readonly Float32Array[], first: number): Promise<void>;
  /** Resolves when all packets have been delivered. */
  flush(): Promise<void>;
  close(): void;
}

export interface EncoderPort {
  output: SoundTrackWriter["add"];
  fail(error: unknown): void;
}

/** Maximum number of pieces that may wait in the browser's encoder. */
const MAX_QUEUED_PIECES = 64;

function planar(planes: readonly Float32Array[]): Float32Array<ArrayBuffer> {
  const data = new Float32Array(planes.length * planes[0].length);
  for (const [i, plane] of planes.entries()) data.set(plane, i * plane.length);
  return data;
}

const describe = (planes: readonly Float32Array[], sampleRate: number) =>
  ({ format: "f32-planar", sampleRate, numberOfChannels: planes.length, data: planar(planes) }) as const;

function browserEncoder(config: AudioEncoderConfig, { output, fail }: EncoderPort): SoundEncoder {
  const encoder = new AudioEncoder({
    output(chunk, meta) {
      const data = new Uint8Array(chunk.byteLength);
      chunk.copyTo(data);
      output(data, chunk, meta);
    },
    error: fail,
  });
  encoder.configure(config);
  return {
    async add(planes, first) {
      const timestamp = Math.round((first * 1e6) / config.sampleRate);
      const numberOfFrames = planes[0].length;
      const data = new AudioData({ ...describe(planes, config.sampleRate), numberOfFrames, timestamp });
      encoder.encode(data);
      data.close();
      while (encoder.state === "configured" && encoder.encodeQueueSize > MAX_QUEUED_PIECES) {
        await new Promise((resolve) => encoder.addEventListener("dequeue", resolve, { once: true }));
      }
    },
    flush: () => encoder.flush(),
    close() {
      if (encoder.state !== "closed") encoder.close();
    },
  };
}

/**
 * Starts the program's own AAC encoder. The time of its first packet is negative, because it belongs to the encoder's
 * lead-in.
 */
async function ownEncoder(
  { sampleRate, bitrate }: AudioEncoderConfig,
  { output }: EncoderPort,
): Promise<SoundEncoder> {
  const [bunny, aac] = await Promise.all([import("mediabunny"), import("@mediabunny/aac-encoder")]);
  aac.registerAacEncoder();
  const source = new bunny.AudioSampleSource({
    codec: "aac",
    bitrate,
    onEncodedPacket({ data, type, timestamp, duration }, meta) {
      const times = { timestamp: Math.round(timestamp * 1e6), duration: Math.round(duration * 1e6) };
      output(data as Uint8Array<ArrayBuffer>, { type, ...times }, meta);
    },
  });
  // The muxer's output is discarded, since only the packets are needed.
  const film = new bunny.Output({
    format: new bunny.Mp4OutputFormat({ fastStart: false }),
    target: new bunny.NullTarget(),
  });
  film.addAudioTrack(source);
  await film.start();
  return {
    async add(planes, first) {
      const sample = new bunny.AudioSample({
        ...describe(planes, sampleRate),
        timestamp: first / sampleRate,
      });
      await source.add(sample);
      sample.close();
    },
    flush: () => film.finalize(),
    close() {
      if (film.state === "started") film.cancel().catch(() => {});
    },
  };
}

export const encoderChoice = {
  async ownAac(config) {
    if (!config.codec.startsWith("mp4a")) return { supported: false };
    let bytes = 0;
    const encoder = await ownEncoder(config, {
      output: (data) => {
        bytes += data.length;
      },
      fail() {},
    });
    // Only encoding something shows whether the encoder works in this browser.
    await encoder.add([new Float32Array(1024), new Float32Array(1024)], 0);
    await encoder.flush();
    return { supported: bytes > 0 };
  },
} satisfies Partial<ExportSoundApi>;

export async function encoderFor(config: AudioEncoderConfig, port: EncoderPort): Promise<SoundEncoder> {
  const { supported } = await AudioEncoder.isConfigSupported(config);
  return supported ? browserEncoder(config, port) : ownEncoder(config, port);
}
