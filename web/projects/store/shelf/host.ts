import type { HostLibrary } from "../../../../main/bridge-types";
import { readPart } from "../../../engine/decode/input";
import type { LibraryMediaRecord, LibraryProjectMeta } from "../api";
import { mediaIdOf } from "../store";
import { fileOf } from "../text/beside";
import type { ProjectStorage } from "./api";

/**
 * What the desktop program stores for each project besides its files: the project's description, and the MIME types
 * of the files by file name.
 */
interface StoredInfo {
  meta: LibraryProjectMeta;
  types: Record<string, string>;
}

const DOCUMENT = "project.json";
const PACKAGE = "package.kivrel";

/** Returns the name of a media file in the project's folder. It is the same as in a project package. */
function nameOf(meta: LibraryProjectMeta | undefined, key: string): string {
  const own = mediaIdOf(key);
  return meta?.assets?.[own] ?? own;
}

const PART_BYTES = 16 * 1_048_576;

/** Copies a long file. A save may replace the source between two parts, and the copying goes on in the new file. */
async function sendInParts(
  library: HostLibrary,
  id: string,
  { asset: name, blob }: LibraryMediaRecord,
): Promise<void> {
  const { size } = blob;
  const read = (start: number) => {
    const bytes = readPart(blob, start, start + PART_BYTES);
    // Sending the part before this one may fail. Nobody waits for these bytes then.
    bytes.catch(() => {});
    return bytes;
  };
  let next = read(0);
  for (let start = 0; start === 0 || start < size; start += PART_BYTES) {
    const bytes = await next;
    const isLast = start + PART_BYTES >= size;
    if (!isLast) next = read(start + PART_BYTES);
    await library.writePart(id, { name, size, start, isLast }, bytes);
  }
}

/**
 * Stores the project library on the disk, through the desktop program. Each project is a folder with its document and
 * its media files. `library.note` reads the project's description from this folder.
 */
export function fileStorage(library: HostLibrary): ProjectStorage {
  const note = (id: string) => library.note(id) as Promise<StoredInfo | undefined>;
  const file = async (id: string, name: string) => (await library.files(id, [name]))[name];
  return {
    list: async () => ((await library.list()) as StoredInfo[]).flatMap((note) => note?.meta ?? []),
    damaged: async () => (await library.damaged?.()) ?? [],
    get: async (id) => (await note(id))?.meta,
    text: async (id) => (await file(id, DOCUMENT))?.text(),
    pack: (id) => file(id, PACKAGE),

    async files(id, keys) {
      const found = await note(id);
      const names = new Map(keys.map((key) => [key, nameOf(found?.meta, key)]));
      const files = keys.length ? await library.files(id, [...names.values()]) : {};
      const records = new Map<string, LibraryMediaRecord>();
      for (const [key, asset] of names) {
        const blob = files[asset];
        if (blob) records.set(key, { blob, asset, mime: found?.types[asset] ?? "", size: blob.size });
      }
      return records;
    },

    prepare: fileOf,

    async change(id, decide) {
      const found = await note(id);
      const change = decide(found?.meta);
      if (!change) return false;
      const { meta, text, pack, files = new Map<string, LibraryMediaRecord>() } = change;
      if (!meta) return library.remove(id);
      const writes = new Map([...files.values()].map(({ asset, blob }) => [asset, blob]));
      if (typeof text === "string") writes.set(DOCUMENT, new Blob([text]));
      else if (text) writes.set(DOCUMENT, await fileOf(text));
      if (pack) writes.set(PACKAGE, pack);
      const names = meta.media.map((key) => nameOf(meta, key));
      const fixed = meta.kind === "pkg" ? [PACKAGE] : [DOCUMENT];
      const keep = [...fixed, ...names].filter((name) => !writes.has(name));
      const changed = [...files.values()].map(({ asset, mime }) => [asset, mime]);
      const types = { ...found?.types, ...Object.fromEntries(changed) };
      const known = Object.entries(types).filter(([name]) => names.includes(name));
      return library.write(id, { note: { meta, types: Object.fromEntries(known) }, keep }, writes);
    },

    async add(id, files) {
      const [first, ...others] = [...files.values()];
      if (first && !others.length) return sendInParts(library, id, first);
      // Read small files first. No file may be open while they are sent, because a save may want to replace it.
      const contents = [...files.values()].map(async ({ asset, blob }) => {
        return [asset, new Blob([await readPart(blob, 0, blob.size)])] as const;
      });
      await library.write(id, {}, new Map(await Promise.all(contents)));
    },

    async storage() {
      const { free } = await library.room();
      const usage = (await this.list()).reduce((sum, { size }) => sum + size, 0);
      return { usage, quota: usage + free, persisted: true, free };
    },
  };
}
