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
import { lastFileOf, unfinishedProjects } from "./last-file";
import { nameOf } from "./manage";
import { linkCopies } from "./media";
import { type PendingFile, pendingFiles } from "./pending";
import { projectStorage } from "./shelf";
import { archiveAt, inLastFile } from "./source";
import { mediaIdOf, mediaKey } from "./store";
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
  const isHere = ({ record }: PendingFile) =>
    isSameFileName(containers.get(record.blob)?.file ?? "", target.name);
  const keys = isSavedHere ? [] : files.map(({ key }) => key);
  const elsewhere = (await inLastFile(project, keys)).filter((one) => !isHere(one));
  const inOtherFile = new Set(elsewhere.map(({ key }) => key));

  const isLost = async (one: PendingFile) => {
    const { key, record } = one;
    const { blob, size } = record;
    // Another window may have deleted the project.
    if (!meta?.media.includes(key) || !(isSavedHere || (isHere(one) && !inOtherFile.has(key)))) return false;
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
 * Whether the file `target` contains media of a project that it won't contain any more after the open project has
 * replaced it. The library may still lack them.
 */
async function wouldLoseMediaOf(project: string, target: ProjectTarget): Promise<boolean> {
  const last = await lastFileOf(project);
  // Earlier versions of the program only noted the file itself.
  if (!last?.contents) return isSameFileName(last?.target.name ?? "", target.name);
  const entries = [...((await archiveAt(target))?.entries.values() ?? [])];
  const meta = await projectStorage.get(project).catch(() => undefined);
  for (const [id, { size, crc }] of Object.entries(last.contents)) {
    const isListed = !meta || meta.media.includes(mediaKey(project, id));
    const isInside = entries.some((entry) => entry.size === size && entry.crc === crc);
    if (isListed && isInside && !(await willBeSaved({ size, crc }))) return true;
  }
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

const missingMedia = () => Media.list().filter(({ missing }) => missing);

export const replacing = {
  async untilComplete(signal) {
    // The user may have allowed the program only now to read the project's last file, or has inserted a memory card.
    if (Projects.current && missingMedia().length) await continueCopying(Projects.current);
    await untilTried(() => true, signal);
    await linkCopies(missingMedia());
  },

  async reasonToKeep(target, signal) {
    // Only look into the library if a project may need it: browsers can't do this while they copy a film there.
    for (const project of await unfinishedProjects())
      if ((await wouldLoseMediaOf(project, target)) && !(await continueCopying(project, target)))
        return "tệp này còn giữ media của một dự án mà thư viện hiện không đọc được";
    const needed = await neededFrom(target);
    if (!needed.size) return "";
    const [failed] = await untilTried(({ key }) => needed.has(key), signal);
    // Films that the open project lacked are in the library now, so the new file can contain them too.
    await linkCopies(missingMedia());
    if (!failed) return "";
    const why = failed.error ? `: ${reasonOf(failed.error)}` : "";
    const film = `"${failed.name}" của dự án "${await nameOf(failed.project).catch(() => "")}"`;
    return `tệp này còn giữ ${film}, mà thư viện chưa chép được${why}`;
  },
} satisfies Partial<ProjectsApi>;
