import { SaveTarget, type SaveTargetApi } from "./api";

const CHUNK = 16 * 1_048_576;

export const writing = {
  async nativeWrite(path, blob, onProgress) {
    let written = 0;
    do {
      const end = Math.min(written + CHUNK, blob.size);
      const bytes = new Uint8Array(await blob.slice(written, end).arrayBuffer());
      const options = { append: written > 0, last: end === blob.size };
      await globalThis.svlNative!.writeFile(path, bytes, options);
      written = end;
      onProgress?.(blob.size ? written / blob.size : 1);
    } while (written < blob.size);
  },

  async write(target, blob) {
    if (target.native) return SaveTarget.nativeWrite(target.path, blob);
    const stream = await target.handle.createWritable();
    try {
      await stream.write(blob);
      await stream.close();
    } catch (error) {
      await stream.abort().catch(() => {});
      throw error;
    }
  },
} satisfies Partial<SaveTargetApi>;
