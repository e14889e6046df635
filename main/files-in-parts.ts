import { once } from "node:events";
import { PassThrough, type Readable } from "node:stream";
import type { PartOfFiles } from "./bridge-types";

/**
 * Receives long files, which the page sends in several parts. The page has its source open only while it reads a part, so
 * a save can replace the source in between.
 */
export class FilesInParts {
  private sent: { bytes: PassThrough; stored: Promise<void> } | undefined;

  /**
   * Adds a part. Resolves when the next one may come, and after the last part when the files are stored. `store` is
   * called once, with the bytes of all parts.
   */
  async add({ isFirst, isLast }: PartOfFiles, part: Readable, store: (all: Readable) => Promise<void>) {
    if (isFirst) {
      await this.cancel();
      const bytes = new PassThrough();
      const stored = store(bytes);
      // The page learns of a failure when it sends the next part.
      stored.catch(() => {});
      this.sent = { bytes, stored };
    }
    if (!this.sent) throw new DOMException("Thiếu phần đầu của tệp", "InvalidStateError");
    const { bytes, stored } = this.sent;
    try {
      for await (const chunk of part) {
        // If storing fails, for example because the disk is full, nobody reads the bytes any more.
        if (!bytes.write(chunk)) await Promise.race([once(bytes, "drain"), stored]);
      }
    } catch (error) {
      bytes.destroy();
      throw error;
    }
    if (!isLast) return;
    bytes.end();
    await stored;
    this.sent = undefined;
  }

  /** Call this if the remaining parts don't come. Resolves when `store` has ended. */
  async cancel(): Promise<void> {
    const { sent } = this;
    this.sent = undefined;
    sent?.bytes.destroy();
    await sent?.stored.catch(() => {});
  }
}
