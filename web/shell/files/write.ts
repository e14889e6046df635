import { SaveTarget, type SaveTargetApi } from "./api";

const CHUNK_BYTES = 16 * 1_048_576;

/**
 * Writes a part of a file through the desktop host. The host copies the bytes itself, which is faster than reading
 * them in the page.
 */
async function send(path: string, chunk: Blob, options: { append: boolean; last: boolean }): Promise<void> {
  try {
    await globalThis.svlNative!.writeFile(path, chunk, options);
  } catch (error) {
    // If writing failed because the source file can't be read, this attempt to read it throws the actual reason.
    await chunk.slice(0, 1).arrayBuffer();
    throw error;
  }
}

const runAtOnce = (last: () => Promise<void>) => last();

export const writing = {
  async nativeWrite(path, blob, onProgress, finish = runAtOnce) {
    let written = 0;
    for (; written + CHUNK_BYTES < blob.size; written += CHUNK_BYTES) {
      await send(path, blob.slice(written, written + CHUNK_BYTES), { append: written > 0, last: false });
      onProgress?.((written + CHUNK_BYTES) / blob.size);
    }
    await finish(() => send(path, blob.slice(written, blob.size), { append: written > 0, last: true }));
    onProgress?.(1);
  },

  /**
   * Writes a file. The browser collects the data in a temporary file, which replaces the old file when the stream is
   * closed.
   */
  async write(target, blob, onProgress, finish = runAtOnce) {
    if (target.native) return SaveTarget.nativeWrite(target.path, blob, onProgress, finish);
    const stream = await target.handle.createWritable();
    try {
      for (let at = 0; at < blob.size; at += CHUNK_BYTES) {
        const end = Math.min(at + CHUNK_BYTES, blob.size);
        await stream.write(blob.slice(at, end));
        onProgress?.(end / blob.size);
      }
      await finish(() => stream.close());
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
      // If deleting fails, the empty file that the save dialog created remains.
    }
  },
} satisfies Partial<SaveTargetApi>;
