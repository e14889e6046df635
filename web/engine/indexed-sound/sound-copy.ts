import { type AudioSource, MkvOutputFormat, Output, StreamTarget } from "mediabunny";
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
 * Begins to write a sound into a Matroska file, whose index tells where each second begins. The packets are added to
 * `source`. The returned function ends the file.
 *
 * In MP4 files, each packet has its own entry in the index, and for an hour of sound, each player would keep 5 MB of
 * them in memory.
 */
export async function startCopy(source: AudioSource, onWrite: () => void): Promise<() => Promise<Blob>> {
  const writer = new BlobWriter(onWrite);
  const target = new StreamTarget(writer, { chunked: true, chunkSize: BYTES_PER_WRITE });
  const output = new Output({ format: new MkvOutputFormat(), target });
  output.addAudioTrack(source);
  await output.start();
  return async () => {
    await output.finalize();
    return writer.file;
  };
}
