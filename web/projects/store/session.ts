import { App } from "../../core/app";
import type { Composition } from "../../core/records";
import { takingTurns } from "../../core/turns";
import { Media } from "../../engine/media/api";
import { layersAside } from "../../model/comp";
import { Project } from "../../model/project/api";
import { type LibraryProjectMeta, Projects } from "./api";
import { keys, resume } from "./keys";

/** How the open project stands to its record. */
export const session = {
  /** `App.state.revision` of what is stored; -1: nothing of it. */
  savedRevision: -1,
  /** The record as this page last read or wrote it. */
  known: undefined as LibraryProjectMeta | undefined,
  /** The library itself is exchanging the open project. */
  exchanging: false,
  /** The last attempt to store it failed. */
  failing: false,
  /** What the last save took from the time in which the user could go on working, in milliseconds. */
  cost: 0,
  /** The stored picture is older than the project. */
  pictureLate: false,
  /** Why the library could not be read when it was last asked; empty when it could. */
  unreadable: "",
  /** Folders of projects that were damaged then. */
  damaged: [] as string[],
  /** Media that stand for another file since the record was written. */
  replaced: new Set<string>(),
};

/** The library holds every change of the open project's document. */
export const isWritten = (): boolean => session.savedRevision === App.state.revision;

export const isEmpty = (): boolean =>
  !Project.allLayers().length && !layersAside().length && !Media.list().length;

/** From now on the open project is the one of this record, or of none. */
export function attach(meta: LibraryProjectMeta | null, stored: boolean): void {
  Projects.current = meta?.id ?? null;
  session.known = meta ?? undefined;
  session.savedRevision = stored ? App.state.revision : -1;
  session.replaced.clear();
  if (meta) remember(meta.id);
}

/** The name that the open project was given last without an undo step, and those that it had before. */
const given = { name: "", before: new Set<string>() };

/** The composition whose name is the open project's. */
export const root = (): Composition => Project.getCompData(App.project.rootId)!.comp;

/** The open project gets another name, without an undo step. */
export function nameOpen(name: string): void {
  given.before.add(root().name).delete(name);
  given.name = name;
  root().name = name;
  App.emit("comps:changed");
  App.emit("comp:changed");
}

/** Not only when the page is left: a crashed page leaves without a word. */
export function remember(id: string): void {
  keys.set("last", id);
  resume.keep(id);
}

/** Runs work that exchanges the open project; what it emits is no change by the user. */
export async function exchange<T>(work: () => T | Promise<T>): Promise<T> {
  session.exchanging = true;
  try {
    return await work();
  } finally {
    session.exchanging = false;
  }
}

/** Opening, creating, copying and removing wait for each other: two clicks must not cross. */
export const inTurn = takingTurns();

App.on("media:replaced", ({ id }) => {
  if (id) session.replaced.add(id);
});

App.on("project:changed", ({ reset, restored }) => {
  if (reset) given.before.clear();
  // Undo takes back an edit, not the name.
  else if (restored && given.before.has(root().name)) nameOpen(given.name);
  // Another document has come by some other way: it must never be written over this record.
  if (reset && !session.exchanging) attach(null, false);
});
