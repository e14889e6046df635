import { open, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { patiently, replace, syncFolder } from "./disk";

/**
 * Content list of a folder. `note` is the page's summary of the entry; `files` maps the page's file names to the file
 * names on disk.
 */
export interface Index {
  note: unknown;
  files: Record<string, string>;
}

const INDEX = "index.json";
/**
 * Copy of the index for the case that the index gets damaged. Without an index nobody could tell which file is which.
 */
const SPARE = "index.spare.json";
/**
 * Empty file that marks a folder as incomplete, from its creation until the first index is written and again after
 * its deletion has begun. A marked folder without an index can be deleted.
 */
const MARK = "unfinished";
/**
 * A damaged index is kept under this name when a new index replaces it. While the file exists, no unknown files are
 * deleted, because they may belong to the damaged index.
 */
const ASIDE = "index.damaged.json";

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

function isIndex(value: unknown): value is Index {
  const files = (value as Partial<Index> | null)?.files;
  return Boolean(files) && Object.values(files!).every((name) => typeof name === "string");
}

/** Reads an index file. Returns null if the file is missing or damaged. */
async function parse(path: string): Promise<Index | null> {
  try {
    const value: unknown = JSON.parse(await patiently(() => readFile(path, "utf8")));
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

  at(name: string): string {
    return join(this.path, name);
  }

  /**
   * Returns the index. Undefined means that the entry doesn't exist; "damaged" means that the folder contains files
   * but no readable index.
   */
  async read(): Promise<Index | "damaged" | undefined> {
    const index = await parse(this.at(INDEX));
    if (index) return index;
    const names = await namesIn(this.path);
    if (!names.length || (names.includes(MARK) && !names.includes(INDEX))) return undefined;
    return (await parse(this.at(SPARE))) ?? "damaged";
  }

  /** Marks the folder as incomplete. Call this before the first file is written. */
  async mark(): Promise<void> {
    await writeFile(this.at(MARK), "");
  }

  /**
   * Replaces the index, which applies the change to the entry. The new files must already be flushed to the disk.
   * `damaged` says that the current index can't be read and is to be kept under another name.
   */
  async put(index: Index, damaged: boolean): Promise<void> {
    if (damaged) await this.setAside();
    const text = JSON.stringify(index);
    const fresh = this.at(`${INDEX}.new`);
    const file = await open(fresh, "w", 0o600);
    try {
      await file.writeFile(text);
      await file.sync();
    } finally {
      await file.close();
    }
    await replace(fresh, this.at(INDEX));
    await syncFolder(this.path);
    await this.spare(text);
    await rm(this.at(MARK), { force: true }).catch(() => {});
  }

  /** Deletes the entry by removing its index. Its files may stay on the disk until `clear` succeeds. */
  async unmake(): Promise<void> {
    // The index files are renamed to the marker file instead of writing a new marker: people often delete projects
    // because the disk is full.
    for (const name of [INDEX, SPARE])
      await patiently(() => rename(this.at(name), this.at(MARK))).catch((error) => {
        if (codeOf(error) !== "ENOENT") throw error;
      });
    await syncFolder(this.path).catch(() => {});
  }

  /**
   * Deletes the folder. The marker file is deleted last, so that the folder stays marked if another file can't be
   * deleted.
   */
  async clear(): Promise<void> {
    for (const name of await namesIn(this.path))
      if (name !== MARK) await rm(this.at(name), { recursive: true, force: true });
    await rm(this.path, { recursive: true, force: true });
  }

  /** Deletes the files that the index doesn't contain, except the paths in `stays`. */
  async tidy(index: Index, stays: ReadonlySet<string>): Promise<void> {
    const names = await namesIn(this.path);
    // If only the spare index is readable, it may be older than the files and miss some of them.
    if (names.includes(ASIDE) || !(await parse(this.at(INDEX)))) return;
    const text = JSON.stringify(index);
    if ((await readFile(this.at(SPARE), "utf8").catch(() => "")) !== text) await this.spare(text);
    const used = new Set([INDEX, SPARE, ...Object.values(index.files)]);
    for (const name of names) if (!used.has(name) && !stays.has(this.at(name))) await rm(this.at(name));
  }

  /** Writes the spare index without flushing it to the disk. The main index is flushed and survives a power cut. */
  private async spare(text: string): Promise<void> {
    await writeFile(this.at(SPARE), text, { mode: 0o600 }).catch(() => {});
  }

  private async setAside(): Promise<void> {
    await replace(this.at(INDEX), this.at(ASIDE)).catch(() => writeFile(this.at(ASIDE), ""));
  }
}
