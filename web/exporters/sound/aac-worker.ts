import { registerAacEncoder } from "@mediabunny/aac-encoder";
import { AudioSample, AudioSampleSource, Mp4OutputFormat, NullTarget, Output } from "mediabunny";
import type { SoundTrackWriter } from "../video/api";

/**
 * Messages to the worker. The first one sets the format, the next ones contain samples, one channel after the other,
 * and the last one ends the sound.
 */
export type AacOrder =
  { config: AudioEncoderConfig } | { data: Float32Array<ArrayBuffer>; first: number } | { end: true };

/**
 * Messages from the worker. Packets are sent as soon as they are encoded. Each message to the worker is answered with
 * `done` or `failed`.
 */
export type AacAnswer = { packet: Parameters<SoundTrackWriter["add"]> } | { done: true } | { failed: string };

const answer = (message: AacAnswer) => postMessage(message);

let config: AudioEncoderConfig;
let source: AudioSampleSource;
let film: Output;

function begin(): Promise<void> {
  registerAacEncoder();
  source = new AudioSampleSource({
    codec: "aac",
    bitrate: config.bitrate,
    onEncodedPacket({ data, type, timestamp, duration }, meta) {
      const times = { timestamp: Math.round(timestamp * 1e6), duration: Math.round(duration * 1e6) };
      answer({ packet: [data as Uint8Array<ArrayBuffer>, { type, ...times }, meta] });
    },
  });
  // The muxer's output is discarded, since only the packets are needed.
  film = new Output({ format: new Mp4OutputFormat({ fastStart: false }), target: new NullTarget() });
  film.addAudioTrack(source);
  return film.start();
}

async function handleOrder(order: AacOrder): Promise<void> {
  if ("config" in order) {
    config = order.config;
    return begin();
  }
  if ("end" in order) return film.finalize();
  const { numberOfChannels, sampleRate } = config;
  const { data, first } = order;
  const timestamp = first / sampleRate;
  const sample = new AudioSample({ format: "f32-planar", data, numberOfChannels, sampleRate, timestamp });
  await source.add(sample);
  sample.close();
}

let last = Promise.resolve();

addEventListener("message", ({ data }: MessageEvent<AacOrder>) => {
  last = last
    .then(() => handleOrder(data))
    .then(
      () => answer({ done: true }),
      (error) => answer({ failed: String(error) }),
    );
});
