import { createHash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { type FileHandle, realpath, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { WriteFileOptions } from "./bridge-types";
import { openWhenFree, remove, replaceFile, syncName } from "./disk";
import { readRecord, writeRecord } from "./settings";

const PART_FILE = /[\\/]\.kivrel-[0-9a-f]{16}\.part$/;

/**
 * Returns the path of the temporary file that collects the chunks of a file: a hidden file beside the target. The
 * name depends only on the target's name, so that later chunks find the same file.
 */
function partPath(target: string): string {
  const name = basename(target);
  return join(dirname(target), `.kivrel-${createHash("sha1").update(name).digest("hex").slice(0, 16)}.part`);
}

/** Follows symbolic links, so that saving replaces the linked file instead of the link. */
const followLinks = (path: string) => realpath(path).catch(() => path);

/**
 * Writes the page's files. The content of a large file arrives in several calls. Only after the last call does it
 * replace the old file.
 */
export class Writer {
  private readonly parts = new Set<string>();

  /**
   * `journal` is the path of a file that lists all unfinished temporary files, so that the next start can delete them
   * after a crash.
   */
  constructor(private readonly journal?: string) {}

  /** Deletes the temporary files that an earlier run left behind. */
  async sweep(): Promise<void> {
    if (!this.journal) return;
    const { parts } = readRecord(this.journal);
    const left = Array.isArray(parts)
      ? parts.filter((part) => typeof part === "string" && PART_FILE.test(part))
      : [];
    // A temporary file can't be deleted while its drive is not connected. Its path is then kept, and the next start
    // of the program tries again.
    const stays = await Promise.all(
      left.map((part) =>
        rm(part, { force: true }).then(
          () => false,
          () => true,
        ),
      ),
    );
    for (const [i, part] of left.entries()) if (stays[i]) this.parts.add(part);
    this.writeJournal();
  }

  async write(path: string, bytes: Readable, options: WriteFileOptions): Promise<void> {
    if (options.last === undefined) {
      await pipeline(bytes, createWriteStream(path, { flags: options.append ? "a" : "w" }));
      return;
    }
    const target = await followLinks(path);
    const part = partPath(target);
    try {
      const file = options.append ? await this.openPart(part) : await this.createPart(part, target);
      await pipeline(bytes, file.createWriteStream({ flush: options.last }));
      if (!options.last) return;
      await replaceFile(part, target);
      this.parts.delete(part);
      this.writeJournal();
      await syncName(target);
    } catch (error) {
      await this.cancel(part);
      throw error;
    }
  }

  /** Cancels all unfinished files and deletes their temporary files. */
  async cancelAll(): Promise<void> {
    await Promise.all([...this.parts].map((part) => this.cancel(part)));
  }

  private async createPart(part: string, target: string): Promise<FileHandle> {
    await remove(part);
    const old = await stat(target).catch(() => null);
    const file = await openWhenFree(part, "ax", old ? old.mode & 0o777 : 0o666);
    this.parts.add(part);
    this.writeJournal();
    return file;
  }

  private async openPart(part: string): Promise<FileHandle> {
    if (!this.parts.has(part)) throw new DOMException("Lần ghi này đã bị huỷ", "InvalidStateError");
    return openWhenFree(part, "a");
  }

  private async cancel(part: string): Promise<void> {
    if (!this.parts.delete(part)) return;
    await remove(part);
    this.writeJournal();
  }

  private writeJournal(): void {
    if (this.journal) writeRecord(this.journal, { parts: [...this.parts] });
  }
}
