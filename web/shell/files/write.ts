import { SaveTarget, type SaveTargetApi } from "./api";

const CHUNK = 16 * 1_048_576;

/** The host reads the range itself, which is faster than passing its bytes through the page. */
async function send(path: string, chunk: Blob, options: { append: boolean; last: boolean }): Promise<void> {
  try {
    await globalThis.svlNative!.writeFile(path, chunk, options);
  } catch (error) {
    // When it was the source that failed, reading it here tells why.
    await chunk.slice(0, 1).arrayBuffer();
    throw error;
  }
}

export const writing = {
  async nativeWrite(path, blob, onProgress) {
    let written = 0;
    do {
      const end = Math.min(written + CHUNK, blob.size);
      await send(path, blob.slice(written, end), { append: written > 0, last: end === blob.size });
      written = end;
      onProgress?.(blob.size ? written / blob.size : 1);
    } while (written < blob.size);
  },

  /** The browser gathers what is written beside the file; only closing puts it in the old one's place. */
  async write(target, blob, onProgress) {
    if (target.native) return SaveTarget.nativeWrite(target.path, blob, onProgress);
    const stream = await target.handle.createWritable();
    try {
      for (let at = 0; at < blob.size; at += CHUNK) {
        const end = Math.min(at + CHUNK, blob.size);
        await stream.write(blob.slice(at, end));
        onProgress?.(end / blob.size);
      }
      await stream.close();
    } catch (error) {
      await stream.abort().catch(() => {});
      throw error;
    }
  },

  async discard(target) {
    if (target.native) return;
    try {
      const { size } = await target.handle.getFile();
      if (!size) await target.handle.remove?.();
    } catch {
      // An empty file is left, as the picker made it.
    }
  },
} satisfies Partial<SaveTargetApi>;
