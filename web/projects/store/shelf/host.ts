import type { HostLibrary } from "../../../../main/bridge-types";
import { mayRead } from "../../../engine/exchange";
import { containers, currentFile } from "../../../engine/media/moved";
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

/**
 * Reads a part of a media file. If a save has replaced the project file that contains the medium, reads the part from the
 * new one.
 */
async function readPart(file: Blob, start: number): Promise<ArrayBuffer> {
  const read = (source: Blob) => source.slice(start, start + PART_BYTES).arrayBuffer();
  await mayRead();
  return read(file).catch(async () => {
    await mayRead();
    return read(currentFile(file));
  });
}

/**
 * Copies media from a project file in parts. The project file is only open while a part is read, so a save can replace it
 * in between.
 */
async function sendInParts(
  library: HostLibrary,
  id: string,
  records: readonly LibraryMediaRecord[],
): Promise<void> {
  const files = records.map(({ asset: name, blob: { size } }) => ({ name, size }));
  const parts = records.flatMap(({ blob }) =>
    Array.from({ length: Math.ceil(blob.size / PART_BYTES) }, (_, i) => ({ blob, start: i * PART_BYTES })),
  );
  for (const [i, { blob, start }] of parts.entries()) {
    const bytes = await readPart(blob, start);
    await library.writePart(id, { files, isFirst: i === 0, isLast: i === parts.length - 1 }, bytes);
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
      const records = [...files.values()];
      if (!records.some(({ blob }) => containers.get(blob)?.file)) {
        await library.write(id, {}, new Map(records.map(({ asset, blob }) => [asset, blob])));
        return;
      }
      try {
        await sendInParts(library, id, records);
      } catch (error) {
        // The parts that have arrived would take up the space that the next attempt needs.
        await library.giveUpParts().catch(() => {});
        throw error;
      }
    },

    async storage() {
      const { free } = await library.room();
      const usage = (await this.list()).reduce((sum, { size }) => sum + size, 0);
      return { usage, quota: usage + free, persisted: true, free };
    },
  };
}
