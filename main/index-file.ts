import { readFile } from "node:fs/promises";
import { crc32 } from "node:zlib";
import { retryWhileInUse } from "./disk";

/**
 * Table of contents of a folder that holds one stored project. `note` is the page's summary of the project, such as
 * its name. `files` maps the file names that the page uses to the file names on disk.
 */
export interface Index {
  note: unknown;
  files: Record<string, string>;
}

/** An index as it is written to a file. Earlier versions of the program wrote only the fields of `Index`. */
interface SavedIndex extends Index {
  /** Name of the project's folder. An index that was copied from another folder would hide the project. */
  folder?: string;
  /** Time when the index was written, in milliseconds since 1970. It is always later than that of the index before. */
  written?: number;
}

/** The file begins with a checksum of the text that follows. A single wrong character may still be valid JSON. */
const CHECKSUM = /^\{"check":(\d+),/;

export function textOf({ note, files }: Index, folder: string, written: number): string {
  const saved: SavedIndex = { folder, written, note, files };
  const text = JSON.stringify(saved).slice(1);
  return `{"check":${crc32(text)},${text}`;
}

function isIntact(text: string): boolean {
  const [start, checksum] = text.match(CHECKSUM) ?? [];
  return start === undefined || crc32(text.slice(start.length)) === Number(checksum);
}

function isIndex(value: unknown): value is SavedIndex {
  const files = (value as Partial<Index> | null)?.files;
  return Boolean(files) && Object.values(files!).every((name) => typeof name === "string");
}

/** What an index file contains. */
export interface ReadIndex {
  index: Index;
  text: string;
  /** False if some characters of the file have changed since it was written. */
  isIntact: boolean;
  /**
   * Time when the index was written, in milliseconds since 1970. It is 0 for an index of an earlier version of the
   * program, which didn't store the time.
   */
  written: number;
}

/** Reads an index file. Returns null if it is missing, damaged beyond reading, or belongs to another folder. */
export async function readIndexFile(path: string, folder: string): Promise<ReadIndex | null> {
  try {
    const text = await retryWhileInUse(() => readFile(path, "utf8"));
    const saved: unknown = JSON.parse(text);
    if (!isIndex(saved) || (saved.folder ?? folder) !== folder) return null;
    const { note, files, written = 0 } = saved;
    return { index: { note, files }, text, isIntact: isIntact(text), written };
  } catch (error) {
    if (error instanceof SyntaxError || (error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}

/** Returns the names, as the page uses them, of the files that an index lists but that are not on the disk. */
export function missingFiles({ files }: Index, onDisk: readonly string[]): string[] {
  const present = new Set(onDisk);
  return Object.keys(files).filter((name) => !present.has(files[name]!));
}
