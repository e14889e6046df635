/**
 * Copies large media files into the library in the background. Copying a film takes minutes, and saving a change must
 * not wait for it. The saved document already names the file, and the copying continues even after another project
 * was opened.
 */

import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import { mayRead } from "../../engine/exchange";
import { sameBytes, sampleOf } from "../../engine/media/arrivals";
import { areReadable, isWhole, readable } from "../../engine/media/damage";
import type { LibraryMediaRecord, LibraryProjectMeta } from "./api";
import { type PendingFile, pending, pendingFiles, sizeOf } from "./pending";
import { projectStorage } from "./shelf";
import { hasRoom, noRoom } from "./shortage";
import { partsOf, sourceOf } from "./source";

declare module "../../core/events" {
  interface Events {
    /**
     * Emitted when the list of media files that still have to be copied into the project library changes, or when
     * copying a file has failed.
     */
    "projects:copying": undefined;
    /**
     * Emitted when the project library has finished copying media files of a project. `keys`: the files' media keys.
     */
    "projects:arrived": { project: string; keys: string[] };
  }
}

const RETRY_MS = 20_000;
const MAX_GROUP_BYTES = 64 * 1_048_576;

/**
 * Media files to copy into the library now. The other files in `pending` couldn't be copied before, and wait for the
 * next attempt.
 */
const due = new Set<PendingFile>();
let running: Promise<void> | null = null;

/**
 * Whether the library has enough free space for `size` more bytes. If not, first deletes films that only backups need.
 */
async function makeRoom(size: number): Promise<boolean> {
  if (await hasRoom(size)) return true;
  await projectStorage.clearHeld?.();
  return hasRoom(size);
}

async function fail(one: PendingFile, error: unknown): Promise<void> {
  if (!one.fault) console.warn("[Thư viện dự án]", one.name, error);
  one.fault = (await readable(await sourceOf(one))) ? "other" : "lost";
  one.error = error;
  if (one.fault === "lost") one.nextAt = 0;
  if (!(await isStillListed(one))) pending.delete(one.key);
}

/**
 * Whether the library's copy shows the film as it was when the copying began. `sample`: parts of the film at that time.
 */
async function isFaithful(copy: Blob, source: Blob, sample: Blob): Promise<boolean> {
  if (!(await isWhole(copy))) return false;
  // Browsers refuse to read a file that has changed. So if the film can still be read, the copy is right. Otherwise
  // compare the copy with the sample: they are the same if the film was only deleted or replaced, and differ if another
  // program has written into the film during the copying.
  return (await readable(source)) || sameBytes(await sampleOf(copy), sample);
}

/** Copies files into the library. Throws if another program has changed one of them meanwhile. */
async function addChecked(project: string, files: ReadonlyMap<string, LibraryMediaRecord>): Promise<void> {
  const samples = await Promise.all([...files.values()].map(({ blob }) => sampleOf(blob)));
  await projectStorage.add(project, files);
  const copies = await projectStorage.files(project, [...files.keys()]);
  const spoiled = new Map<string, LibraryMediaRecord>();
  for (const [i, [key, record]] of [...files].entries()) {
    const copy = copies.get(key)?.blob;
    // The user may have replaced the medium by another file meanwhile.
    if (copy?.size !== record.size || !pending.has(key)) continue;
    if (!(await isFaithful(copy, record.blob, samples[i]!)))
      spoiled.set(key, { ...record, blob: new Blob() });
  }
  if (!spoiled.size) return;
  // Replace these damaged copies by empty files. Otherwise the library would use them after the next start.
  await projectStorage.add(project, spoiled);
  throw new DOMException("", "NotReadableError");
}

/**
 * Copies files into the library. If the original file of a medium is removed or changed meanwhile, the medium is copied
 * from the project file instead.
 *
 * `wasInterrupted`: a save has replaced the project file during the last attempt. The media are then first copied in
 * parts, which further saves don't interrupt.
 */
async function copyFiles(
  project: string,
  group: readonly PendingFile[],
  wasInterrupted = false,
): Promise<void> {
  await mayRead();
  const sources = await Promise.all(group.map(sourceOf));
  try {
    const blobs = wasInterrupted ? await Promise.all(group.map(partsOf)) : sources;
    const files = new Map(group.map(({ key, record }, i) => [key, { ...record, blob: blobs[i]! }]));
    await addChecked(project, files);
  } catch (error) {
    // Copying also fails if the user removes one of these media or replaces its file meanwhile. Then try again with the
    // remaining media and their present files.
    const left = group.filter((one) => pending.get(one.key) === one);
    const next = await Promise.all(left.map(sourceOf));
    if (!left.length || next.every((source) => sources.includes(source))) throw error;
    await copyFiles(project, left, true);
  }
}

async function copy(group: readonly PendingFile[]): Promise<void> {
  const [{ project }] = group as [PendingFile];
  const isReadable = await areReadable(await Promise.all(group.map(sourceOf)));
  const sent = group.filter((_, i) => isReadable[i]);
  for (const one of group) {
    one.nextAt = 0;
    if (!sent.includes(one)) await fail(one, new DOMException("", "NotReadableError"));
  }
  if (!sent.length) return;
  try {
    if (!(await makeRoom(sizeOf(sent)))) noRoom();
    for (const one of sent) one.fault = undefined;
    App.emit("projects:copying");
    for (const one of sent) one.nextAt = performance.now() + RETRY_MS * (++one.attempts) ** 2;
    await copyFiles(project, sent);
    for (const one of sent) if (pending.get(one.key) === one) pending.delete(one.key);
    App.emit("projects:arrived", { project, keys: sent.map(({ key }) => key) });
  } catch (error) {
    if (sent.length === 1) return fail(sent[0]!, error);
    // A single file may have made the whole group fail, for example because another program has just changed it. So
    // copy the files one by one.
    for (const one of sent) if (pending.get(one.key) === one) await copy([one]);
  }
}

/** Whether the stored project still lists this file. Another window may have deleted the project. */
async function isStillListed({ project, key }: PendingFile): Promise<boolean> {
  return projectStorage.get(project).then(
    (meta) => Boolean(meta?.media.includes(key)),
    () => true,
  );
}

/**
 * Returns the files to copy next. Small ones are copied together, since each write waits for the disk. After a
 * failure, files are copied one by one.
 */
function nextGroup(): PendingFile[] {
  for (const one of due) if (pending.get(one.key) !== one) due.delete(one);
  const [first, ...others] = due;
  if (!first) return [];
  const group = [first];
  for (const one of others) {
    if (first.attempts || one.attempts || one.project !== first.project) break;
    if (sizeOf([...group, one]) > MAX_GROUP_BYTES) break;
    group.push(one);
  }
  return group;
}

async function copyAll(): Promise<void> {
  for (let group = nextGroup(); group.length; group = nextGroup()) {
    await copy(group);
    for (const one of group) due.delete(one);
    App.emit("projects:copying");
  }
}

let timer: ReturnType<typeof setTimeout> | undefined;

function run(): void {
  running ??= copyAll().finally(() => {
    running = null;
    clearTimeout(timer);
    if (due.size) run();
    else if (pending.size) timer = setTimeout(retry, RETRY_MS);
  });
}

/**
 * Tries again to copy media files that couldn't be copied into the library. A removed memory card may be back, or the
 * disk may have free space again.
 */
function retry(): void {
  for (const one of pending.values()) if (performance.now() >= one.nextAt) due.add(one);
  if (due.size) run();
}

window.addEventListener("focus", retry);

/**
 * Starts copying media files into the library in the background. The stored project's description must already list
 * these files.
 */
export function startCopying(files: readonly PendingFile[]): void {
  for (const one of files) {
    pending.set(one.key, one);
    due.add(one);
  }
  if (!files.length) return;
  App.emit("projects:copying");
  run();
}

/**
 * Media files are copied into the project library in the background. Stops copying those that the user has removed
 * from the project or replaced by a file of another size.
 */
export function stopCopyingRemoved({ id, media, msize }: LibraryProjectMeta): void {
  const remainingKeys = new Set(media);
  for (const { key, record } of pendingFiles(id))
    if (!remainingKeys.has(key) || msize?.[key] !== record.size) pending.delete(key);
}

/**
 * Stops copying files of a project that is being deleted. Returns them, so that copying can continue if deleting
 * fails.
 */
export function stopCopying(project: string): PendingFile[] {
  const files = pendingFiles(project);
  for (const { key } of files) pending.delete(key);
  return files;
}

/**
 * Tries again to copy waiting files, first those for which `isAwaited` returns true. Returns when each of these was
 * copied or has failed, with those that have failed.
 */
export async function untilTried(
  isAwaited: (one: PendingFile) => boolean,
  signal?: AbortSignal,
): Promise<PendingFile[]> {
  retry();
  const others = [...due].filter((one) => !isAwaited(one));
  // Move the other files to the end of the set `due`, whose order is the order of copying.
  for (const one of others) due.delete(one);
  for (const one of others) due.add(one);
  const aborted = new Promise<void>((done) => signal?.addEventListener("abort", () => done()));
  const progress = () => new Promise<void>((done) => App.once("projects:copying", () => done()));
  while ([...due].some(isAwaited) && !signal?.aborted) await Promise.race([running, progress(), aborted]);
  return pendingFiles().filter(isAwaited);
}

/** Waits until the library has copied all media files of a project. Returns false if some of them can't be copied. */
export async function untilCopied(project: string | null): Promise<boolean> {
  return !(await untilTried((one) => one.project === project)).length;
}

export const copyingAll = {
  isCopying: () => due.size > 0,

  untilAllCopied: async (signal) => void (await untilTried(() => true, signal)),
} satisfies Partial<ProjectsApi>;
