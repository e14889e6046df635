import { open, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile, retryWhileInUse, syncFolder } from "./disk";

/**
 * Table of contents of a folder that holds one stored project. `note` is the page's summary of the project, such as
 * its name. `files` maps the file names that the page uses to the file names on disk.
 */
export interface Index {
  note: unknown;
  files: Record<string, string>;
}

const INDEX_FILE = "index.json";
/**
 * Copy of the index for the case that the index gets damaged. Without an index nobody could tell which file is which.
 */
const SPARE_INDEX_FILE = "index.spare.json";
/**
 * Empty file that marks a folder as incomplete, from its creation until the first index is written and again after
 * its deletion has begun. A marked folder without an index can be deleted.
 */
const INCOMPLETE_MARKER_FILE = "unfinished";
/**
 * A damaged index is kept under this name when a new index replaces it. While the file exists, no unknown files are
 * deleted, because they may belong to the damaged index.
 */
const DAMAGED_INDEX_FILE = "index.damaged.json";

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

function isIndex(value: unknown): value is Index {
  const files = (value as Partial<Index> | null)?.files;
  return Boolean(files) && Object.values(files!).every((name) => typeof name === "string");
}

/** Reads an index file. Returns null if the file is missing or damaged. */
async function readIndexFile(path: string): Promise<Index | null> {
  try {
    const value: unknown = JSON.parse(await retryWhileInUse(() => readFile(path, "utf8")));
    return isIndex(value) ? value : null;
  } catch (error) {
    if (error instanceof SyntaxError || codeOf(error) === "ENOENT") return null;
    throw error;
  }
}

async function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch((error) => {
    if (codeOf(error) === "ENOENT") return [];
    throw error;
  });
}

/** The folder of one library entry, such as a project, with its files and its index. */
export class StoredFolder {
  constructor(readonly path: string) {}

  pathOf(name: string): string {
    return join(this.path, name);
  }

  /**
   * Reads the index file, which lists the files of the stored project. Returns undefined if the project doesn't
   * exist, and "damaged" if the folder contains files but no readable index file.
   */
  async read(): Promise<Index | "damaged" | undefined> {
    const index = await readIndexFile(this.pathOf(INDEX_FILE));
    if (index) return index;
    const names = await namesIn(this.path);
    if (!names.length || (names.includes(INCOMPLETE_MARKER_FILE) && !names.includes(INDEX_FILE)))
      return undefined;
    return (await readIndexFile(this.pathOf(SPARE_INDEX_FILE))) ?? "damaged";
  }

  /** Marks the folder as incomplete. Call this before the first file is written. */
  async markIncomplete(): Promise<void> {
    await writeFile(this.pathOf(INCOMPLETE_MARKER_FILE), "");
  }

  /**
   * Replaces the index file, which lists the files of the stored project. All changes to the project take effect in
   * this one step, so its new files must already be safely on the disk. `damaged` means that the old index file can't
   * be read; it is then kept under another name.
   */
  async replaceIndex(index: Index, damaged: boolean): Promise<void> {
    if (damaged) await this.keepDamagedIndex();
    const text = JSON.stringify(index);
    const fresh = this.pathOf(`${INDEX_FILE}.new`);
    const file = await open(fresh, "w", 0o600);
    try {
      await file.writeFile(text);
      await file.sync();
    } finally {
      await file.close();
    }
    await replaceFile(fresh, this.pathOf(INDEX_FILE));
    await syncFolder(this.path);
    await this.writeSpareIndex(text);
    await rm(this.pathOf(INCOMPLETE_MARKER_FILE), { force: true }).catch(() => {});
  }

  /** Deletes the entry by removing its index. Its files may stay on the disk until `deleteAll` succeeds. */
  async removeIndex(): Promise<void> {
    // The index files are renamed to the marker file instead of writing a new marker: people often delete projects
    // because the disk is full.
    for (const name of [INDEX_FILE, SPARE_INDEX_FILE])
      await retryWhileInUse(() => rename(this.pathOf(name), this.pathOf(INCOMPLETE_MARKER_FILE))).catch(
        (error) => {
          if (codeOf(error) !== "ENOENT") throw error;
        },
      );
    await syncFolder(this.path).catch(() => {});
  }

  /**
   * Deletes the folder. The marker file is deleted last, so that the folder stays marked if another file can't be
   * deleted.
   */
  async deleteAll(): Promise<void> {
    for (const name of await namesIn(this.path))
      if (name !== INCOMPLETE_MARKER_FILE) await rm(this.pathOf(name), { recursive: true, force: true });
    await rm(this.path, { recursive: true, force: true });
  }

  /** Deletes the files that the index doesn't contain, except the paths in `pathsToKeep`. */
  async deleteUnusedFiles(index: Index, pathsToKeep: ReadonlySet<string>): Promise<void> {
    const names = await namesIn(this.path);
    // If only the spare index is readable, it may be older than the files and miss some of them.
    if (names.includes(DAMAGED_INDEX_FILE) || !(await readIndexFile(this.pathOf(INDEX_FILE)))) return;
    const text = JSON.stringify(index);
    if ((await readFile(this.pathOf(SPARE_INDEX_FILE), "utf8").catch(() => "")) !== text)
      await this.writeSpareIndex(text);
    const used = new Set([INDEX_FILE, SPARE_INDEX_FILE, ...Object.values(index.files)]);
    for (const name of names)
      if (!used.has(name) && !pathsToKeep.has(this.pathOf(name))) await rm(this.pathOf(name));
  }

  /** Writes the spare index without flushing it to the disk. The main index is flushed and survives a power cut. */
  private async writeSpareIndex(text: string): Promise<void> {
    await writeFile(this.pathOf(SPARE_INDEX_FILE), text, { mode: 0o600 }).catch(() => {});
  }

  private async keepDamagedIndex(): Promise<void> {
    await replaceFile(this.pathOf(INDEX_FILE), this.pathOf(DAMAGED_INDEX_FILE)).catch(() =>
      writeFile(this.pathOf(DAMAGED_INDEX_FILE), ""),
    );
  }
}
