import { mkdir, open, readdir, rm, statfs } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Readable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import type { LibraryChange, LibraryRoom, PartOfFiles } from "./bridge-types";
import { openWhenFree, remove, syncFolder } from "./disk";
import { FilesInParts } from "./files-in-parts";
import type { Index } from "./index-file";
import { Portions } from "./portions";
import { type Content, diskName, StoredFolder } from "./stored-folder";

/**
 * Bytes after which a new file is flushed to the disk. A large amount of unwritten data would make other files wait a
 * long time for their own flush.
 */
const BYTES_BETWEEN_FLUSHES = 32 * 1_048_576;

async function writeNew(path: string, chunks: AsyncIterable<Buffer>): Promise<void> {
  const file = await open(path, "wx", 0o600);
  let unflushedBytes = 0;
  try {
    for await (const chunk of chunks) {
      await file.appendFile(chunk);
      unflushedBytes += chunk.length;
      if (unflushedBytes < BYTES_BETWEEN_FLUSHES) continue;
      await file.datasync();
      unflushedBytes = 0;
    }
  } finally {
    await file.close();
  }
}

async function flush(path: string): Promise<void> {
  const file = await openWhenFree(path, "r+");
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}

/**
 * Number of files that are flushed to the disk in parallel. Flushing many files takes hardly longer than flushing
 * one.
 */
const MAX_PARALLEL_FLUSHES = 32;

/**
 * Retries for deleting files that Windows refuses to delete because the page still reads them.
 */
const DELETE_RETRIES = { count: 20, pauseMs: 500 };

/**
 * Stores the user's projects, each in a folder of its own. The browser's storage is not safe for projects, because
 * browsers delete it when the disk is full.
 *
 * Files are never changed in place. New files are written beside the old ones; then a new index replaces the old
 * index in one step, which applies the whole change at once.
 */
export class Library {
  /**
   * Paths of files that the page may still be reading. They are not deleted before the page is reloaded, even if no
   * project uses them any more.
   */
  private readonly givenToPage = new Set<string>();
  /** Paths of files that are being written and are not in an index yet. Clean-up must not delete them. */
  private readonly beingWritten = new Set<string>();
  private readonly filesInParts = new FilesInParts();
  private lastTask: Promise<unknown> = Promise.resolve();

  constructor(private readonly folder: string) {}

  /** Returns the page's summaries of all readable projects, for example their names and dates. */
  async list(): Promise<unknown[]> {
    const all = await Promise.all((await this.ids()).map((id) => this.read(id).catch(() => undefined)));
    return all.flatMap((index) => (index ? [index.note] : []));
  }

  /** Returns the folders that contain files but have no readable index. */
  async damaged(): Promise<string[]> {
    const folders = (await this.ids()).map((id) => this.folderOf(id));
    const read = await Promise.all(folders.map((one) => one.read().catch(() => "damaged")));
    return folders.flatMap(({ path }, i) => (read[i] === "damaged" ? [path] : []));
  }

  async note(id: unknown): Promise<unknown> {
    return (await this.read(id))?.note;
  }

  /** Returns the paths of the named files of a project and leaves out names that the project doesn't have. */
  paths(id: unknown, names: readonly string[]): Promise<Record<string, string>> {
    return this.inTurn(async () => {
      const files = (await this.read(id))?.files ?? {};
      const found = names.filter((name) => Object.hasOwn(files, name));
      const paths = found.map((name): [string, string] => [name, this.folderOf(id).pathOf(files[name]!)]);
      for (const [, path] of paths) this.givenToPage.add(path);
      return Object.fromEntries(paths);
    });
  }

  /**
   * Applies a change to a project. `bytes` contains the new files one after another. Large files take minutes to
   * arrive. If another change has replaced a file in the meantime, the newer file stays, because the user no longer
   * wants the one that was still arriving.
   */
  async write(id: unknown, change: LibraryChange, bytes: Readable): Promise<void> {
    const folder = this.folderOf(id);
    const added = change.files.map(({ name }): [string, string] => [name, diskName(name)]);
    const paths = added.map(([, name]) => folder.pathOf(name));
    for (const path of paths) this.beingWritten.add(path);
    try {
      const before = await folder.read();
      if (!before) await this.createFolder(folder);
      const portions = new Portions(bytes);
      for (const [i, { size }] of change.files.entries()) await writeNew(paths[i]!, portions.next(size));
      for (let i = 0; i < paths.length; i += MAX_PARALLEL_FLUSHES)
        await Promise.all(paths.slice(i, i + MAX_PARALLEL_FLUSHES).map(flush));
      await this.inTurn(() => this.applyChange(folder, change, added, before));
    } catch (error) {
      await Promise.all(paths.map((path) => remove(path).catch(() => {})));
      throw error;
    } finally {
      for (const path of paths) this.beingWritten.delete(path);
    }
  }

  /** Adds long files to a project, which the page sends in several parts. */
  writePart(id: unknown, part: PartOfFiles, bytes: Readable): Promise<void> {
    return this.filesInParts.add(part, bytes, (all) => this.write(id, { files: part.files }, all));
  }

  giveUpParts(): Promise<void> {
    return this.filesInParts.cancel();
  }

  private async createFolder(folder: StoredFolder): Promise<void> {
    await mkdir(folder.path, { recursive: true, mode: 0o700 });
    await folder.markIncomplete();
    await syncFolder(this.folder);
  }

  remove(id: unknown): Promise<void> {
    return this.inTurn(async () => {
      const folder = this.folderOf(id);
      await folder.removeIndex();
      await this.deleteFolder(folder).catch(() => void this.retryDeleteFolder(folder));
    });
  }

  /**
   * Deletes the files that no project uses. Call it when a page has been loaded, because the new page has no files of
   * the library open.
   */
  async sweep(): Promise<void> {
    await this.giveUpParts();
    return this.inTurn(async () => {
      this.givenToPage.clear();
      for (const id of await this.ids()) await this.sweepFolder(this.folderOf(id)).catch(() => {});
    });
  }

  async room(): Promise<LibraryRoom> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    const { bavail, blocks, bsize } = await statfs(this.folder);
    return { free: bavail * bsize, total: blocks * bsize };
  }

  private async applyChange(
    folder: StoredFolder,
    { note, keep }: LibraryChange,
    added: readonly [string, string][],
    atStart: Content["index"],
  ): Promise<void> {
    const { index: found, state } = await folder.content();
    const before = found === "damaged" ? undefined : found;
    if (!keep && !before) throw new DOMException("Dự án không còn trong thư viện", "NotFoundError");
    const files = Object.entries(before?.files ?? {});
    const kept = keep ? files.filter(([name]) => keep.includes(name)) : files;
    const earlier = typeof atStart === "object" ? atStart.files : {};
    const wanted = keep ? added : added.filter(([name]) => before?.files[name] === earlier[name]);
    const index: Index = {
      note: keep ? note : before?.note,
      files: Object.fromEntries([...kept, ...wanted]),
    };
    await folder.replaceIndex(index, state === "outdated");
    if (state === "outdated") return;
    const used = new Set(Object.values(index.files));
    const dropped = [...files, ...added].filter(([, name]) => !used.has(name));
    await Promise.all(dropped.map(([, name]) => this.deleteUnlessGiven(folder.pathOf(name))));
  }

  private async sweepFolder(folder: StoredFolder): Promise<void> {
    if (await folder.read()) await folder.deleteUnusedFiles();
    else await this.deleteFolder(folder);
  }

  /** Deletes the folder of a deleted project, or of a project whose first write failed. */
  private async deleteFolder(folder: StoredFolder): Promise<void> {
    if ([...this.beingWritten].some((path) => dirname(path) === folder.path))
      throw new Error("Tệp đang được ghi");
    if (!(await folder.read())) await folder.deleteAll();
  }

  /** Tries several times to delete the folder. If all tries fail, the next start of the program deletes it. */
  private async retryDeleteFolder(folder: StoredFolder): Promise<void> {
    for (let i = 0; i < DELETE_RETRIES.count; i++) {
      await pause(DELETE_RETRIES.pauseMs, undefined, { ref: false });
      try {
        return await this.inTurn(() => this.deleteFolder(folder));
      } catch {
        // Another program still has a file of the folder open.
      }
    }
  }

  private async deleteUnlessGiven(path: string): Promise<void> {
    if (!this.givenToPage.has(path)) await rm(path, { force: true }).catch(() => {});
  }

  /** Returns the project's index, or undefined if the project doesn't exist or its index is damaged. */
  private async read(id: unknown): Promise<Index | undefined> {
    const index = await this.folderOf(id).read();
    return index === "damaged" ? undefined : index;
  }

  private async ids(): Promise<string[]> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    const found = await readdir(this.folder, { withFileTypes: true });
    return found.filter((one) => !one.isFile() && /^\w+$/.test(one.name)).map(({ name }) => name);
  }

  /**
   * Returns the folder of a project. Ids other than letters, digits and "_" are refused, so that an id can't lead to
   * another folder.
   */
  private folderOf(id: unknown): StoredFolder {
    if (typeof id !== "string" || !/^\w{1,64}$/.test(id)) throw new TypeError("Mã dự án không hợp lệ");
    return new StoredFolder(join(this.folder, id), this.beingWritten);
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const run = this.lastTask.then(work);
    this.lastTask = run.catch(() => {});
    return run;
  }
}
