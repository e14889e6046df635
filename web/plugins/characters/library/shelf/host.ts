import type { HostLibrary } from "../../../../../main/bridge-types";
import type { Shelf } from "./api";

const RECORD = "item.json";

/** What the host keeps of an item for us: its id, its name, and the types of its files by their keys. */
interface Note {
  id: string;
  /** Earlier versions didn't note it. */
  name?: string;
  types: Record<string, string>;
}

/** Items of foreign files may be called anything; the host takes letters and digits. */
function hostId(id: string): string {
  if (/^[a-z0-9]{1,60}$/.test(id)) return id;
  const bytes = new TextEncoder().encode(id);
  return `x${[...bytes.slice(0, 30)].map((byte) => byte.toString(16).padStart(2, "0")).join("")}`;
}

const nameOf = (key: string): string => `file/${key}`;

/** Files of the desktop window's host: a browser may throw its own storage away when the disk runs full. */
export function hostShelf(library: HostLibrary): Shelf {
  /** Which stored file each blob is: it need not be written again. */
  const stored = new WeakMap<Blob, string>();
  return {
    ids: async () => ((await library.list()) as Note[]).flatMap((note) => note?.id ?? []),
    labelOf: async (id) => ((await library.note(hostId(id))) as Note | undefined)?.name,

    async get(id) {
      const note = (await library.note(hostId(id))) as Note | undefined;
      if (!note) return undefined;
      const keys = Object.keys(note.types ?? {});
      const files = await library.files(hostId(id), [RECORD, ...keys.map(nameOf)]);
      const blobs: Record<string, Blob> = {};
      for (const key of keys) {
        const file = files[nameOf(key)];
        if (!file) continue;
        blobs[key] = file.slice(0, file.size, note.types[key]);
        stored.set(blobs[key], `${id}/${key}`);
      }
      // Without its record the item is as damaged as with half of it.
      return { ...JSON.parse((await files[RECORD]?.text()) ?? ""), blobs };
    },

    async put({ blobs, ...record }) {
      const { id, name } = record;
      const all = Object.entries(blobs);
      const isThere = ([key, blob]: [string, Blob]) => stored.get(blob) === `${id}/${key}`;
      const fresh = all.filter((one) => !isThere(one)).map(([key, blob]) => [nameOf(key), blob] as const);
      const keep = all.filter(isThere).map(([key]) => nameOf(key));
      const types = Object.fromEntries(all.map(([key, { type }]) => [key, type]));
      const writes = new Map([[RECORD, new Blob([JSON.stringify(record)])], ...fresh]);
      await library.write(hostId(id), { note: { id, name, types } satisfies Note, keep }, writes);
    },

    remove: (id) => library.remove(hostId(id)),
  };
}
