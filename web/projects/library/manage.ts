/*
 * Renames, copies, removes and takes in projects of the library. Changes to stored projects run in
 * one transaction over all stores, so that metadata, document and media stay consistent. The open
 * project also lives in memory and needs more care: a rename changes it there, a copy is made
 * after a save, and a removal waits for a running save and ends with an empty project.
 */
import { App } from "../../core/app";
import { answerOf } from "../../core/database";
import type { ProjectsApi } from "../../core/ports";
import { Project } from "../../model/project/api";
import { type LibraryProjectMeta, Projects } from "./api";
import { startEmpty } from "./exchange";
import { saved } from "./save";
import { exchange, inTurn } from "./session";
import { change, metaIn, newProjectId, newStamp, type Stores } from "./store";

/** The stored document with another name; one that can't be read stays as it is. */
function withName(text: string | undefined, name: string): string | undefined {
  try {
    const json = JSON.parse(text ?? "");
    json.comp.name = name;
    return JSON.stringify(json);
  } catch {
    return text;
  }
}

/**
 * Changes the name in memory and then saves, because a name written only to the library would be
 * unknown to the open document.
 */
function renameOpen(name: string): Promise<boolean> {
  Project.getCompData(App.project.rootId)!.comp.name = name;
  App.markDirty(true);
  App.emit("comps:changed");
  App.emit("comp:changed");
  return Projects.save(true);
}

async function renameStored(id: string, name: string): Promise<boolean> {
  // Await nothing but requests of these stores in here: IndexedDB commits a transaction by itself
  // once it has no pending requests.
  return change(async (stores) => {
    const meta = await metaIn(stores, id);
    if (!meta) return false;
    const text = withName(await answerOf(stores.json.get(id)), name);
    stores.meta.put({ ...meta, name, modified: Date.now() }, id);
    // Projects from `takeIn` have a package but no document, so for them only the metadata gets
    // the new name.
    if (text !== undefined) stores.json.put(text, id);
    return true;
  });
}

async function copyMedia({ media }: Stores, keys: Map<string, string>): Promise<void> {
  for (const [from, to] of keys) {
    // A missing record is skipped, so that one lost file doesn't prevent the copy.
    const record = await answerOf(media.get(from));
    if (record) media.put(record, to);
  }
}

async function copy(id: string, to: string): Promise<string | null> {
  return change(async (stores) => {
    const meta = await metaIn(stores, id);
    if (!meta) return null;
    const name = `${meta.name} (bản sao)`;
    const now = Date.now();
    // Maps each old media key to one of the copy: with `to` = "p2", "p1|m7" becomes "p2|m7". The
    // copy needs its own records, because removing a project deletes its media too.
    const keys = new Map(meta.media.map((key) => [key, `${to}|${key.slice(key.indexOf("|") + 1)}`]));
    const msize = Object.fromEntries([...keys].map(([old, key]) => [key, meta.msize?.[old] ?? 0]));
    // A file without a signature stays without one, whereas a missing size becomes 0 above.
    const signed = [...keys].filter(([old]) => meta.msig?.[old] !== undefined);
    const msig = Object.fromEntries(signed.map(([old, key]) => [key, meta.msig![old]]));
    const own = {
      id: to,
      name,
      created: now,
      modified: now,
      media: [...keys.values()],
      msize,
      msig,
      stamp: newStamp(),
    };
    const text = withName(await answerOf(stores.json.get(id)), name);
    const pack: Blob | undefined = await answerOf(stores.pkg.get(id));
    await copyMedia(stores, keys);
    if (text !== undefined) stores.json.put(text, to);
    if (pack) stores.pkg.put(pack, to);
    // `own` comes last and replaces what must differ in the copy; the thumbnail, duration and
    // other fields are inherited.
    stores.meta.put({ ...meta, ...own } satisfies LibraryProjectMeta, to);
    return to;
  });
}

async function remove(id: string): Promise<boolean> {
  return change(async (stores) => {
    const meta = await metaIn(stores, id);
    if (!meta) return false;
    for (const store of [stores.meta, stores.json, stores.pkg]) store.delete(id);
    // The media keys are known only from the metadata, which is therefore read before it is
    // deleted.
    for (const key of meta.media) stores.media.delete(key);
    return true;
  });
}

/**
 * Turns a failure into the given result after logging it. `takeIn` doesn't use this, so its errors
 * reach the caller.
 */
const quietly = <T>(work: Promise<T>, otherwise: T): Promise<T> =>
  work.catch((error) => {
    console.warn("[Thư viện dự án]", error);
    return otherwise;
  });

export const managing = {
  async takeIn(blob, known) {
    const now = Date.now();
    // Values in `known` replace the defaults before them, but not the size, media and kind after
    // them, which have to match the stored package.
    const meta: LibraryProjectMeta = {
      id: newProjectId(),
      name: "Dự án",
      created: known.modified ?? now,
      modified: now,
      duration: 0,
      layers: 0,
      thumb: null,
      ver: "",
      ...known,
      size: blob.size,
      media: [],
      kind: "pkg",
    };
    await change(async (stores) => {
      // A project with this id stays untouched, so taking in the same one twice neither overwrites
      // nor duplicates it.
      if (await metaIn(stores, meta.id)) return;
      stores.pkg.put(blob, meta.id);
      stores.meta.put(meta, meta.id);
    });
  },

  async rename(id, given) {
    const name = given.trim();
    if (!name) return false;
    return id === Projects.current ? renameOpen(name) : quietly(renameStored(id, name), false);
  },

  duplicate: (id) =>
    inTurn(async () => {
      // The copy is made from stored data, so changes to the open project have to be stored first.
      await Projects.save();
      return quietly(copy(id, newProjectId()), null);
    }),

  remove: (id) =>
    inTurn(async () => {
      // A save that is under way would bring the project back.
      const removed = await exchange(() =>
        quietly(
          saved().then(() => remove(id)),
          false,
        ),
      );
      // Runs only after a successful removal; if that failed, the project stays open.
      if (removed && id === Projects.current) await startEmpty();
      if (removed) App.emit("projects:removed", { id });
      return removed;
    }),
} satisfies Partial<ProjectsApi>;
