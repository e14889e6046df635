import { SaveTarget } from "../../shell/files/api";
import type { ProjectTarget } from "./api";

const SLICE = 8 * 1_048_576;

type Progress = (fraction: number) => void;

/** The browser gathers what is written beside the file; only closing puts it in the old one's place. */
async function writeHandle(handle: FileSystemFileHandle, blob: Blob, onProgress: Progress): Promise<void> {
  const writer = await handle.createWritable();
  try {
    for (let at = 0; at < blob.size; at += SLICE) {
      const end = Math.min(at + SLICE, blob.size);
      await writer.write(blob.slice(at, end));
      onProgress(end / blob.size);
    }
    await writer.close();
  } catch (error) {
    await writer.abort().catch(() => {});
    throw error;
  }
}

/** Writes the package; answers the written file, from which the media can be read. */
export async function writeTo(target: ProjectTarget, blob: Blob, onProgress: Progress): Promise<File> {
  if ("native" in target) {
    await SaveTarget.nativeWrite(target.path, blob, onProgress);
    return globalThis.svlNative!.fileAt(target.path);
  }
  await writeHandle(target, blob, onProgress);
  return target.getFile();
}

/** The browser's dialog creates the file before anything is written. An empty one must not stay behind. */
export async function removeEmpty(target: ProjectTarget): Promise<void> {
  if ("native" in target) return;
  const handle = target as FileSystemFileHandle & { remove?(): Promise<void> };
  const { size } = await handle.getFile();
  if (!size) await handle.remove?.();
}
