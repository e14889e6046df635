import type { ZipEntryRecord } from "./api";
import { crcOf } from "./build";

const LOCAL_SIZE = 30;
const LOCAL = 0x04034b50;
/** Flag of entries whose checksum and size are only in the directory. */
const DESCRIBED_LATER = 0x0008;

/** An entry of the directory at the end of an archive. */
export interface ListedEntry extends ZipEntryRecord {
  /** Length of the entry's name in bytes. */
  nameLength: number;
  /** Position of whatever follows in the archive: the next entry or the directory. */
  end: number;
}

/**
 * Finds where the content of an entry begins. The content follows the entry's own header, whose extra field may differ
 * from the one in the directory. Returns false if header and directory disagree, so that one of them is damaged.
 */
export function locateContent(entry: ListedEntry, view: DataView, at: number): boolean {
  if (at + LOCAL_SIZE + entry.nameLength > view.byteLength || view.getUint32(at, true) !== LOCAL)
    return false;
  if (view.getUint16(at + 8, true) !== entry.method) return false;
  const nameLength = view.getUint16(at + 26, true);
  entry.offset = entry.headerOffset + LOCAL_SIZE + nameLength + view.getUint16(at + 28, true);
  if (entry.offset + entry.size > entry.end) return false;
  const isSame = (from: number, value: number) => view.getUint32(at + from, true) === value;
  const hasOwnFigures = !(view.getUint16(at + 6, true) & DESCRIBED_LATER);
  if (hasOwnFigures && !(isSame(14, entry.crc) && isSame(18, entry.size))) return false;
  return nameLength === entry.nameLength && nameAt(view, at, nameLength) === entry.name;
}

const nameAt = (view: DataView, at: number, length: number): string =>
  new TextDecoder().decode(new Uint8Array(view.buffer, view.byteOffset + at + LOCAL_SIZE, length));

/**
 * Finds entries by the headers that precede their contents, without the directory. The search ends at the first damaged
 * header.
 */
export async function readWithoutDirectory(source: Blob): Promise<ZipEntryRecord[]> {
  const records: ZipEntryRecord[] = [];
  for (let at = 0; at + LOCAL_SIZE <= source.size; ) {
    const header = new DataView(await source.slice(at, at + LOCAL_SIZE).arrayBuffer());
    if (header.getUint32(0, true) !== LOCAL || header.getUint16(6, true) & DESCRIBED_LATER) break;
    const nameEnd = at + LOCAL_SIZE + header.getUint16(26, true);
    const entry: ZipEntryRecord = {
      name: await source.slice(at + LOCAL_SIZE, nameEnd).text(),
      method: header.getUint16(8, true),
      crc: header.getUint32(14, true),
      size: header.getUint32(18, true),
      headerOffset: at,
      offset: nameEnd + header.getUint16(28, true),
    };
    at = entry.offset + entry.size;
    if (at <= source.size) records.push(entry);
  }
  return records;
}

async function isWhole(source: Blob, { method, crc, offset, size }: ZipEntryRecord): Promise<boolean> {
  if (method !== 0 || offset + size > source.size) return false;
  return (await crcOf(source.slice(offset, offset + size))) === crc;
}

/**
 * An archive describes each entry twice, and one description may be damaged. Returns the one that fits the content.
 * Contents are only read if the descriptions differ, since contents may be long. If none fits, the first description is
 * returned: damaged content is better than none.
 */
async function bestOf(source: Blob, descriptions: readonly ZipEntryRecord[]): Promise<ZipEntryRecord> {
  const [first, ...others] = descriptions;
  const isSame = ({ method, offset, size, crc }: ZipEntryRecord) =>
    method === first!.method && offset === first!.offset && size === first!.size && crc === first!.crc;
  if (others.every(isSame)) return first!;
  for (const one of descriptions) if (await isWhole(source, one)) return one;
  return first!;
}

/**
 * Returns the entries of an archive whose directory is damaged or disagrees with the headers of the entries. An archive
 * describes each entry in both places, so that mostly one of the two descriptions still fits the content.
 *
 * `certain`: the entries on which both places agree.
 */
export async function repairEntries(
  source: Blob,
  listed: readonly ListedEntry[],
  certain: readonly ZipEntryRecord[],
): Promise<ZipEntryRecord[]> {
  const found = new Map(certain.map((entry) => [entry.name, entry]));
  // If the header of a file in the archive is damaged, the file's content is expected right behind the name in this
  // header. This program writes nothing between them.
  const guessed = listed.map((entry) => ({
    ...entry,
    offset: entry.headerOffset + LOCAL_SIZE + entry.nameLength,
  }));
  const doubtful = [...listed, ...guessed, ...(await readWithoutDirectory(source))].filter(
    ({ name, method, offset, size }) =>
      !found.has(name) && offset && (method !== 0 || offset + size <= source.size),
  );
  for (const { name } of doubtful) {
    if (!found.has(name)) {
      const descriptions = doubtful.filter((entry) => entry.name === name);
      found.set(name, await bestOf(source, descriptions));
    }
  }
  return [...found.values()].sort((a, b) => a.headerOffset - b.headerOffset);
}
