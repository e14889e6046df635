/**
 * Reads the media files of stored projects. If the program ended before the library had copied a film, the film is read
 * from the file to which the project was saved last, and copied into the library now.
 */
import { App } from "../../core/app";
import { isWhole, readable } from "../../engine/media/damage";
import { containers } from "../../engine/media/moved";
import { startSteps } from "../../shell/start";
import type { ProjectTarget } from "../file/api";
import type { LibraryMediaRecord, LibraryProjectMeta } from "./api";
import { startCopying } from "./copying";
import { unfinishedProjects } from "./last-file";
import { type PendingFile, pending, pendingFiles } from "./pending";
import { projectStorage } from "./shelf";
import { inLastFile, readableFile } from "./source";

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

/**
 * Copies those media of a stored project into the library that it still lacks. `file`: the project file from which they
 * are copied; if omitted, this is the file to which the project was saved last. Returns false if the library can't read
 * the project now.
 */
export async function continueCopying(id: string, file?: ProjectTarget): Promise<boolean> {
  try {
    const meta = await projectStorage.get(id);
    if (meta) await filesOf(meta, file);
    return true;
  } catch (error) {
    console.warn("[Thư viện dự án]", error);
    return false;
  }
}

async function continueAllCopying(): Promise<void> {
  for (const id of await unfinishedProjects()) await continueCopying(id);
}

// Continue the copying of media that the last session hasn't finished. Browsers don't do this, since another tab may
// still be copying the same media.
if (App.env.kind === "desktop")
  startSteps.add({
    id: "unfinished-copies",
    order: 95,
    run: () => void continueAllCopying(),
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
