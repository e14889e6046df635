import type { HostLibrary } from "../../../../../main/bridge-types";
import type { LibraryStorage } from "./api";

const RECORD = "item.json";

/** Short record that the desktop program stores with each character or medium of the user's library. */
interface Note {
  id: string;
  /** Name of the character or medium. It is missing if an earlier version of the program stored the record. */
  name?: string;
  /** MIME type of each stored file, such as a picture, by the file's key. */
  types: Record<string, string>;
}

/**
 * Converts an item's id to the form that the desktop program accepts: lower-case letters and digits. Ids from
 * imported files may contain anything.
 */
function hostId(id: string): string {
  if (/^[a-z0-9]{1,60}$/.test(id)) return id;
  const bytes = new TextEncoder().encode(id);
  return `x${[...bytes.slice(0, 30)].map((byte) => byte.toString(16).padStart(2, "0")).join("")}`;
}

const nameOf = (key: string): string => `file/${key}`;

/**
 * Stores the user's library of characters and media as files, with the help of the desktop program. Files are safer
 * than the browser's storage, which may be deleted when the disk is full.
 */
export function hostStorage(library: HostLibrary): LibraryStorage {
  /** The blobs that are already stored, with their storage paths. They needn't be written again. */
  const stored = new WeakMap<Blob, string>();
  return {
    /**
     * A `Note` is the short record of a character or medium, without its files. `library.list` returns the notes of all
     * items, and `library.note` that of one item.
     */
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
      // If the item's record is missing, parsing the empty text throws an error, like any other damage to the item.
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
