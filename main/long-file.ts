import { once } from "node:events";
import { PassThrough, type Readable } from "node:stream";
import type { LongFilePart } from "./bridge-types";

/**
 * Receives a long file, which the page sends in several parts. The page has its source open only while it reads a part,
 * so a save can replace the source in between.
 */
export class LongFile {
  private file: { bytes: PassThrough; stored: Promise<void> } | undefined;

  /**
   * Adds a part to the file. Resolves when the next part may come, and after the last part when the file is stored.
   * `store` is called once for each file, with the bytes of all its parts.
   *
   * If the last part of the previous file hasn't come, the page has given that file up. A first part then ends it.
   */
  async add({ start, isLast }: LongFilePart, part: Readable, store: (all: Readable) => Promise<void>) {
    if (!start) this.begin(store);
    if (!this.file) throw new DOMException("Thiếu phần đầu của tệp", "InvalidStateError");
    const { bytes, stored } = this.file;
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
  }

  private begin(store: (all: Readable) => Promise<void>): void {
    this.file?.bytes.destroy();
    const bytes = new PassThrough();
    const stored = store(bytes);
    // The page learns of a failure when it sends the next part.
    stored.catch(() => {});
    this.file = { bytes, stored };
  }
}
