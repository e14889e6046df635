/**
 * Copies large media files into the library in the background. Copying a film takes minutes, and saving a change must
 * not wait for it. The saved document already names the file, and the copying continues even after another project
 * was opened.
 */

import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import { mayRead, replacementSignal } from "../../engine/exchange";
import { Media } from "../../engine/media/api";
import { sameBytes } from "../../engine/media/arrivals";
import { areReadable, isChanged, isWhole, readable } from "../../engine/media/damage";
import { containers, movedFiles } from "../../engine/media/moved";
import { Zip } from "../../engine/zip/api";
import { isSameFileName } from "../../shell/files/free-name";
import { fileOf } from "../file/on-disk";
import { type LibraryMediaRecord, type LibraryProjectMeta, Projects } from "./api";
import {
  isOriginal,
  type PendingFile,
  pending,
  pendingFiles,
  presentFile,
  sizeOf,
  sourceOf,
} from "./pending";
import { isWritten } from "./session";
import { projectStorage } from "./shelf";
import { hasRoom, noRoom } from "./shortage";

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

/** Whether the library has enough free space for files of the user's projects, if need be without films of backups. */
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
  if (!(await isNamed(one))) pending.delete(one.key);
}

/**
 * Throws if another program has emptied or changed a file while it was copied. An empty file then takes the place of the
 * copy, so that the library doesn't count it as the file, also if the program ends now.
 */
async function requireWhole(project: string, files: ReadonlyMap<string, LibraryMediaRecord>): Promise<void> {
  const spoiled = new Map<string, LibraryMediaRecord>();
  for (const [key, copy] of await projectStorage.files(project, [...files.keys()])) {
    const record = files.get(key)!;
    // The user may have replaced the file by another one meanwhile.
    if (copy.blob.size !== record.size || !pending.has(key)) continue;
    if ((await isChanged(record.blob)) || !(await isWhole(copy.blob)))
      spoiled.set(key, { ...record, blob: new Blob() });
  }
  if (!spoiled.size) return;
  await projectStorage.add(project, spoiled);
  throw new DOMException("", "NotReadableError");
}

/**
 * Copies files into the library. Saving the project to a file interrupts the copying of media that may be read from this
 * file. The copying then starts again from the new file. If an original is removed or changed meanwhile, it starts again
 * from the project file.
 */
async function copyFiles(project: string, group: readonly PendingFile[]): Promise<void> {
  await mayRead();
  const signal = replacementSignal();
  const sources = await Promise.all(group.map(sourceOf));
  const files = new Map(group.map(({ key, record }, i) => [key, { ...record, blob: sources[i]! }]));
  const mayStayOpen = sources.every(isOriginal);
  try {
    await projectStorage.add(project, files, mayStayOpen ? undefined : signal);
    await requireWhole(project, files);
  } catch (error) {
    // The user may have removed or replaced some of these media meanwhile.
    const left = group.filter((one) => pending.get(one.key) === one);
    const next = await Promise.all(left.map(sourceOf));
    if (!left.length || (!signal.aborted && next.every((source) => sources.includes(source)))) throw error;
    await copyFiles(project, left);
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
    for (const one of sent) await fail(one, error);
  }
}

/** Whether the stored project still contains this file. Another window may have deleted the project. */
async function isNamed({ project, key }: PendingFile): Promise<boolean> {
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

/** Whether the library contains every change of the open project and all of its files. */
export const isStored = (): boolean => isWritten() && !pendingFiles(Projects.current).length;

/**
 * Tries again to copy waiting files, first those for which `isAwaited` returns true. Returns when none of these is left to
 * be tried.
 */
async function untilTried(isAwaited: (one: PendingFile) => boolean, signal?: AbortSignal): Promise<void> {
  retry();
  const others = [...due].filter((one) => !isAwaited(one));
  for (const one of others) due.delete(one);
  for (const one of others) due.add(one);
  const aborted = new Promise<void>((done) => signal?.addEventListener("abort", () => done()));
  const progress = () => new Promise<void>((done) => App.once("projects:copying", () => done()));
  while ([...due].some(isAwaited) && !signal?.aborted) await Promise.race([running, progress(), aborted]);
}

/** Waits until the library has copied all media files of a project. Returns false if some of them can't be copied. */
export async function untilCopied(project: string | null): Promise<boolean> {
  await untilTried((one) => one.project === project);
  return !pendingFiles(project).length;
}

/**
 * Call this before the files of a project are deleted or replaced. Other projects may still be copying films from them,
 * for example after a paste. Waits until these films are copied, and returns those that can't be copied.
 *
 * `isInside`: whether a film is read from these files.
 */
export async function untilOthersHave(
  id: string | null,
  isInside: (film: Blob) => boolean,
  signal?: AbortSignal,
): Promise<PendingFile[]> {
  const isAwaited = (one: PendingFile) => one.project !== id && isInside(presentFile(one));
  await untilTried(isAwaited, signal);
  // A film that can't be read any more isn't in these files, so it doesn't count.
  return pendingFiles().filter((one) => isAwaited(one) && one.fault !== "lost");
}

export const copyingAll = {
  isCopying: () => due.size > 0,

  untilAllCopied: (signal) => untilTried(() => true, signal),

  async mayReplace(target, signal) {
    const { current } = Projects;
    const others = pendingFiles().filter(({ project }) => project !== current);
    if (!others.length) return true;
    // If the file is gone or contains no project, no media are read from it.
    const archive = await fileOf(target)
      .then(Zip.read)
      .catch(() => null);
    const sizes = [...(archive?.entries.values() ?? [])].map(({ size }) => size);
    const own = Media.list().flatMap(({ file }) => file ?? []);
    const isInside = (film: Blob) => {
      const container = containers.get(film);
      const mayBe = container === undefined || Boolean(container && isSameFileName(container, target.name));
      return mayBe && sizes.includes(film.size) && !own.includes(film);
    };
    // The new file will contain the films of the open project, so other projects go on copying the same films from there.
    for (const film of others.map(presentFile).filter(isInside))
      for (const file of own) if (await sameBytes(film, file)) movedFiles.set(film, file);
    return !(await untilOthersHave(current, isInside, signal)).length;
  },
} satisfies Partial<ProjectsApi>;
