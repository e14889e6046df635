import type { LibraryProjectMeta } from "../api";
import type { ProjectStorage } from "./api";

/**
 * Earlier versions stored projects in the browser's database, and the present version stores them in files. Returns a
 * storage that gives access to the projects in both places. `moveAll` moves all old projects into files. Projects
 * that don't fit on the disk stay in the browser's database, where they can still be opened and deleted.
 */
export function withOldStorage(
  fileStorage: ProjectStorage,
  browserStorage: ProjectStorage,
): ProjectStorage & { moveAll(): Promise<void> } {
  let known: Promise<Map<string, LibraryProjectMeta>> | undefined;
  const moves = new Map<string, Promise<void>>();

  /**
   * Returns the projects that are still in the browser's database and not in files. Reading this database can fail,
   * for example if the disk is full. The next call then tries again.
   */
  function notMoved(): Promise<Map<string, LibraryProjectMeta>> {
    known ??= browserStorage.list().then((all) => new Map(all.map((meta) => [meta.id, meta])));
    known.catch(() => {
      known = undefined;
    });
    return known;
  }

  const isOld = async (id: string) => (await notMoved().catch(() => undefined))?.has(id) ?? false;
  const holder = async (id: string) => ((await isOld(id)) ? browserStorage : fileStorage);

  async function removeOld(id: string): Promise<void> {
    await browserStorage.change(id, () => ({ meta: null }));
    (await notMoved()).delete(id);
  }

  async function move(id: string): Promise<void> {
    const meta = await browserStorage.get(id);
    if (meta) {
      const [text, pack, files] = await Promise.all([
        browserStorage.text(id),
        browserStorage.pack(id),
        browserStorage.files(id, meta.media),
      ]);
      await fileStorage.change(id, (found) => (found ? null : { meta, text, pack, files }));
    }
    await removeOld(id);
  }

  function moveOnce(id: string): Promise<void> {
    const moving = moves.get(id) ?? move(id).finally(() => moves.delete(id));
    moves.set(id, moving);
    return moving;
  }

  async function listAll(): Promise<LibraryProjectMeta[]> {
    const moved = await fileStorage.list();
    const ids = new Set(moved.map(({ id }) => id));
    return [...moved, ...[...(await notMoved()).values()].filter(({ id }) => !ids.has(id))];
  }

  return {
    listAll,
    // Browsers can't open their database on a full disk. The projects in files can still be read.
    list: () =>
      listAll().catch(async (error) => {
        const moved = await fileStorage.list();
        if (!moved.length) throw error;
        return moved;
      }),
    damaged: async () => (await fileStorage.damaged?.()) ?? [],
    get: async (id) => (await holder(id)).get(id),
    text: async (id) => (await holder(id)).text(id),
    pack: async (id) => (await holder(id)).pack(id),
    files: async (id, keys) => (await holder(id)).files(id, keys),

    prepare: async (text) => fileStorage.prepare?.(text),

    async change(id, decide) {
      if (await isOld(id)) {
        // `decide` returns null as `meta` to delete the project. Delete an old project directly in the browser's
        // database. Moving it into files first would need free disk space, which the user may want to gain by
        // deleting.
        if (decide(await browserStorage.get(id))?.meta === null) {
          await removeOld(id);
          return true;
        }
        await moveOnce(id);
      }
      return fileStorage.change(id, decide);
    },

    add: (id, files) => fileStorage.add(id, files),
    storage: () => fileStorage.storage(),

    async moveAll() {
      for (const id of [...(await notMoved()).keys()]) await moveOnce(id);
    },
  };
}
