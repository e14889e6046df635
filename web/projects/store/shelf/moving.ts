import type { LibraryProjectMeta } from "../api";
import type { Shelf } from "./api";

/**
 * Moves projects of earlier versions from the browser's storage into files, one by one. Projects that don't fit on
 * the disk yet can still be opened and deleted in the old place.
 */
export function withOld(shelf: Shelf, old: Shelf): Shelf & { moveAll(): Promise<void> } {
  let known: Promise<Map<string, LibraryProjectMeta>> | undefined;
  const moves = new Map<string, Promise<void>>();

  /**
   * Returns the projects that haven't been moved from the browser's storage into files yet. After a failure the next
   * call tries again: a full disk keeps the browser from reading its own storage.
   */
  function notMoved(): Promise<Map<string, LibraryProjectMeta>> {
    known ??= old.list().then((all) => new Map(all.map((meta) => [meta.id, meta])));
    known.catch(() => {
      known = undefined;
    });
    return known;
  }

  const isOld = async (id: string) => (await notMoved().catch(() => undefined))?.has(id) ?? false;
  const holder = async (id: string) => ((await isOld(id)) ? old : shelf);

  async function removeOld(id: string): Promise<void> {
    await old.change(id, () => ({ meta: null }));
    (await notMoved()).delete(id);
  }

  async function move(id: string): Promise<void> {
    const meta = await old.get(id);
    if (meta) {
      const [text, pack, files] = await Promise.all([old.text(id), old.pack(id), old.files(id, meta.media)]);
      await shelf.change(id, (found) => (found ? null : { meta, text, pack, files }));
    }
    await removeOld(id);
  }

  function moveOnce(id: string): Promise<void> {
    const moving = moves.get(id) ?? move(id).finally(() => moves.delete(id));
    moves.set(id, moving);
    return moving;
  }

  return {
    async list() {
      const moved = await shelf.list();
      const ids = new Set(moved.map(({ id }) => id));
      return [...moved, ...[...(await notMoved()).values()].filter(({ id }) => !ids.has(id))];
    },
    damaged: async () => (await shelf.damaged?.()) ?? [],
    get: async (id) => (await holder(id)).get(id),
    text: async (id) => (await holder(id)).text(id),
    pack: async (id) => (await holder(id)).pack(id),
    files: async (id, keys) => (await holder(id)).files(id, keys),

    prepare: async (text) => shelf.prepare?.(text),

    async change(id, decide) {
      if (await isOld(id)) {
        // If the project is to be deleted (`meta` is null), delete it directly in the browser's storage. Moving it
        // into files first would need free disk space, which the user may want to gain by deleting.
        if (decide(await old.get(id))?.meta === null) {
          await removeOld(id);
          return true;
        }
        await moveOnce(id);
      }
      return shelf.change(id, decide);
    },

    add: (id, files, signal) => shelf.add(id, files, signal),
    storage: () => shelf.storage(),

    async moveAll() {
      for (const id of [...(await notMoved()).keys()]) await moveOnce(id);
    },
  };
}
