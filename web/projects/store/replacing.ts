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

/**
 * Whether a film that the library lacks would be lost if the open project replaced the file `target`. `entries`: what
 * this file contains now.
 */
async function isLostWithout(
  target: ProjectTarget,
  entries: readonly ZipEntryRecord[],
  { project, key, record }: PendingFile,
): Promise<boolean> {
  const { blob, size } = record;
  const sameSize = entries.filter((entry) => entry.size === size);
  if (!sameSize.length) return false;
  const last = await lastFileOf(project);
  const isSavedHere = isSameFileName(last?.target.name ?? "", target.name);
  const isTakenFromHere = isSameFileName(containers.get(blob)?.file ?? "", target.name);
  if (!isSavedHere && !isTakenFromHere) return false;
  const saved = last?.contents?.[mediaIdOf(key)];
  const crc = saved?.size === size ? saved.crc : await checksumOf(blob);
  // A film that can't be read has no checksum. Its size then decides.
  if (crc === undefined) return true;
  if (!sameSize.some((entry) => entry.crc === crc)) return false;
  const isInLastFile = (await inLastFile(project, [key])).length > 0;
  if (!isSavedHere && isInLastFile) return false;
  // The new file becomes the last file of the open project. Another project finds its film there only if its record
  // tells the checksum.
  const isFoundLater = project === Projects.current || (isInLastFile && last?.contents);
  return !(isFoundLater && (await willBeSaved({ size, crc })));
}

export const replacing = {
  async reasonToKeep(target, signal) {
    await continueCopying(target);
    const entries = [...((await archiveAt(target))?.entries.values() ?? [])];
    const needed = new Set<string>();
    for (const one of pendingFiles()) if (await isLostWithout(target, entries, one)) needed.add(one.key);
    if (!needed.size) return "";
    const [failed] = await untilTried(({ key }) => needed.has(key), signal);
    // Films that the open project lacked are in the library now, so the new file can contain them too.
    await linkCopies(Media.list().filter(({ missing }) => missing));
    if (!failed) return "";
    const why = failed.error ? `: ${reasonOf(failed.error)}` : "";
    const film = `"${failed.name}" của dự án "${await nameOf(failed.project)}"`;
    return `tệp này còn giữ ${film}, mà thư viện chưa chép được${why}`;
  },
} satisfies Partial<ProjectsApi>;
