import { access, constants, mkdir, readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, isAbsolute, join, parse, resolve } from "node:path";
import type { DialogFilter } from "../../bridge-types";
import { withExtension } from "../../file-name";
import { failure } from "../failure";
import { nearestFolder } from "../folders";
import type { DialogKind, Entry, FolderView, Reply, Step } from "./types";

const MAX_PARALLEL_READS = 256;
/** Maximum length of a file name in characters, on all supported systems. */
const MAX_NAME_LENGTH = 255;
const nameOrder = new Intl.Collator("vi", { numeric: true });

const compare = (a: Entry, b: Entry): number =>
  Number(b.folder) - Number(a.folder) || nameOrder.compare(a.name, b.name);

/** Returns null if the file has been deleted in the meantime, or is a broken link. */
async function readEntry(folder: string, name: string): Promise<Entry | null> {
  const found = await stat(join(folder, name)).catch(() => null);
  return found && { name, folder: found.isDirectory(), size: found.size, time: found.mtimeMs };
}

function trail(path: string): FolderView["trail"] {
  const up = dirname(path);
  const own = { name: basename(path) || (path === "/" ? "Máy tính" : path), path };
  return up === path ? [own] : [...trail(up), own];
}

/** Reads the content of a folder, without hidden files. */
export async function readFolder(path: string): Promise<FolderView> {
  const names = (await readdir(path)).filter((name) => !name.startsWith("."));
  const entries: Entry[] = [];
  for (let at = 0; at < names.length; at += MAX_PARALLEL_READS) {
    const some = await Promise.all(
      names.slice(at, at + MAX_PARALLEL_READS).map((name) => readEntry(path, name)),
    );
    entries.push(...some.filter((one) => one !== null));
  }
  return { path, trail: trail(path), entries: entries.sort(compare) };
}

/** Reads the folder, or its nearest parent that can be read. */
export async function readNearestFolder(path: string): Promise<FolderView> {
  for (let folder = nearestFolder(resolve(path)); ; folder = dirname(folder)) {
    try {
      return await readFolder(folder);
    } catch (error) {
      if (folder === parse(folder).root) throw error;
    }
  }
}

const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );

/** Returns the path for a typed name. The name may lead to another folder: "~/Phim/a.mp4", "../b.mp4" or "/tmp". */
const pathOf = (folder: string, name: string): string =>
  /^~(?=$|[\\/])/.test(name) ? join(homedir(), name.slice(1)) : isAbsolute(name) ? name : join(folder, name);

async function chooseNewFile(path: string, sure: boolean): Promise<Reply> {
  const folder = dirname(path);
  if (!(await isFolder(folder))) return { problem: `Không có thư mục "${folder}".` };
  // Windows would report a name that is too long only when the file is written.
  if (basename(path).length > MAX_NAME_LENGTH) throw Object.assign(new Error(), { code: "ENAMETOOLONG" });
  if (await isFolder(path)) return { problem: `"${basename(path)}" là một thư mục.` };
  const there = await access(path).then(
    () => true,
    (error: NodeJS.ErrnoException) => {
      if (error.code === "ENOENT") return false;
      throw error;
    },
  );
  if (there && !sure) return { replace: basename(path) };
  await access(folder, constants.W_OK);
  return { chosen: [path] };
}

async function chooseExistingFiles(paths: string[]): Promise<Reply> {
  for (const path of paths) {
    const found = await stat(path).catch(() => null);
    if (!found?.isFile()) return { problem: `Không có tệp "${basename(path)}" ở đây.` };
  }
  return { chosen: paths };
}

/** Carries out a step of the user in the dialog, such as opening a folder, and returns what the dialog shows next. */
export async function answerStep(
  step: NonNullable<Step>,
  kind: DialogKind,
  filters: readonly DialogFilter[],
): Promise<Reply> {
  try {
    if ("look" in step) return { view: await readFolder(step.look) };
    if ("make" in step) {
      await mkdir(join(step.inside, step.make));
      return { view: await readFolder(join(step.inside, step.make)) };
    }
    const paths = step.take.map((name) => resolve(pathOf(step.inside, name)));
    const [only = step.inside] = paths;
    if (kind === "folder")
      return (await isFolder(only)) ? { chosen: [only] } : { problem: "Không có thư mục này." };
    if (paths.length < 2 && (await isFolder(only))) return { view: await readFolder(only) };
    return kind === "save"
      ? await chooseNewFile(withExtension(only, filters), step.sure === true)
      : await chooseExistingFiles(paths);
  } catch (error) {
    return { problem: failure(error).message };
  }
}
