/**
 * Films on their way into the library. Copying one takes minutes, and no change may wait for that: the document names
 * it already, and it follows by itself, also when another project is opened meanwhile.
 */

import { App } from "../../core/app";
import { mayRead, untilExchange } from "../../engine/exchange";
import { Media } from "../../engine/media/api";
import { readable } from "../../engine/media/damage";
import { whereNow } from "../../engine/media/moved";
import { type LibraryMediaRecord, type LibraryProjectMeta, Projects } from "./api";
import { isWritten, session } from "./session";
import { shelf } from "./shelf";
import { roomLeft } from "./shortage";
import { mediaIdOf } from "./store";

/** A file that the library does not hold yet, though the project's document names it. */
export interface Coming {
  project: string;
  key: string;
  /** What the user knows it by. */
  name: string;
  record: LibraryMediaRecord;
  /** Why the last attempt failed. "lost": the source can't be read, as that of a memory card that was pulled out. */
  fault?: "lost" | "other" | undefined;
  error?: unknown;
  /** Each attempt may copy gigabytes in vain: the next one waits longer. */
  attempts: number;
  nextAt: number;
}

export const comes = (project: string, key: string, name: string, record: LibraryMediaRecord): Coming => ({
  project,
  key,
  name,
  record,
  attempts: 0,
  nextAt: 0,
});

declare module "../../core/events" {
  interface Events {
    /** Something has begun, arrived or failed to arrive in the library. */
    "projects:copying": undefined;
    /** Files of a project that are whole in the library now, by their media keys. */
    "projects:arrived": { project: string; keys: string[] };
  }
}

const AGAIN = 20_000;
const RESERVE = 64 * 1_048_576;
const TOGETHER = 64 * 1_048_576;

const coming = new Map<string, Coming>();
/** Those whose turn comes now. */
const due = new Set<Coming>();
let running: Promise<void> | null = null;

/** What is still to come, of one project or of all. */
export const comingFiles = (project?: string | null): Coming[] =>
  [...coming.values()].filter((one) => project === undefined || one.project === project);

export const sizeOf = (files: readonly Coming[]): number =>
  files.reduce((sum, { record }) => sum + record.size, 0);

/**
 * The stored files of a project, and those that are still on their way from where they come. What can't be read there
 * any more may have come meanwhile.
 */
export async function filesOf(id: string, keys: readonly string[]): Promise<Map<string, LibraryMediaRecord>> {
  const files = await shelf.files(id, keys);
  for (const { key, record } of comingFiles(id)) {
    const isWhole = files.get(key)?.size === record.size;
    if (keys.includes(key) && !(isWhole && !(await readable(record.blob)))) files.set(key, record);
  }
  return files;
}

/** Asked before: copying a film until nothing more fits takes long. */
export async function hasRoom(size: number): Promise<boolean> {
  const figures = await Projects.storage();
  // On a disk that a film has filled to the last byte, nothing of the work done with it could be stored.
  return size <= roomLeft(figures) - (figures.free === undefined ? 0 : RESERVE);
}

export function noRoom(): never {
  const reason = App.env.kind === "desktop" ? "ổ đĩa đã đầy" : "hết bộ nhớ trình duyệt";
  throw new DOMException(reason, "QuotaExceededError");
}

/**
 * The file to read from. Once the project has been written to a file, its media lie there: what they were read from
 * before may have been that file's former content.
 */
function sourceOf({ project, key, record }: Coming): Blob {
  const id = mediaIdOf(key);
  const now = Projects.current === project && !session.replaced.has(id) ? Media.get(id)?.file : undefined;
  return now?.size === record.size ? now : record.blob;
}

async function fail(one: Coming, error: unknown): Promise<void> {
  if (!one.fault) console.warn("[Thư viện dự án]", one.name, error);
  one.fault = (await readable(sourceOf(one))) ? "other" : "lost";
  one.error = error;
  if (one.fault === "lost") one.nextAt = 0;
  if (!(await isNamed(one))) coming.delete(one.key);
}

/** Saving needs the project's file for itself, from which films may be copied just now: they begin anew in the new one. */
async function add(project: string, files: ReadonlyMap<string, LibraryMediaRecord>): Promise<void> {
  await mayRead();
  const signal = untilExchange();
  const here = [...files].map(([key, record]) => [key, { ...record, blob: whereNow(record.blob) }] as const);
  try {
    await shelf.add(project, new Map(here), signal);
  } catch (error) {
    if (!signal.aborted) throw error;
    await add(project, files);
  }
}

async function copy(group: readonly Coming[]): Promise<void> {
  const [{ project }] = group as [Coming];
  const files = new Map<string, LibraryMediaRecord>();
  const sent: Coming[] = [];
  for (const one of group) {
    const blob = sourceOf(one);
    one.nextAt = 0;
    if (await readable(blob)) {
      files.set(one.key, { ...one.record, blob });
      sent.push(one);
    } else await fail(one, new DOMException("", "NotReadableError"));
  }
  if (!sent.length) return;
  try {
    if (!(await hasRoom(sizeOf(sent)))) noRoom();
    for (const one of sent) one.fault = undefined;
    App.emit("projects:copying");
    for (const one of sent) one.nextAt = Date.now() + AGAIN * (++one.attempts) ** 2;
    await add(project, files);
    for (const one of sent) if (coming.get(one.key) === one) coming.delete(one.key);
    App.emit("projects:arrived", { project, keys: [...files.keys()] });
  } catch (error) {
    for (const one of sent) await fail(one, error);
  }
}

/** Another window may have deleted the project. */
async function isNamed({ project, key }: Coming): Promise<boolean> {
  return shelf.get(project).then(
    (meta) => Boolean(meta?.media.includes(key)),
    () => true,
  );
}

/** Hundreds of photos go together, or each would wait for the disk. One by one when that has failed. */
function nextGroup(): Coming[] {
  for (const one of due) if (coming.get(one.key) !== one) due.delete(one);
  const [first, ...others] = due;
  if (!first) return [];
  const group = [first];
  for (const one of others) {
    if (first.attempts || one.attempts || one.project !== first.project) break;
    if (sizeOf([...group, one]) > TOGETHER) break;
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
    else if (coming.size) timer = setTimeout(retry, AGAIN);
  });
}

/** A card may be back in its slot, and a disk that was full may have room again. */
function retry(): void {
  for (const one of coming.values()) if (Date.now() >= one.nextAt) due.add(one);
  if (due.size) run();
}

window.addEventListener("focus", retry);

/** To be called once the project's record names the files. */
export function follow(files: readonly Coming[]): void {
  for (const one of files) {
    coming.set(one.key, one);
    due.add(one);
  }
  if (!files.length) return;
  App.emit("projects:copying");
  run();
}

/** What the user has taken out of the project meanwhile need not come any more. */
export function keepOnly({ id, media }: LibraryProjectMeta): void {
  const named = new Set(media);
  for (const { key } of comingFiles(id)) if (!named.has(key)) coming.delete(key);
}

/** The project is being deleted. Answers what would have come, for the case that it stays. */
export function forget(project: string): Coming[] {
  const files = comingFiles(project);
  for (const { key } of files) coming.delete(key);
  return files;
}

/** The library holds every change of the open project, and every file in it. */
export const isStored = (): boolean => isWritten() && !comingFiles(Projects.current).length;

/**
 * Other projects may be taking over films of this one, as after a paste. Its files must stay until they have them: a
 * film is known by its size.
 */
export async function untilOthersHave({ id, msize }: LibraryProjectMeta): Promise<void> {
  const sizes = new Set(Object.values(msize ?? {}));
  const isOf = ({ project, record, fault }: Coming) => project !== id && !fault && sizes.has(record.size);
  for (const { project } of comingFiles().filter(isOf)) await allCame(project);
}

/** True when all that the project names has come; false when something can't. */
export async function allCame(project: string | null): Promise<boolean> {
  retry();
  while ([...due].some((one) => one.project === project)) await running;
  return !comingFiles(project).length;
}
