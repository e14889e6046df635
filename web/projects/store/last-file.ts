/**
 * Remembers to which file each project of the library was saved last, or from which file it was opened. The dialog for
 * saving proposes this file when the project is opened again from the library. If the program itself has reloaded the
 * page, the next save even writes to this file without a dialog.
 *
 * Browsers give the page a handle instead of a path, and only their database can store handles.
 */
import { App } from "../../core/app";
import { answerOf, Database } from "../../core/database";
import type { ProjectsApi } from "../../core/ports";
import { Media } from "../../engine/media/api";
import { ProjectFile, type ProjectTarget } from "../file/api";
import { type FileFacts, type MediumFacts, mediaInFile, remember, seenOf } from "../file/on-disk";
import { isWhole } from "../file/open";
import { givenUpFile } from "../file/own-files";
import { Projects } from "./api";
import { isStored, pendingFiles } from "./pending";
import { session } from "./session";
import { newStamp } from "./store";

export interface LastFile {
  target: ProjectTarget;
  /**
   * Size and time of the file when this page last read or wrote it. Undefined if the program has decided not to write
   * to this file any more, for example because it is damaged.
   */
  seen: FileFacts | undefined;
  /** A text that changes with each write of this record. */
  stamp: string;
  /** Whether the library lacked media of the project when this record was written. */
  isUnfinished?: boolean;
  /**
   * Size and checksum of the media in the file, by their ids. If the project was saved without a missing medium, that
   * one is listed too, because an earlier file may contain it. The whole field is missing in records of earlier versions
   * of the program.
   */
  contents?: Record<string, MediumFacts> | undefined;
  /** If the project was saved without a missing medium, this is the earlier file, which may still contain it. */
  earlier?: ProjectTarget;
}

/**
 * The name of the file to which a deleted project was saved last. This file may be the only copy of the project, so its
 * name must not be proposed for other projects. The record replaces the project's `LastFile`.
 */
interface LeftFile {
  target?: undefined;
  name: string;
}

const STORE = "files";
const database = new Database("kivrel-project-files", 1, (db) => db.createObjectStore(STORE));

/** The last record that this page has written into this database, and the id of the project to which it belongs. */
let written: (LastFile & { project: string }) | undefined;

/** Returns what is known about the file to which the project was saved last; undefined if there is none. */
export async function lastFileOf(project: string): Promise<LastFile | undefined> {
  const found = await database
    .run<LastFile | LeftFile | undefined>(STORE, "readonly", (store) => store.get(project))
    .catch(() => undefined);
  if (!found?.target?.name) return undefined;
  // The database returns a new handle of the file each time. Remember how the file looked when this page last read or
  // wrote it, so that changes by other programs are noticed.
  if (found.seen) remember(found.target, found.seen);
  if (found.contents) mediaInFile.set(found.target, found.contents);
  return found;
}

/**
 * Returns the ids of the projects that aren't completely in the library yet: some of their media may still have to be
 * copied from a project file.
 */
export function unfinishedProjects(): Promise<string[]> {
  const find = async (transaction: IDBTransaction) => {
    const store = transaction.objectStore(STORE);
    const ids = (await answerOf(store.getAllKeys())) as string[];
    const all: (LastFile | LeftFile)[] = await answerOf(store.getAll());
    return ids.filter((_, i) => (all[i] as LastFile).isUnfinished);
  };
  return database.transact([STORE], "readonly", find).catch(() => []);
}

/**
 * Logs an error instead of throwing it. If the record of the last file can't be written, the dialog for saving merely
 * can't propose this file.
 */
const quietly = (work: Promise<unknown>): Promise<void> =>
  work.then(
    () => {},
    (error) => console.warn("[Thư viện dự án]", error),
  );

/**
 * Replaces the record of the open project. If the project lacks media, the new record takes over what the earlier one
 * says about them: the earlier project file may still contain them.
 */
async function replaceRecord(project: string, record: LastFile): Promise<void> {
  const missing = Media.list().flatMap((item) => (item.missing ? item.id : []));
  const replace = async (transaction: IDBTransaction) => {
    const store = transaction.objectStore(STORE);
    const before: Partial<LastFile> | undefined = await answerOf(store.get(project));
    const elsewhere = Object.entries(before?.contents ?? {}).filter(([id]) => missing.includes(id));
    const contents = { ...Object.fromEntries(elsewhere), ...record.contents };
    const earlier = before?.earlier ?? before?.target;
    const whole = elsewhere.length ? { ...record, isUnfinished: true, contents, earlier } : record;
    await answerOf(store.put(whole, project));
  };
  await quietly(database.transact([STORE], "readwrite", replace));
}

/**
 * Writes the record `LastFile` of the open project, which tells to which file the project was saved last.
 * `onlyChanged`: only if the project's file has changed, or if the library has begun or finished copying media.
 */
async function keep(onlyChanged = false): Promise<void> {
  const { current: project } = Projects;
  const target = ProjectFile.handle ?? givenUpFile();
  if (!project) return;
  const isUnfinished = pendingFiles(project).length > 0;
  if (!target) {
    // The project was opened from the library. If an undo brings back a film, its last file may be the only copy.
    if (isUnfinished) await change(project, (found) => ({ ...found, isUnfinished }));
    return;
  }
  const seen = seenOf(target);
  const isSame = written?.target === target && written.seen === seen && written.isUnfinished === isUnfinished;
  if (onlyChanged && written?.project === project && isSame) return;
  const record: LastFile = {
    target,
    seen,
    stamp: newStamp(),
    isUnfinished,
    contents: mediaInFile.get(target),
  };
  written = { ...record, project };
  await replaceRecord(project, record);
}

/**
 * Changes the record that tells to which file a project was saved last, if there is one. `by` returns the new record.
 */
async function change(project: string, by: (found: LastFile) => LastFile | LeftFile): Promise<void> {
  const replace = async (transaction: IDBTransaction) => {
    const store = transaction.objectStore(STORE);
    const found: LastFile | LeftFile | undefined = await answerOf(store.get(project));
    if (found?.target) await answerOf(store.put(by(found), project));
  };
  await quietly(database.transact([STORE], "readwrite", replace));
}

function forget(project: string): Promise<void> {
  if (written?.project === project) written = undefined;
  return change(project, ({ target }) => ({ name: target.name }));
}

/**
 * Call this when the user has replaced the file of a medium. The project file still contains the earlier one, so its
 * checksum is removed from the project's record.
 */
function forgetContent(project: string, medium: string): Promise<void> {
  const without = ({ [medium]: _, ...others }: Record<string, MediumFacts>) => others;
  const target = ProjectFile.handle ?? givenUpFile();
  const inFile = target && mediaInFile.get(target);
  if (inFile) mediaInFile.set(target, without(inFile));
  return change(project, (found) =>
    found.contents ? { ...found, contents: without(found.contents) } : found,
  );
}

App.on("project:saved", () => void keep(true));
// A project that was opened from a file or saved for the first time gets its id in the library only now, so its file
// can only now be remembered.
App.on("projects:saved", ({ id }) => {
  if (id === Projects.current) void keep(true);
});
App.on("media:replaced", ({ id }) => {
  if (id && Projects.current) void forgetContent(Projects.current, id);
});
App.on("projects:removed", ({ id }) => forget(id));

export const lastFiles = {
  async lastFile() {
    const { current } = Projects;
    const open = ProjectFile.handle ?? givenUpFile();
    return open ?? ((current && (await lastFileOf(current))?.target) || null);
  },

  async fileNames() {
    const all = await database
      .run<(LastFile | LeftFile)[]>(STORE, "readonly", (store) => store.getAll())
      .catch(() => []);
    return all.flatMap((one) => {
      const names = [one?.target ?? one, one?.target && one.earlier].map((file) => file?.name);
      return names.flatMap((name) => name ?? []);
    });
  },

  // `known` is missing until the project was stored for the first time, for example right after its file was opened.
  isComplete: () => session.known !== undefined && isStored() && !Media.list().some(({ missing }) => missing),

  noteFile: () => keep(),
} satisfies Partial<ProjectsApi>;

/**
 * Marks of the project's file and of the project in the library, noted before the page is reloaded. They tell
 * afterwards whether both are still the same.
 */
export interface FileBeforeReload {
  file: string;
  project: string | undefined;
}

/**
 * Returns null if the next save after a reload must ask for a file. This is so if the project has no file, or if the
 * library lacks a part of the project: the save would then replace the complete file by an incomplete one.
 */
export function fileBeforeReload(): FileBeforeReload | null {
  const { handle } = ProjectFile;
  if (!handle || !isStored() || written?.project !== Projects.current || written?.target !== handle)
    return null;
  return { file: written.stamp, project: session.known?.stamp };
}

/**
 * Makes the next save write to the file that the project had before the page was reloaded. Does nothing if another
 * window has changed the project or its file meanwhile, or if the library has lost a part of the project.
 */
export async function returnToFile(before: FileBeforeReload | null | undefined): Promise<void> {
  const { current } = Projects;
  const found = before && current ? await lastFileOf(current) : undefined;
  const isSame = found?.stamp === before?.file && session.known?.stamp === before?.project;
  if (!found || !isSame || !isWhole() || Projects.current !== current || ProjectFile.handle) return;
  ProjectFile.handle = found.target;
  // Treat this record as written by this page. The project then also keeps its file after another reload, even without
  // a save in between.
  written = { ...found, seen: seenOf(found.target), project: current! };
}
