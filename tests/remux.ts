import {
  ALL_FORMATS,
  BlobSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  Input,
  Output,
  type OutputFormat,
} from "mediabunny";

export interface Remux {
  format: OutputFormat;
  rotation?: 0 | 90 | 180 | 270;
  /** Returns the new time of a picture in seconds, or null to leave the picture out. */
  timeOf?(picture: number): number | null;
  /** Copies the sound too, so that it begins this many seconds later. */
  soundDelay?: number;
}

/** Copies the encoded pictures of a video to another container format, without encoding them again. */
export async function remux(url: string, { format, rotation = 0, timeOf, soundDelay }: Remux): Promise<Blob> {
  const source = new BlobSource(await (await fetch(url)).blob());
  const input = new Input({ source, formats: ALL_FORMATS });
  const track = (await input.getPrimaryVideoTrack())!;
  const output = new Output({ format, target: new BufferTarget() });
  const pictures = new EncodedVideoPacketSource((await track.getCodec())!);
  output.addVideoTrack(pictures, { rotation });
  const soundTrack = soundDelay === undefined ? null : (await input.getPrimaryAudioTrack())!;
  const sound = soundTrack && new EncodedAudioPacketSource((await soundTrack.getCodec())!);
  if (sound) output.addAudioTrack(sound);
  await output.start();
  const decoderConfig = (await track.getDecoderConfig())!;
  let number = 0;
  for await (const packet of new EncodedPacketSink(track).packets()) {
    const timestamp = timeOf ? timeOf(number++) : packet.timestamp;
    if (timestamp !== null) await pictures.add(packet.clone({ timestamp }), { decoderConfig });
  }
  if (sound) {
    pictures.close();
    const soundConfig = (await soundTrack.getDecoderConfig())!;
    for await (const packet of new EncodedPacketSink(soundTrack).packets()) {
      const timestamp = packet.timestamp + soundDelay!;
      if (timestamp >= soundDelay!)
        await sound.add(packet.clone({ timestamp }), { decoderConfig: soundConfig });
    }
  }
  await output.finalize();
  return new Blob([output.target.buffer!]);
}
