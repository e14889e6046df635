/**
 * Reads the media files of stored projects. If the program ended before the library had copied a film, the film is read
 * from the file to which the project was saved last, and copied into the library now.
 */
import { App } from "../../core/app";
import { Media } from "../../engine/media/api";
import { isWhole, readable } from "../../engine/media/damage";
import { containers } from "../../engine/media/moved";
import type { ZipReader } from "../../engine/zip/api";
import { isSameFileName } from "../../shell/files/free-name";
import { startSteps } from "../../shell/start";
import type { ProjectTarget } from "../file/api";
import { type LibraryMediaRecord, type LibraryProjectMeta, Projects } from "./api";
import { startCopying } from "./copying";
import { lastFileOf, unfinishedProjects } from "./last-file";
import { type PendingFile, pending, pendingFiles } from "./pending";
import { projectStorage } from "./shelf";
import { archiveAt, inLastFile, readableFile } from "./source";

/** Returns the library's own copies of a project's media. */
export async function copiesOf(
  project: string,
  keys: readonly string[],
): Promise<Map<string, LibraryMediaRecord>> {
  const files = await projectStorage.files(project, keys);
  for (const { blob } of files.values()) containers.set(blob, { project });
  return files;
}

/**
 * Returns the files of a stored project, without those that can't be read to their end. Files that the library is still
 * copying are read from their source.
 *
 * `place`: the project file in which to look for media that the library lacks. If omitted, this is the file to which the
 * project was saved last.
 */
export async function filesOf(
  meta: LibraryProjectMeta,
  place?: ProjectTarget,
): Promise<Map<string, LibraryMediaRecord>> {
  const { id, media, msize } = meta;
  const files = await copiesOf(id, media);
  const isUsable = async (key: string) => {
    const blob = files.get(key)?.blob;
    return Boolean(blob?.size && blob.size === (msize?.[key] || blob.size) && (await isWhole(blob)));
  };
  const usable = await Promise.all(media.map(isUsable));
  const lacking = media.filter((_, i) => !usable[i]);
  for (const key of lacking) files.delete(key);
  const found = await inLastFile(
    id,
    lacking.filter((key) => !pending.has(key)),
    place,
  );
  startCopying(found.filter(({ key }) => !pending.has(key)));
  for (const one of pendingFiles(id)) {
    const blob = await readableFile(one);
    if (media.includes(one.key) && (await readable(blob))) files.set(one.key, { ...one.record, blob });
  }
  return files;
}

/** Whether the project file contains media that the project had when it was saved last. */
async function mayContainMediaOf(id: string, file: ProjectTarget, { entries }: ZipReader): Promise<boolean> {
  const last = await lastFileOf(id);
  // Earlier versions of the program only noted the file itself.
  if (!last?.contents) return isSameFileName(last?.target.name ?? "", file.name);
  const contents = Object.values(last.contents);
  return [...entries.values()].some(({ size, crc }) =>
    contents.some((one) => one.size === size && one.crc === crc),
  );
}

/** Whether the open project has this id, and the program can read all of its media. */
const isOpenAndWhole = (id: string) =>
  id === Projects.current && !Media.list().some(({ missing }) => missing);

/**
 * Continues the copying that an earlier session of the program has left unfinished. `file`: the project file from which
 * media are copied; if omitted, they are copied from all project files.
 *
 * Returns the ids of projects that can't be read now, so that nothing was copied for them.
 */
export async function continueCopying(file?: ProjectTarget): Promise<string[]> {
  const archive = file && (await archiveAt(file));
  if (file && !archive) return [];
  const unread: string[] = [];
  for (const id of await unfinishedProjects()) {
    // Browsers can't look into the library while they copy a film into it, and the user must not wait for that.
    if (isOpenAndWhole(id)) continue;
    try {
      // Only look for media where they are: the disk with another project's file may be slow or gone.
      if (file && archive && !(await mayContainMediaOf(id, file, archive))) continue;
      const meta = await projectStorage.get(id);
      if (meta) await filesOf(meta, file);
    } catch (error) {
      // If one project can't be read, the others can still be copied and saved.
      console.warn("[Thư viện dự án]", error);
      unread.push(id);
    }
  }
  return unread;
}

// Continue the copying of media that the last session hasn't finished. Browsers don't do this, since another tab may
// still be copying the same media.
if (App.env.kind === "desktop")
  startSteps.add({
    id: "unfinished-copies",
    order: 95,
    run: () => void continueCopying().catch((error) => console.warn("[Thư viện dự án]", error)),
  });

/**
 * Returns those media that the library still has to copy, but that wouldn't be lost if the program ended now: its next
 * start could copy them from project files.
 */
export async function leftToNextStart(): Promise<PendingFile[]> {
  const projects = new Set(pendingFiles().map(({ project }) => project));
  const found = [...projects].map((id) =>
    inLastFile(
      id,
      pendingFiles(id).map(({ key }) => key),
    ),
  );
  return (await Promise.all(found)).flat();
}
