import { randomBytes } from "node:crypto";
import { mkdir, open, readdir, rm, statfs } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { Readable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import type { LibraryChange, LibraryRoom } from "./bridge-types";
import { syncFolder } from "./disk";
import { Portions } from "./portions";
import { type Index, StoredFolder } from "./stored-folder";

/** Names come from documents of strangers: only what is harmless everywhere gets to the disk. */
function diskName(name: string): string {
  const clean = basename(name.replaceAll("\\", "/")).replace(/[^\w.-]/g, "_");
  return `${randomBytes(4).toString("hex")}-${clean.slice(-60)}`;
}

/** What waits in memory for a slow disk would hold up the small files that others want to have there. */
const PORTION = 32 * 1_048_576;

async function writeNew(path: string, chunks: AsyncIterable<Buffer>): Promise<void> {
  const file = await open(path, "wx", 0o600);
  let waiting = 0;
  try {
    for await (const chunk of chunks) {
      await file.appendFile(chunk);
      waiting += chunk.length;
      if (waiting < PORTION) continue;
      await file.datasync();
      waiting = 0;
    }
  } finally {
    await file.close();
  }
}

async function sync(path: string): Promise<void> {
  const file = await open(path, "r+");
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}

/** Files bound for the disk at the same time: a system does many nearly as fast as one. */
const AT_ONCE = 32;

/** How often and when to look again for what Windows would not delete: the page soon reads it no more. */
const LATER = { tries: 20, after: 500 };

/**
 * The user's projects, a folder each. A browser throws its own storage away when the disk fills up, so that what
 * people have worked on for months can't lie there. No file is ever changed: new ones come beside the old, and
 * replacing the index puts them in force all at once.
 */
export class Library {
  /** Files that the page may still read from, though their project needs them no more. */
  private readonly given = new Set<string>();
  /** Files that no index names yet. */
  private readonly arriving = new Set<string>();
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly folder: string) {}

  /** The notes of all projects. */
  async list(): Promise<unknown[]> {
    const all = await Promise.all((await this.ids()).map((id) => this.read(id).catch(() => undefined)));
    return all.flatMap((index) => (index ? [index.note] : []));
  }

  /** The folders that hold something, but nobody can tell what. */
  async damaged(): Promise<string[]> {
    const folders = (await this.ids()).map((id) => this.place(id));
    const read = await Promise.all(folders.map((one) => one.read().catch(() => "damaged")));
    return folders.flatMap(({ path }, i) => (read[i] === "damaged" ? [path] : []));
  }

  async note(id: unknown): Promise<unknown> {
    return (await this.read(id))?.note;
  }

  /** Where the named files of a project lie; those that it has not are left out. */
  paths(id: unknown, names: readonly string[]): Promise<Record<string, string>> {
    return this.inTurn(async () => {
      const files = (await this.read(id))?.files ?? {};
      const found = names.filter((name) => Object.hasOwn(files, name));
      const paths = found.map((name): [string, string] => [name, this.place(id).at(files[name]!)]);
      for (const [, path] of paths) this.given.add(path);
      return Object.fromEntries(paths);
    });
  }

  /** `bytes`: the new files, one behind the other. Films take minutes to arrive, in which others are stored. */
  async write(id: unknown, change: LibraryChange, bytes: Readable): Promise<void> {
    const folder = this.place(id);
    const added = change.files.map(({ name }): [string, string] => [name, diskName(name)]);
    const paths = added.map(([, name]) => folder.at(name));
    for (const path of paths) this.arriving.add(path);
    try {
      if (!(await folder.read())) await this.begin(folder);
      const portions = new Portions(bytes);
      for (const [i, { size }] of change.files.entries()) await writeNew(paths[i]!, portions.next(size));
      for (let i = 0; i < paths.length; i += AT_ONCE)
        await Promise.all(paths.slice(i, i + AT_ONCE).map(sync));
      await this.inTurn(() => this.enforce(folder, change, Object.fromEntries(added)));
    } catch (error) {
      await Promise.all(paths.map((path) => rm(path, { force: true })));
      throw error;
    } finally {
      for (const path of paths) this.arriving.delete(path);
    }
  }

  private async begin(folder: StoredFolder): Promise<void> {
    await mkdir(folder.path, { recursive: true, mode: 0o700 });
    await folder.mark();
    await syncFolder(this.folder);
  }

  remove(id: unknown): Promise<void> {
    return this.inTurn(async () => {
      const folder = this.place(id);
      await folder.unmake();
      await this.clear(folder).catch(() => void this.clearLater(folder));
    });
  }

  /** A new page reads from none of the files that the former one was given: what no project needs goes. */
  sweep(): Promise<void> {
    return this.inTurn(async () => {
      this.given.clear();
      for (const id of await this.ids()) await this.sweepOne(this.place(id)).catch(() => {});
    });
  }

  async room(): Promise<LibraryRoom> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    const { bavail, blocks, bsize } = await statfs(this.folder);
    return { free: bavail * bsize, total: blocks * bsize };
  }

  private async enforce(
    folder: StoredFolder,
    { note, keep }: LibraryChange,
    added: Index["files"],
  ): Promise<void> {
    const found = await folder.read();
    const before = found === "damaged" ? undefined : found;
    if (!keep && !before) throw new DOMException("Dự án không còn trong thư viện", "NotFoundError");
    const files = Object.entries(before?.files ?? {});
    const kept = keep ? files.filter(([name]) => keep.includes(name)) : files;
    const index: Index = {
      note: keep ? note : before?.note,
      files: { ...Object.fromEntries(kept), ...added },
    };
    await folder.put(index, found === "damaged");
    const used = new Set(Object.values(index.files));
    const dropped = files.filter(([, name]) => !used.has(name));
    await Promise.all(dropped.map(([, name]) => this.drop(folder.at(name))));
  }

  private async sweepOne(folder: StoredFolder): Promise<void> {
    const index = await folder.read();
    // What can't be read may still be mended by somebody: nothing is taken from it.
    if (index === "damaged") return;
    if (index) await folder.tidy(index, this.arriving);
    else await this.clear(folder);
  }

  /** Takes away what is left of a project that is gone, or that never became one. */
  private async clear(folder: StoredFolder): Promise<void> {
    if ([...this.arriving].some((path) => dirname(path) === folder.path))
      throw new Error("Tệp đang được ghi");
    if (!(await folder.read())) await folder.clear();
  }

  /** What is still there after that waits for the next start. */
  private async clearLater(folder: StoredFolder): Promise<void> {
    for (let i = 0; i < LATER.tries; i++) {
      await pause(LATER.after, undefined, { ref: false });
      try {
        return await this.inTurn(() => this.clear(folder));
      } catch {
        // Still held.
      }
    }
  }

  private async drop(path: string): Promise<void> {
    if (!this.given.has(path)) await rm(path, { force: true }).catch(() => {});
  }

  /** Undefined when there is no such project, or none that can be read. */
  private async read(id: unknown): Promise<Index | undefined> {
    const index = await this.place(id).read();
    return index === "damaged" ? undefined : index;
  }

  private async ids(): Promise<string[]> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    return (await readdir(this.folder)).filter((name) => /^\w+$/.test(name));
  }

  /** The page's ids are made of letters and digits. */
  private place(id: unknown): StoredFolder {
    if (typeof id !== "string" || !/^\w{1,64}$/.test(id)) throw new TypeError("Mã dự án không hợp lệ");
    return new StoredFolder(join(this.folder, id));
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const run = this.last.then(work);
    this.last = run.catch(() => {});
    return run;
  }
}
