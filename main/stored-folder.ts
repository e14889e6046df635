import { open, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { patiently, replace, syncFolder } from "./disk";

/** What a folder holds: the page's note about it, and each file's name on the disk by its own name. */
export interface Index {
  note: unknown;
  files: Record<string, string>;
}

const INDEX = "index.json";
/** The same once more: without an index nobody could tell the files apart. */
const SPARE = "index.spare.json";
/** Stands there while the first content arrives or the last one goes; what is left of such a folder can be cleared. */
const MARK = "unfinished";
/** An index that could not be read when something new took its place. What belongs to it stays where it is. */
const ASIDE = "index.damaged.json";

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

function isIndex(value: unknown): value is Index {
  const files = (value as Partial<Index> | null)?.files;
  return Boolean(files) && Object.values(files!).every((name) => typeof name === "string");
}

/** Null when there is no index of that name, or none that makes sense. */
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

/** One project, or another thing of several files, in a folder of its own. */
export class StoredFolder {
  constructor(readonly path: string) {}

  at(name: string): string {
    return join(this.path, name);
  }

  /** Undefined when there is nothing; "damaged" when there are files, but nobody knows what they are. */
  async read(): Promise<Index | "damaged" | undefined> {
    const index = await parse(this.at(INDEX));
    if (index) return index;
    const names = await namesIn(this.path);
    if (!names.length || (names.includes(MARK) && !names.includes(INDEX))) return undefined;
    return (await parse(this.at(SPARE))) ?? "damaged";
  }

  /** To be called before the first content arrives. */
  async mark(): Promise<void> {
    await writeFile(this.at(MARK), "");
  }

  /** Puts the index in force. Its files have to be on the disk by then. */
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

  /** Takes the index away: from then on there is nothing here, whatever happens to the files. */
  async unmake(): Promise<void> {
    // Not written anew, as a full disk is what most is deleted for.
    for (const name of [INDEX, SPARE])
      await patiently(() => rename(this.at(name), this.at(MARK))).catch((error) => {
        if (codeOf(error) !== "ENOENT") throw error;
      });
    await syncFolder(this.path).catch(() => {});
  }

  /** Deletes the folder, the mark last: files that are still held keep it. */
  async clear(): Promise<void> {
    for (const name of await namesIn(this.path))
      if (name !== MARK) await rm(this.at(name), { recursive: true, force: true });
    await rm(this.path, { recursive: true, force: true });
  }

  /** Deletes what the index doesn't name, except for the paths in `stays`. */
  async tidy(index: Index, stays: ReadonlySet<string>): Promise<void> {
    const names = await namesIn(this.path);
    // The spare index may be older than the files.
    if (names.includes(ASIDE) || !(await parse(this.at(INDEX)))) return;
    const text = JSON.stringify(index);
    if ((await readFile(this.at(SPARE), "utf8").catch(() => "")) !== text) await this.spare(text);
    const used = new Set([INDEX, SPARE, ...Object.values(index.files)]);
    for (const name of names) if (!used.has(name) && !stays.has(this.at(name))) await rm(this.at(name));
  }

  /** It need not be bound for the disk: after a power cut the index itself is whole. */
  private async spare(text: string): Promise<void> {
    await writeFile(this.at(SPARE), text, { mode: 0o600 }).catch(() => {});
  }

  private async setAside(): Promise<void> {
    await replace(this.at(INDEX), this.at(ASIDE)).catch(() => writeFile(this.at(ASIDE), ""));
  }
}
