/**
 * Keeps project files from being replaced while they contain the only copy of a film. The library may still lack films
 * of any project, also of the open one: they are then found in the file to which that project was saved last.
 */
import type { ProjectsApi } from "../../core/ports";
import { reasonOf } from "../../core/reasons";
import { Media } from "../../engine/media/api";
import { containers } from "../../engine/media/moved";
import { Zip, type ZipEntryRecord } from "../../engine/zip/api";
import { isSameFileName } from "../../shell/files/free-name";
import type { ProjectTarget } from "../file/api";
import { checksums, mediaEntry } from "../file/media-entry";
import type { MediumFacts } from "../file/on-disk";
import { Projects } from "./api";
import { untilTried } from "./copying";
import { lastFileOf } from "./last-file";
import { nameOf } from "./manage";
import { linkCopies } from "./media";
import { type PendingFile, pendingFiles } from "./pending";
import { projectStorage } from "./shelf";
import { archiveAt, inLastFile } from "./source";
import { mediaIdOf } from "./store";
import { continueCopying } from "./stored-files";

/** Returns the checksum of a medium. Reads the whole file if the checksum isn't known yet. */
async function checksumOf(file: Blob): Promise<number | undefined> {
  const known = checksums.get(file);
  if (known !== undefined) return known;
  const built = await Zip.build([{ name: "medium", blob: file }]).catch(() => undefined);
  const crc = built?.entries[0]?.crc;
  if (crc !== undefined) checksums.set(file, crc);
  return crc;
}

/** Whether the project file that is saved now will contain this medium. */
async function willBeSaved({ size, crc }: MediumFacts): Promise<boolean> {
  for (const item of Media.list())
    if (item.file?.size === size && mediaEntry(item) && (await checksumOf(item.file)) === crc) return true;
  return false;
}

/** Returns those films (`files`) of a project that would be lost if the open project replaced the file `target`. */
async function lostWithout(
  target: ProjectTarget,
  entries: readonly ZipEntryRecord[],
  project: string,
  files: readonly PendingFile[],
): Promise<PendingFile[]> {
  const [meta, last] = await Promise.all([projectStorage.get(project), lastFileOf(project)]);
  const isOpen = project === Projects.current;
  const isSavedHere = isSameFileName(last?.target.name ?? "", target.name);
  const keys = isSavedHere ? [] : files.map(({ key }) => key);
  const inOtherFile = new Set((await inLastFile(project, keys)).map(({ key }) => key));

  const isLost = async ({ key, record: { blob, size } }: PendingFile) => {
    const isTakenFromHere = isSameFileName(containers.get(blob)?.file ?? "", target.name);
    // Another window may have deleted the project.
    if (!meta?.media.includes(key) || !(isSavedHere || (isTakenFromHere && !inOtherFile.has(key))))
      return false;
    const saved = last?.contents?.[mediaIdOf(key)];
    const isRecorded = saved?.size === size;
    const crc = isRecorded ? saved.crc : await checksumOf(blob);
    // A film that can't be read has no checksum. Its size then decides.
    if (crc === undefined) return true;
    if (!entries.some((entry) => entry.size === size && entry.crc === crc)) return false;
    // In the new file, another project finds its film only if its record tells the checksum. For the open project, the
    // save itself writes this record.
    return !((isOpen || isRecorded) && (await willBeSaved({ size, crc })));
  };
  const lost: PendingFile[] = [];
  for (const one of files) if (await isLost(one)) lost.push(one);
  return lost;
}

/**
 * Whether a project's record tells that the file `target` contains media which the file won't contain any more after the
 * open project has replaced it.
 */
async function wouldLoseMediaOf(project: string, target: ProjectTarget): Promise<boolean> {
  const entries = [...((await archiveAt(target))?.entries.values() ?? [])];
  const contents = Object.values((await lastFileOf(project))?.contents ?? {});
  const inside = contents.filter(({ size, crc }) =>
    entries.some((entry) => entry.size === size && entry.crc === crc),
  );
  for (const one of inside) if (!(await willBeSaved(one))) return true;
  return false;
}

/** Returns the keys of all films that the library lacks and that would be lost if the file `target` were replaced. */
async function neededFrom(target: ProjectTarget): Promise<Set<string>> {
  const entries = [...((await archiveAt(target))?.entries.values() ?? [])];
  const sizes = new Set(entries.map(({ size }) => size));
  const inside = pendingFiles().filter(({ record }) => sizes.has(record.size));
  const needed = new Set<string>();
  for (const id of new Set(inside.map(({ project }) => project))) {
    const files = inside.filter(({ project }) => project === id);
    // If the library can't read one project, the user must still be able to save the others.
    const lost = await lostWithout(target, entries, id, files).catch(() => []);
    for (const { key } of lost) needed.add(key);
  }
  return needed;
}

export const replacing = {
  async reasonToKeep(target, signal) {
    for (const project of await continueCopying(target))
      if (await wouldLoseMediaOf(project, target))
        return "tệp này còn giữ media của một dự án mà thư viện hiện không đọc được";
    const needed = await neededFrom(target);
    if (!needed.size) return "";
    const [failed] = await untilTried(({ key }) => needed.has(key), signal);
    // Films that the open project lacked are in the library now, so the new file can contain them too.
    await linkCopies(Media.list().filter(({ missing }) => missing));
    if (!failed) return "";
    const why = failed.error ? `: ${reasonOf(failed.error)}` : "";
    const film = `"${failed.name}" của dự án "${await nameOf(failed.project).catch(() => "")}"`;
    return `tệp này còn giữ ${film}, mà thư viện chưa chép được${why}`;
  },
} satisfies Partial<ProjectsApi>;
