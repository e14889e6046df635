/**
 * Reads the media files of stored projects. The program may have ended before the library had copied a film. If the
 * project was saved to a file before, and nobody has changed this file since, the film is read from there, and copied into
 * the library now.
 */
import { App } from "../../core/app";
import { isWhole, readable } from "../../engine/media/damage";
import { containers } from "../../engine/media/moved";
import { Zip } from "../../engine/zip/api";
import type { MediaMeta } from "../../model/media-item";
import { startSteps } from "../../shell/start";
import { fileOf, stateOf } from "../file/on-disk";
import { type LibraryMediaRecord, type LibraryProjectMeta, Projects } from "./api";
import { startCopying } from "./copying";
import { lastFileOf, unfinishedProjects } from "./last-file";
import { type PendingFile, pending, pendingFile, pendingFiles, readableFile } from "./pending";
import { projectStorage } from "./shelf";
import { mediaKey } from "./store";

/** Returns the media list of a stored document. Empty if the document can't be read. */
export function mediaIn(text: string | undefined): MediaMeta[] {
  try {
    return JSON.parse(text ?? "").media ?? [];
  } catch {
    return [];
  }
}

/** Returns those of the media with these keys that can be copied from the project's last file. */
async function inLastFile(project: string, keys: readonly string[]): Promise<PendingFile[]> {
  const target = keys.length ? (await lastFileOf(project))?.target : undefined;
  if (!target || (await stateOf(target)) !== "same") return [];
  const archive = await fileOf(target)
    .then(Zip.read)
    .catch(() => null);
  const sizes = (await projectStorage.get(project))?.msize;
  return mediaIn(await projectStorage.text(project)).flatMap(({ id, name, asset = "", mime = "" }) => {
    const key = mediaKey(project, id);
    const entry = archive?.entries.get(asset);
    if (!archive || !entry || !keys.includes(key) || entry.size !== sizes?.[key]) return [];
    const blob = archive.blob(asset, mime);
    containers.set(blob, { file: target.name });
    return [pendingFile(project, key, name, { blob, asset, mime, size: blob.size })];
  });
}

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
 */
export async function filesOf(meta: LibraryProjectMeta): Promise<Map<string, LibraryMediaRecord>> {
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
  );
  startCopying(found.filter(({ key }) => !pending.has(key)));
  for (const one of pendingFiles(id)) {
    const blob = await readableFile(one);
    if (media.includes(one.key) && (await readable(blob))) files.set(one.key, { ...one.record, blob });
  }
  return files;
}

/**
 * Continues the copying that an earlier session of the program has left unfinished. `file`: name of the project file from
 * which media are copied; if omitted, they are copied from all project files.
 */
export async function continueCopying(file?: string): Promise<void> {
  for (const id of await unfinishedProjects(file)) {
    // The copying of the open project has continued when it was opened.
    const meta = id === Projects.current ? undefined : await projectStorage.get(id);
    if (meta) await filesOf(meta);
  }
}

// In a browser, another tab may still be copying these files.
if (App.env.kind === "desktop")
  startSteps.add({
    id: "unfinished-copies",
    order: 95,
    run: () => void continueCopying().catch((error) => console.warn("[Thư viện dự án]", error)),
  });

/**
 * Returns those of the waiting media that the next start of the program could copy from project files if the program
 * ended now.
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
