import { randomBytes } from "node:crypto";
import { mkdir, open, readdir, readFile, rm, statfs } from "node:fs/promises";
import { basename, join } from "node:path";
import type { Readable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import type { LibraryChange, LibraryRoom } from "./bridge-types";
import { patiently, replace, syncFolder } from "./disk";
import { Portions } from "./portions";

/** What a project's folder holds: the page's note about it, and each file's name on the disk by its own name. */
interface Index {
  note: unknown;
  files: Record<string, string>;
}

const INDEX = "index.json";

/** Names come from documents of strangers: only what is harmless everywhere gets to the disk. */
function diskName(name: string): string {
  const clean = basename(name.replaceAll("\\", "/")).replace(/[^\w.-]/g, "_");
  return `${randomBytes(4).toString("hex")}-${clean.slice(-60)}`;
}

async function writeNew(path: string, chunks: AsyncIterable<Buffer> | [string]): Promise<void> {
  const file = await open(path, "wx", 0o600);
  try {
    for await (const chunk of chunks) await file.appendFile(chunk);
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
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly folder: string) {}

  /** The notes of all projects. */
  async list(): Promise<unknown[]> {
    const all = await Promise.all((await this.ids()).map((id) => this.read(id).catch(() => undefined)));
    return all.flatMap((index) => (index ? [index.note] : []));
  }

  async note(id: unknown): Promise<unknown> {
    return (await this.read(this.check(id)))?.note;
  }

  /** Where the named files of a project lie; those that it has not are left out. */
  paths(id: unknown, names: readonly string[]): Promise<Record<string, string>> {
    return this.inTurn(async () => {
      const folder = this.place(id);
      const files = (await this.read(this.check(id)))?.files ?? {};
      const found = names.filter((name) => Object.hasOwn(files, name));
      const paths = found.map((name): [string, string] => [name, join(folder, files[name]!)]);
      for (const [, path] of paths) this.given.add(path);
      return Object.fromEntries(paths);
    });
  }

  /** `bytes`: the new files, one behind the other. */
  write(id: unknown, change: LibraryChange, bytes: Readable): Promise<void> {
    return this.inTurn(async () => {
      const folder = this.place(id);
      const before = await this.read(this.check(id));
      const kept = Object.entries(before?.files ?? {}).filter(([name]) => change.keep.includes(name));
      const added = change.files.map(({ name }): [string, string] => [name, diskName(name)]);
      const index: Index = { note: change.note, files: Object.fromEntries([...kept, ...added]) };
      await mkdir(folder, { recursive: true, mode: 0o700 });
      const fresh = join(folder, `${INDEX}.new`);
      const paths = [...added.map(([, name]) => join(folder, name)), fresh];
      try {
        const portions = new Portions(bytes);
        for (const [i, { size }] of change.files.entries()) await writeNew(paths[i]!, portions.next(size));
        await rm(fresh, { force: true });
        await writeNew(fresh, [JSON.stringify(index)]);
        for (let i = 0; i < paths.length; i += AT_ONCE)
          await Promise.all(paths.slice(i, i + AT_ONCE).map(sync));
        await replace(fresh, join(folder, INDEX));
      } catch (error) {
        await Promise.all(paths.map((path) => rm(path, { force: true })));
        throw error;
      }
      await syncFolder(folder);
      if (!before) await syncFolder(this.folder);
      const used = new Set(Object.values(index.files));
      const dropped = Object.values(before?.files ?? {}).filter((name) => !used.has(name));
      await Promise.all(dropped.map((name) => this.drop(join(folder, name))));
    });
  }

  remove(id: unknown): Promise<void> {
    return this.inTurn(async () => {
      const folder = this.place(id);
      // Without its index the project is gone, whatever happens to the rest.
      await patiently(() => rm(join(folder, INDEX), { force: true }));
      await this.clear(this.check(id)).catch(() => void this.clearLater(this.check(id)));
    });
  }

  /** A new page reads from none of the files that the former one was given: what no project needs goes. */
  sweep(): Promise<void> {
    return this.inTurn(async () => {
      this.given.clear();
      for (const id of await this.ids()) await this.sweepOne(id).catch(() => {});
    });
  }

  async room(): Promise<LibraryRoom> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    const { bavail, blocks, bsize } = await statfs(this.folder);
    return { free: bavail * bsize, total: blocks * bsize };
  }

  private async sweepOne(id: string): Promise<void> {
    const folder = this.place(id);
    // One that can't be read may still be mended by somebody: nothing is taken from it.
    const index = await this.read(id);
    if (!index) return this.clear(id);
    const used = new Set([INDEX, ...Object.values(index.files)]);
    for (const name of await readdir(folder)) if (!used.has(name)) await rm(join(folder, name));
  }

  /** Takes away what is left of a project without an index. */
  private async clear(id: string): Promise<void> {
    if (!(await this.read(id))) await rm(this.place(id), { recursive: true, force: true });
  }

  /** What is still there after that waits for the next start. */
  private async clearLater(id: string): Promise<void> {
    for (let i = 0; i < LATER.tries; i++) {
      await pause(LATER.after, undefined, { ref: false });
      try {
        return await this.inTurn(() => this.clear(id));
      } catch {
        // Still held.
      }
    }
  }

  private async drop(path: string): Promise<void> {
    if (!this.given.has(path)) await rm(path, { force: true }).catch(() => {});
  }

  /** Undefined when there is no such project. */
  private async read(id: string): Promise<Index | undefined> {
    try {
      return JSON.parse(await readFile(join(this.place(id), INDEX), "utf8"));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
      throw error;
    }
  }

  private async ids(): Promise<string[]> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    return (await readdir(this.folder)).filter((name) => /^\w+$/.test(name));
  }

  /** The page's ids are made of letters and digits. */
  private check(id: unknown): string {
    if (typeof id !== "string" || !/^\w{1,64}$/.test(id)) throw new TypeError("Mã dự án không hợp lệ");
    return id;
  }

  private place(id: unknown): string {
    return join(this.folder, this.check(id));
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const run = this.last.then(work);
    this.last = run.catch(() => {});
    return run;
  }
}
