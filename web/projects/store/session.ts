import { App } from "../../core/app";
import type { Composition } from "../../core/records";
import { takingTurns } from "../../core/turns";
import { Media } from "../../engine/media/api";
import { layersAside } from "../../model/comp";
import { Project } from "../../model/project/api";
import { type LibraryProjectMeta, Projects } from "./api";
import { keys, resume } from "./keys";

/** State of the open project in relation to its stored copy. */
export const session = {
  /** `App.state.revision` when the project was last stored; -1 if it was never stored. */
  savedRevision: -1,
  /** Description of the stored project as this page last read or wrote it. */
  known: undefined as LibraryProjectMeta | undefined,
  /** True while the library is replacing the open project by another one. */
  exchanging: false,
  /** Why the last save failed; undefined if it didn't. */
  failure: undefined as unknown,
  /** Milliseconds for which the last save blocked the page. */
  cost: 0,
  /** Whether the stored thumbnail is older than the project. */
  isThumbnailOutdated: false,
  /** Why the library couldn't be read last time; empty if it could. */
  unreadable: "",
  /** Folders with damaged projects, found when the library was last read. */
  damaged: [] as string[],
  /** Ids of media that were linked to another file since the last save. */
  replaced: new Set<string>(),
};

/** Whether the library contains every change of the open project's document. Media may still be missing. */
export const isWritten = (): boolean => session.savedRevision === App.state.revision;

export const isEmpty = (): boolean =>
  !Project.allLayers().length && !layersAside().length && !Media.list().length;

/** Whether the open project is new and empty, so that nothing is lost without it. */
export const hasNothingToStore = (): boolean => Projects.current === null && isEmpty();

/**
 * Call this after another project was opened. Connects the open project with the copy in the project library,
 * which the next save overwrites.
 *
 * `meta`: description of this copy; null if the library doesn't contain the project yet. `stored`: whether the copy
 * contains all changes.
 */
export function attach(meta: LibraryProjectMeta | null, stored: boolean): void {
  Projects.current = meta?.id ?? null;
  session.known = meta ?? undefined;
  session.savedRevision = stored ? App.state.revision : -1;
  session.isThumbnailOutdated = false;
  session.replaced.clear();
  if (meta) remember(meta.id);
}

/**
 * Renaming a project isn't an undo step. So undo may bring back an old name, which must then be replaced by the
 * newest one. `name` is the newest name of the open project, and `before` contains all earlier names.
 */
const givenNames = { name: "", before: new Set<string>() };

/** Returns the root composition. Its name is the project's name. */
export const root = (): Composition => Project.getCompData(App.project.rootId)!.comp;

/**
 * Renames the open project without creating an undo step. `givenNames.before` collects the project's earlier names:
 * if undo brings one of them back, the newest name is set again.
 */
export function nameOpen(name: string): void {
  givenNames.before.add(root().name).delete(name);
  givenNames.name = name;
  root().name = name;
  App.emit("comps:changed");
  App.emit("comp:changed");
}

/**
 * Remembers the project for the next start. This runs after each save, because a crashed page can't do it when it
 * closes.
 */
export function remember(id: string): void {
  keys.set("last", id);
  resume.keep(id);
}

/** Runs work that replaces the open project. Events during the work don't count as changes by the user. */
export async function exchange<T>(work: () => T | Promise<T>): Promise<T> {
  session.exchanging = true;
  try {
    return await work();
  } finally {
    session.exchanging = false;
  }
}

/** Opening, creating, copying and deleting projects run one after the other, even after two quick clicks. */
export const inTurn = takingTurns();

App.on("media:replaced", ({ id }) => {
  if (id) session.replaced.add(id);
});

App.on("project:changed", ({ reset, restored }) => {
  if (reset) givenNames.before.clear();
  // Undo restores an older document with its old name. Renaming isn't an undo step, so set the newest name again.
  else if (restored && givenNames.before.has(root().name)) nameOpen(givenNames.name);
  // Another project, for example from a file, has replaced the open one. `attach(null, false)` lets the next save add
  // it to the library as a new project, and not overwrite the previous one. If the project comes from the library
  // itself (`exchanging`), the library calls `attach`.
  if (reset && !session.exchanging) attach(null, false);
});
