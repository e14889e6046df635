import {
  type AudioCodec,
  EncodedAudioPacketSource,
  type EncodedPacket,
  MkvOutputFormat,
  Output,
  StreamTarget,
} from "mediabunny";
import { onDisk } from "../../core/on-disk";

const BYTES_PER_WRITE = 4 * 1024 * 1024;

/** Collects a file in a blob whose content is on the disk. `onWrite` is called after each part. */
class BlobWriter extends WritableStream<{ data: Uint8Array<ArrayBuffer>; position: number }> {
  file = new Blob();

  constructor(onWrite: () => void) {
    super({
      write: async ({ data, position }) => {
        const written = await onDisk(new Blob([data]));
        const after = this.file.slice(position + data.length);
        this.file = new Blob([this.file.slice(0, position), written, after], { type: "video/x-matroska" });
        onWrite();
      },
    });
  }
}

/**
 * Writes the packets of a sound into a Matroska file, whose index tells where each second begins. In MP4 files, each
 * packet has its own entry in the index, and for an hour of sound, each player would keep 5 MB of them in memory.
 */
export class SoundCopy {
  private constructor(
    private readonly writer: BlobWriter,
    private readonly output: Output,
    private readonly source: EncodedAudioPacketSource,
    private readonly decoderConfig: AudioDecoderConfig,
  ) {}

  static async open(
    codec: AudioCodec,
    decoderConfig: AudioDecoderConfig,
    onWrite: () => void,
  ): Promise<SoundCopy> {
    const writer = new BlobWriter(onWrite);
    const target = new StreamTarget(writer, { chunked: true, chunkSize: BYTES_PER_WRITE });
    const output = new Output({ format: new MkvOutputFormat(), target });
    const source = new EncodedAudioPacketSource(codec);
    output.addAudioTrack(source);
    await output.start();
    return new SoundCopy(writer, output, source, decoderConfig);
  }

  add(packet: EncodedPacket): Promise<void> {
    return this.source.add(packet, { decoderConfig: this.decoderConfig });
  }

  async finish(): Promise<Blob> {
    await this.output.finalize();
    return this.writer.file;
  }
}
