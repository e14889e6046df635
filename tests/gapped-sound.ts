import {
  ALL_FORMATS,
  type AudioCodec,
  AudioSample,
  AudioSampleSource,
  BlobSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacketSink,
  Input,
  MkvOutputFormat,
  Output,
} from "mediabunny";

export const SOUND_RATE = 48_000;

/** Encodes a sound. `wave` returns its value at a time in seconds. */
export async function encodedSound(
  codec: AudioCodec,
  seconds: number,
  wave: (t: number) => number,
): Promise<Blob> {
  const output = new Output({ format: new MkvOutputFormat(), target: new BufferTarget() });
  const source = new AudioSampleSource({ codec, bitrate: 128_000 });
  output.addAudioTrack(source);
  await output.start();
  const data = Float32Array.from({ length: seconds * SOUND_RATE }, (_, i) => wave(i / SOUND_RATE));
  const format = { format: "f32-planar", numberOfChannels: 1, sampleRate: SOUND_RATE } as const;
  const sample = new AudioSample({ ...format, data, timestamp: 0 });
  await source.add(sample);
  sample.close();
  await output.finalize();
  return new Blob([output.target.buffer!]);
}

/**
 * Adds the encoded sound of a file to another file, but leaves out the part between two times, like a recorder that
 * loses data. Call the returned function when the output has started: it copies the sound.
 */
export async function soundWithGap(output: Output, file: Blob, from: number, to: number) {
  const input = new Input({ source: new BlobSource(file), formats: ALL_FORMATS });
  const track = (await input.getPrimaryAudioTrack())!;
  const source = new EncodedAudioPacketSource((await track.getCodec())!);
  output.addAudioTrack(source);
  return async () => {
    const decoderConfig = (await track.getDecoderConfig())!;
    for await (const packet of new EncodedPacketSink(track).packets())
      if (packet.timestamp < from || packet.timestamp >= to) await source.add(packet, { decoderConfig });
    source.close();
  };
}
