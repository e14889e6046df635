/**
 * Finds a file from which the program can read a medium that the library hasn't copied yet: the original, or the file
 * to which the project was saved last. The medium is recognised by its content, because another program may have
 * written this file since.
 */

import { onDisk } from "../../core/on-disk";
import { mayRead } from "../../engine/exchange";
import { readable } from "../../engine/media/damage";
import { containers } from "../../engine/media/moved";
import { Zip, type ZipReader } from "../../engine/zip/api";
import type { MediaMeta } from "../../model/media-item";
import type { ProjectTarget } from "../file/api";
import { checksums } from "../file/media-entry";
import { fileOf, isSameState, type MediumFacts } from "../file/on-disk";
import { type LastFile, lastFileOf } from "./last-file";
import { isOriginal, type PendingFile, pending, pendingFile, presentFile } from "./pending";
import { projectStorage } from "./shelf";
import { hasRoom } from "./shortage";
import { mediaKey } from "./store";

/** Returns the media list of a stored document. Empty if the document can't be read. */
export function mediaIn(text: string | undefined): MediaMeta[] {
  try {
    return JSON.parse(text ?? "").media ?? [];
  } catch {
    return [];
  }
}

/** Opens a project file. Returns null if the file is gone, damaged or something else. */
export const archiveAt = (target: ProjectTarget): Promise<ZipReader | null> =>
  fileOf(target)
    .then(Zip.read)
    .catch(() => null);

/** Returns the uncompressed entry with this content. */
const entryWith = ({ entries }: ZipReader, { size, crc }: MediumFacts) =>
  [...entries.values()].find((entry) => entry.size === size && entry.crc === crc && !entry.method);

/** Finds media of a project in the project file `target`. `last`: what is known about the project's last file. */
async function inFile(
  project: string,
  keys: readonly string[],
  last: LastFile,
  target: ProjectTarget,
): Promise<PendingFile[]> {
  const archive = keys.length ? await archiveAt(target) : null;
  if (!archive) return [];
  // Earlier versions of the program didn't store the size and checksum of each medium (`contents`). The media are then
  // found by their names in the project file, but only if nobody has changed this file since.
  const isNamed = !last.contents && last.seen && isSameState(await fileOf(target), last.seen);
  const sizes = (await projectStorage.get(project))?.msize;
  return mediaIn(await projectStorage.text(project)).flatMap(({ id, name, asset = "", mime = "" }) => {
    const key = mediaKey(project, id);
    const content = isNamed ? archive.entries.get(asset) : last.contents?.[id];
    const entry =
      keys.includes(key) && content?.size === sizes?.[key] && content && entryWith(archive, content);
    if (!entry) return [];
    const blob = archive.blob(entry.name, mime);
    containers.set(blob, { file: target.name });
    checksums.set(blob, entry.crc);
    return [pendingFile(project, key, name, { blob, asset, mime, size: blob.size })];
  });
}

/**
 * Finds media of a project in the file to which the project was saved last, or in the project file `place`. `keys`: the
 * keys of these media. Leaves out media that the file doesn't contain.
 */
export async function inLastFile(
  project: string,
  keys: readonly string[],
  place?: ProjectTarget,
): Promise<PendingFile[]> {
  const last = keys.length ? await lastFileOf(project) : undefined;
  if (!last) return [];
  const found = await inFile(project, keys, last, place ?? last.target);
  if (place || !last.earlier) return found;
  const others = keys.filter((key) => !found.some((one) => one.key === key));
  return [...found, ...(await inFile(project, others, last, last.earlier))];
}

/** Returns the file from which the medium can be read now. If there is none, returns the original. */
export async function readableFile(one: PendingFile): Promise<Blob> {
  const { project, key, record } = one;
  for (const file of [presentFile(one), record.blob]) if (await readable(file)) return file;
  const [found] = await inLastFile(project, [key]);
  // Use the film in the project's last file only if the checksum proves that it is the same film.
  if (found && checksums.get(found.record.blob) === checksums.get(record.blob)) one.record = found.record;
  return one.record.blob;
}

/**
 * Returns the file from which a medium is copied into the library. That is the original if possible, because in a
 * browser each save interrupts the copying from a project file. If the user saves often, it would never end.
 *
 * If copying the original has failed, for example because the disk with it is damaged, returns the file that the
 * project reads now.
 */
export async function sourceOf(one: PendingFile): Promise<Blob> {
  const { blob } = one.record;
  const takeOriginal = isOriginal(blob) && one.attempts < 2 && (await readable(blob));
  return takeOriginal ? blob : readableFile(one);
}

const PART_BYTES = 64 * 1_048_576;

/**
 * Copies a medium out of a project file, to a temporary place on the disk. Reads it in parts: if a save replaces the
 * project file meanwhile, the next part comes from the new one. An original file isn't copied, because saves never
 * replace it.
 */
export async function partsOf(one: PendingFile): Promise<Blob> {
  const source = await sourceOf(one);
  const { size } = one.record;
  // The temporary copy needs as much space as the library's own one.
  if (!containers.get(source)?.file || !(await hasRoom(2 * size))) return source;
  const read = async (start: number) => {
    await mayRead();
    return (await readableFile(one)).slice(start, start + PART_BYTES).arrayBuffer();
  };
  const parts: Blob[] = [];
  for (let start = 0; start < size; start += PART_BYTES) {
    // The user may have removed the medium or replaced its file.
    if (pending.get(one.key) !== one) throw new DOMException("", "AbortError");
    const bytes = await read(start).catch(() => read(start));
    parts.push(await onDisk(new Blob([bytes]), size));
  }
  return new Blob(parts);
}
