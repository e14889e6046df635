import { randomBytes } from "node:crypto";
import { chmod, readdir, rm, rmdir, stat, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { openWhenFree, remove, replaceFile, retryWhileInUse, syncName } from "./disk";
import { type Index, missingFiles, type ReadIndex, readIndexFile, textOf } from "./index-file";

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
 * A damaged or outdated index is kept under this name when a new index replaces it. While the file exists, no unknown
 * files are deleted, because they may belong to the index that was lost.
 */
const DAMAGED_INDEX_FILE = "index.damaged.json";

const INDEX_NAME = String.raw`index(\.spare|\.damaged)?\.json(\.new)?`;
/**
 * Names that a project's files may have. Anything else was put into the folder by the user or by the system, for
 * example `.DS_Store`, and counts as no part of a project.
 */
const POSSIBLE_FILE = new RegExp(String.raw`^(${INDEX_NAME}|unfinished|[0-9a-f]{8}-[\w.-]*)$`);
/**
 * Names that only the program gives to files. Users have files like "20260701-sinh-nhat.mp4", so each name contains a
 * mark. Earlier versions didn't mark them; only their most frequent names are recognised.
 */
const OWN_FILE = new RegExp(
  String.raw`^(${INDEX_NAME}|unfinished|[0-9a-f]{8}-(kivrel-[\w.-]*|(project|item)\.json|package\.kivrel|m\d+(\.\w+)?))$`,
);

/**
 * Names that earlier versions gave to drawings. They begin with a random part. If this has only digits, the
 * file may belong to the user, like "20260701-L5.png".
 */
const OLD_DRAWING = /^(?!\d{8})[0-9a-f]{8}-L\d+(-\d+)?\.png$/;

/**
 * Returns a random, safe name for a file on the disk. The original name may come from somebody else's document, so it
 * may contain paths or special characters.
 */
export function diskName(name: string): string {
  const clean = basename(name.replaceAll("\\", "/")).replace(/[^\w.-]/g, "_");
  return `${randomBytes(4).toString("hex")}-kivrel-${clean.slice(-60)}`;
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

/** Returns the names of the files in the folder that may belong to the project. */
async function namesIn(folder: string): Promise<string[]> {
  const found = await readdir(folder, { withFileTypes: true }).catch((error) => {
    if (codeOf(error) === "ENOENT") return [];
    throw error;
  });
  return found.filter((one) => !one.isDirectory() && POSSIBLE_FILE.test(one.name)).map(({ name }) => name);
}

/** What is known about the content of a folder. */
export interface Content {
  /** Undefined if the folder stores nothing, "damaged" if it contains files of the program but no usable index. */
  index: Index | "damaged" | undefined;
  /**
   * How well index and files fit together.
   *
   * "whole": every file is there, and files that the index doesn't name are unused.
   *
   * "incomplete": some files are missing, or only the spare index is usable. The missing files may still arrive, for
   * example if a synchronisation of the folder isn't finished yet.
   *
   * "outdated": the folder also contains files of an index that was lost.
   */
  state: "whole" | "incomplete" | "outdated";
}

/** Returns the part of a disk name that all versions of a file share. Each save stores them under new names. */
const withoutRandomPart = (name: string): string => name.replace(/^[^-]*-(kivrel-)?/, "");

/** The folder of one library entry, such as a project, with its files and its index. */
export class StoredFolder {
  /** `beingWritten`: paths of files that a running save writes and that no index names yet. */
  constructor(
    readonly path: string,
    private readonly beingWritten: ReadonlySet<string>,
  ) {}

  pathOf(name: string): string {
    return join(this.path, name);
  }

  /** Returns the index of the stored project. */
  async read(): Promise<Content["index"]> {
    return (await this.content()).index;
  }

  /**
   * Finds out which files belong to the stored project. Index and files may disagree, for example if a backup or a
   * synchronised folder has brought back an older index. The spare index is often right then.
   */
  async content(): Promise<Content> {
    const main = await this.readIndex(INDEX_FILE);
    const names = await namesIn(this.path);
    if (main?.isIntact && !missingFiles(main.index, names).length)
      return { index: main.index, state: "whole" };
    // A save may have replaced the index meanwhile and deleted older files.
    if (main && (await this.readIndex(INDEX_FILE))?.written !== main.written) return this.content();
    if (
      !names.some((name) => OWN_FILE.test(name)) ||
      (names.includes(INCOMPLETE_MARKER_FILE) && !names.includes(INDEX_FILE))
    )
      return { index: undefined, state: "whole" };
    const faults = ({ index, isIntact }: ReadIndex) =>
      missingFiles(index, names).length + (isIntact ? 0 : 0.5);
    const readable = [await this.readIndex(SPARE_INDEX_FILE), main].filter((one) => one !== null);
    const [best] = readable.sort((a, b) => faults(a) - faults(b));
    return best ? this.completed(best, names) : { index: "damaged", state: "outdated" };
  }

  /**
   * Some files that the index names are missing. Returns an index that names the newest other versions of these files
   * in the folder instead.
   */
  private async completed(
    { index, isIntact, written }: ReadIndex,
    names: readonly string[],
  ): Promise<Content> {
    const files = { ...index.files };
    const newestFirst = await this.unnamedFiles(index, names);
    for (const name of missingFiles(index, names)) {
      const version = newestFirst.find(
        (one) => withoutRandomPart(one.name) === withoutRandomPart(files[name]!),
      );
      if (version) files[name] = version.name;
    }
    const isOutdated = !isIntact || (newestFirst[0]?.time ?? 0) > written;
    return { index: { note: index.note, files }, state: isOutdated ? "outdated" : "incomplete" };
  }

  /** Returns the files that the index doesn't name, except those that are being written now. */
  private async unnamedFiles(
    index: Index,
    names: readonly string[],
  ): Promise<{ name: string; time: number }[]> {
    const used = new Set([INCOMPLETE_MARKER_FILE, ...Object.values(index.files)]);
    const isUnnamed = (name: string) =>
      !used.has(name) && !name.startsWith("index.") && !this.beingWritten.has(this.pathOf(name));
    const withTime = async (name: string) => {
      const found = await stat(this.pathOf(name)).catch(() => null);
      return { name, time: found?.mtimeMs ?? 0 };
    };
    const files = await Promise.all(names.filter(isUnnamed).map(withTime));
    return files.sort((a, b) => b.time - a.time);
  }

  private readIndex(name: string): Promise<ReadIndex | null> {
    return readIndexFile(this.pathOf(name), basename(this.path));
  }

  /** Marks the folder as incomplete. Call this before the first file is written. */
  async markIncomplete(): Promise<void> {
    await retryWhileInUse(() => writeFile(this.pathOf(INCOMPLETE_MARKER_FILE), ""));
  }

  /**
   * Replaces the index file, which lists the files of the stored project. All changes to the project take effect in
   * this one step, so its new files must already be safely on the disk. `keepOld`: keep the old index file under
   * another name, because files may belong to the project that the new index doesn't know.
   */
  async replaceIndex(index: Index, keepOld: boolean): Promise<void> {
    // The clock may have been set back since the last save. The new index must still count as the newer one.
    const earlier = (await this.readIndex(INDEX_FILE))?.written ?? 0;
    if (keepOld) await this.keepDamagedIndex();
    const text = textOf(index, basename(this.path), Math.max(Date.now(), earlier + 1));
    const file = await openWhenFree(this.pathOf(`${INDEX_FILE}.new`), "w", 0o600);
    try {
      await file.writeFile(text);
      await file.sync();
    } finally {
      await file.close();
    }
    await this.rename(`${INDEX_FILE}.new`, INDEX_FILE);
    await syncName(this.pathOf(INDEX_FILE));
    await this.writeSpareIndex(text);
    await remove(this.pathOf(INCOMPLETE_MARKER_FILE)).catch(() => {});
  }

  /** Deletes the entry by removing its index. Its files may stay on the disk until `deleteAll` succeeds. */
  async removeIndex(): Promise<void> {
    // An index file is renamed to the marker file instead of writing a new marker: people often delete projects
    // because the disk is full. The spare index counts only if the marker file is missing.
    for (const name of [INDEX_FILE, SPARE_INDEX_FILE])
      try {
        await this.rename(name, INCOMPLETE_MARKER_FILE);
        break;
      } catch (error) {
        if (codeOf(error) !== "ENOENT") throw error;
      }
    await syncName(this.pathOf(INCOMPLETE_MARKER_FILE)).catch(() => {});
  }

  /** Returns the names of the files that the program has written: an index names them, or their name tells it. */
  private async ownFiles(): Promise<string[]> {
    const named = new Set<string>();
    // The index of a deleted project has become its marker file.
    for (const name of [INDEX_FILE, SPARE_INDEX_FILE, DAMAGED_INDEX_FILE, INCOMPLETE_MARKER_FILE])
      for (const file of Object.values((await this.readIndex(name))?.index.files ?? {})) named.add(file);
    // Drawings of earlier versions only count as the program's files if an index names any files. Otherwise somebody
    // may be restoring the folder from a backup, and has only copied the drawings so far. These must not be deleted.
    const isOwn = (name: string) =>
      named.has(name) || OWN_FILE.test(name) || (named.size > 0 && OLD_DRAWING.test(name));
    return (await namesIn(this.path)).filter(isOwn);
  }

  /**
   * Deletes the program's files, and the folder if nothing else is in it. The marker file is deleted last, so that the
   * folder stays marked if another file can't be deleted.
   */
  async deleteAll(): Promise<void> {
    for (const name of await this.ownFiles())
      if (name !== INCOMPLETE_MARKER_FILE) await rm(this.pathOf(name), { force: true });
    await rm(this.pathOf(INCOMPLETE_MARKER_FILE), { force: true });
    await rmdir(this.path).catch((error) => {
      if (!["ENOENT", "ENOTEMPTY", "EEXIST"].includes(codeOf(error) ?? "")) throw error;
    });
  }

  /**
   * Deletes the program's files that the index doesn't contain. Deletes nothing if index and files don't fit
   * together.
   */
  async deleteUnusedFiles(): Promise<void> {
    const main = await this.readIndex(INDEX_FILE);
    const names = await namesIn(this.path);
    const isWhole = (one: ReadIndex | null) => one?.isIntact && !missingFiles(one.index, names).length;
    if (!main || !isWhole(main) || names.includes(DAMAGED_INDEX_FILE)) return;
    const spare = await this.readIndex(SPARE_INDEX_FILE);
    if (spare && isWhole(spare) && spare.written > main.written) {
      // Something outside the program has brought back an older index, together with the files that it names.
      await this.replaceIndex(spare.index, false);
      return;
    }
    const own = await this.ownFiles();
    if (spare?.text !== main.text) await this.writeSpareIndex(main.text);
    const used = new Set([INDEX_FILE, SPARE_INDEX_FILE, ...Object.values(main.index.files)]);
    for (const name of own)
      if (!used.has(name) && !this.beingWritten.has(this.pathOf(name)))
        // Another program may have the file open. The next start of the program tries again.
        await rm(this.pathOf(name)).catch(() => {});
  }

  /** Renames a file and replaces the file that had the new name. */
  private async rename(from: string, to: string): Promise<void> {
    await this.makeWritable(to);
    await replaceFile(this.pathOf(from), this.pathOf(to));
  }

  /** Files that were restored from a backup may be read-only. Windows doesn't replace such files. */
  private async makeWritable(name: string): Promise<void> {
    await chmod(this.pathOf(name), 0o600).catch(() => {});
  }

  /** Writes the spare index without flushing it to the disk. The main index is flushed and survives a power cut. */
  private async writeSpareIndex(text: string): Promise<void> {
    await this.makeWritable(SPARE_INDEX_FILE);
    const write = () => writeFile(this.pathOf(SPARE_INDEX_FILE), text, { mode: 0o600 });
    await retryWhileInUse(write).catch(() => {});
  }

  private async keepDamagedIndex(): Promise<void> {
    await this.rename(INDEX_FILE, DAMAGED_INDEX_FILE).catch(() =>
      writeFile(this.pathOf(DAMAGED_INDEX_FILE), ""),
    );
  }
}
