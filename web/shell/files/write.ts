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

const atOnce = (last: () => Promise<void>) => last();

export const writing = {
  async nativeWrite(path, blob, onProgress, finish = atOnce) {
    let written = 0;
    for (; written + CHUNK < blob.size; written += CHUNK) {
      await send(path, blob.slice(written, written + CHUNK), { append: written > 0, last: false });
      onProgress?.((written + CHUNK) / blob.size);
    }
    await finish(() => send(path, blob.slice(written, blob.size), { append: written > 0, last: true }));
    onProgress?.(1);
  },

  /** The browser gathers what is written beside the file; only closing puts it in the old one's place. */
  async write(target, blob, onProgress, finish = atOnce) {
    if (target.native) return SaveTarget.nativeWrite(target.path, blob, onProgress, finish);
    const stream = await target.handle.createWritable();
    try {
      for (let at = 0; at < blob.size; at += CHUNK) {
        const end = Math.min(at + CHUNK, blob.size);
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
      // An empty file is left, as the picker made it.
    }
  },
} satisfies Partial<SaveTargetApi>;
