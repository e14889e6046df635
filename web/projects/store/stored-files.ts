/**
 * Reads the media files of stored projects. The program may have ended before the library had copied a film. If the
 * project was saved to a file before, and nobody has changed this file since, the film is read from there, and copied into
 * the library now.
 */
import { App } from "../../core/app";
import { sameBytes } from "../../engine/media/arrivals";
import { isWhole, readable } from "../../engine/media/damage";
import { containers } from "../../engine/media/moved";
import { Zip } from "../../engine/zip/api";
import type { MediaMeta } from "../../model/media-item";
import { startSteps } from "../../shell/start";
import { fileOf, stateOf } from "../file/on-disk";
import { type LibraryMediaRecord, type LibraryProjectMeta, Projects } from "./api";
import { startCopying } from "./copying";
import { lastFileOf } from "./last-file";
import { type PendingFile, pending, pendingFile, pendingFiles, presentFile, readableFile } from "./pending";
import { projectStorage } from "./shelf";
import { mediaIdOf, mediaKey } from "./store";

/** Returns the media list of a stored document. Empty if the document can't be read. */
export function mediaIn(text: string | undefined): MediaMeta[] {
  try {
    return JSON.parse(text ?? "").media ?? [];
  } catch {
    return [];
  }
}

/** Returns those of the media with these keys that can be copied from the project's last file. */
async function inLastFile(
  { id: project, msize }: LibraryProjectMeta,
  keys: readonly string[],
): Promise<PendingFile[]> {
  const target = keys.length ? (await lastFileOf(project))?.target : undefined;
  if (!target || (await stateOf(target)) !== "same") return [];
  const archive = await fileOf(target)
    .then(Zip.read)
    .catch(() => null);
  return mediaIn(await projectStorage.text(project)).flatMap(({ id, name, asset = "", mime = "" }) => {
    const key = mediaKey(project, id);
    const entry = archive?.entries.get(asset);
    if (!archive || !entry || !keys.includes(key) || entry.size !== msize?.[key]) return [];
    const blob = archive.blob(asset, mime);
    containers.set(blob, target.name);
    return [pendingFile(project, key, name, { blob, asset, mime, size: blob.size })];
  });
}

/** Copies files that the library lacks, if they are in the project's last file. */
async function copyLacking(meta: LibraryProjectMeta, keys: readonly string[]): Promise<void> {
  const found = await inLastFile(
    meta,
    keys.filter((key) => !pending.has(key)),
  );
  startCopying(found.filter(({ key }) => !pending.has(key)));
}

/**
 * Returns the files of a stored project, without those that can't be read to their end. Files that the library is still
 * copying are read from their source.
 */
export async function filesOf(meta: LibraryProjectMeta): Promise<Map<string, LibraryMediaRecord>> {
  const { id, media, msize } = meta;
  const files = await projectStorage.files(id, media);
  const isUsable = async (key: string) => {
    const blob = files.get(key)?.blob;
    return Boolean(blob?.size && blob.size === (msize?.[key] || blob.size) && (await isWhole(blob)));
  };
  const usable = await Promise.all(media.map(isUsable));
  const lacking = media.filter((_, i) => !usable[i]);
  for (const key of lacking) files.delete(key);
  await copyLacking(meta, lacking);
  for (const one of pendingFiles(id)) {
    const blob = await readableFile(one);
    if (media.includes(one.key) && (await readable(blob))) files.set(one.key, { ...one.record, blob });
  }
  return files;
}

/** Continues the copying that an earlier session of the program has left unfinished. */
async function continueCopying(): Promise<void> {
  for (const meta of await projectStorage.list()) {
    if (meta.id === Projects.current || !(await lastFileOf(meta.id))) continue;
    const keys = meta.media.filter((key) => meta.assets?.[mediaIdOf(key)]);
    const files = await projectStorage.files(meta.id, keys);
    const isLacking = (key: string) => files.get(key)?.blob.size !== meta.msize?.[key];
    await copyLacking(meta, keys.filter(isLacking));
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
 * Call this right before the program ends. Stops copying the files that the next start can copy from project files, and
 * returns them. If the program doesn't end after all, pass them to `startCopying`.
 */
export async function leaveToNextStart(): Promise<PendingFile[]> {
  const left: PendingFile[] = [];
  for (const project of new Set(pendingFiles().map((one) => one.project))) {
    const meta = await projectStorage.get(project);
    const waiting = pendingFiles(project);
    const keys = waiting.map(({ key }) => key);
    for (const { key, record } of meta ? await inLastFile(meta, keys) : []) {
      const one = waiting[keys.indexOf(key)]!;
      if (await sameBytes(record.blob, presentFile(one))) left.push(one);
    }
  }
  for (const { key } of left) pending.delete(key);
  return left;
}
