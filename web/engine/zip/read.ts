import { noteStep } from "../../core/movement";
import type { ZipEntryRecord, ZipReader } from "./api";
import { crcOf } from "./build";
import { type ListedEntry, locateContent, repairEntries } from "./repair";

const END_SIZE = 22;
const LOCAL_SIZE = 30;
const CENTRAL_SIZE = 46;
const CENTRAL = 0x02014b50;
const MAX_COMMENT = 65_535;
const READS_AT_ONCE = 64;
/** Each file in an archive has a header. Headers that lie within this many bytes are read together. */
const GROUP_BYTES = 65_536;

async function viewOf(source: Blob, from: number, to: number): Promise<DataView> {
  const bytes = await source.slice(from, to).arrayBuffer();
  noteStep();
  return new DataView(bytes);
}

/**
 * Reads the record at the end of the archive, which tells where the directory is. An archive comment may follow the
 * record.
 */
async function findEnd(source: Blob): Promise<{ count: number; size: number; offset: number }> {
  if (source.size < END_SIZE) throw new Error("Tệp quá nhỏ, không phải gói .svl");
  const tail = await viewOf(source, Math.max(0, source.size - END_SIZE - MAX_COMMENT), source.size);
  let at = tail.byteLength - END_SIZE;
  while (at >= 0 && tail.getUint32(at, true) !== 0x06054b50) at--;
  if (at < 0) throw new Error("Không tìm thấy mục lục ZIP (tệp hỏng hoặc không phải .svl)");
  const offset = tail.getUint32(at + 16, true);
  if (offset === 0xffffffff) throw new Error("ZIP64 không được hỗ trợ");
  return { count: tail.getUint16(at + 10, true), size: tail.getUint32(at + 12, true), offset };
}

/**
 * Reads the list of entries at the end of an archive. `isComplete` is false if the list ends before its last entry or
 * contains more than it should.
 */
function readCentral(view: DataView, count: number): { listed: ListedEntry[]; isComplete: boolean } {
  const listed: ListedEntry[] = [];
  const utf8 = new TextDecoder();
  let at = 0;
  while (listed.length < count && at + CENTRAL_SIZE <= view.byteLength) {
    if (view.getUint32(at, true) !== CENTRAL) break;
    const nameLength = view.getUint16(at + 28, true);
    if (at + CENTRAL_SIZE + nameLength > view.byteLength) break;
    listed.push({
      name: utf8.decode(new Uint8Array(view.buffer, at + CENTRAL_SIZE, nameLength)),
      nameLength,
      method: view.getUint16(at + 10, true),
      crc: view.getUint32(at + 16, true),
      size: view.getUint32(at + 20, true),
      headerOffset: view.getUint32(at + 42, true),
      offset: 0,
      end: 0,
    });
    at += CENTRAL_SIZE + nameLength + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
  }
  return { listed, isComplete: listed.length === count && at === view.byteLength };
}

/**
 * Groups the entries of an archive so that the headers of each group lie close together. The headers of a group are
 * then read at once. Thousands of single reads would be slow.
 */
function groupByPosition(records: readonly ListedEntry[]): ListedEntry[][] {
  const groups: ListedEntry[][] = [];
  let end = Number.NEGATIVE_INFINITY;
  for (const entry of [...records].sort((a, b) => a.headerOffset - b.headerOffset)) {
    if (entry.headerOffset + LOCAL_SIZE <= end) {
      groups.at(-1)!.push(entry);
      continue;
    }
    end = entry.headerOffset + GROUP_BYTES;
    groups.push([entry]);
  }
  return groups;
}

/**
 * Reads the headers of several archive entries at once. Returns only the entries that are neither damaged nor cut
 * off.
 */
async function readGroup(source: Blob, group: readonly ListedEntry[]): Promise<ListedEntry[]> {
  const from = group[0]!.headerOffset;
  const last = group.at(-1)!;
  const view = await viewOf(source, from, last.headerOffset + LOCAL_SIZE + last.nameLength);
  return group.filter((entry) => locateContent(entry, view, entry.headerOffset - from));
}

async function readDirectory(source: Blob): Promise<ReturnType<typeof readCentral>> {
  const { offset, size, count } = await findEnd(source);
  const directory = readCentral(await viewOf(source, offset, offset + size), count);
  let end = Math.min(offset, source.size);
  for (const entry of [...directory.listed].sort((a, b) => b.headerOffset - a.headerOffset)) {
    entry.end = end;
    end = entry.headerOffset;
  }
  return directory;
}

/**
 * `listed` are the files that the archive lists in the directory at its end. Returns those whose own headers agree with
 * this list.
 */
async function readHeaders(source: Blob, listed: readonly ListedEntry[]): Promise<ListedEntry[]> {
  const groups = groupByPosition(listed);
  const confirmed = new Set<ListedEntry>();
  for (let at = 0; at < groups.length; at += READS_AT_ONCE) {
    const some = groups.slice(at, at + READS_AT_ONCE).map((group) => readGroup(source, group));
    for (const found of await Promise.all(some)) for (const entry of found) confirmed.add(entry);
  }
  return listed.filter((entry) => confirmed.has(entry));
}

function reader(source: Blob, records: ZipEntryRecord[]): ZipReader {
  const entries = new Map(records.map((entry) => [entry.name, entry]));
  const blob = (name: string, type = ""): Blob => {
    const entry = entries.get(name);
    if (!entry) throw new Error(`Gói thiếu mục: ${name}`);
    if (entry.method !== 0) {
      throw new Error(`Mục "${name}" được nén — chỉ hỗ trợ gói .svl do ứng dụng này tạo`);
    }
    return source.slice(entry.offset, entry.offset + entry.size, type);
  };
  return {
    entries,
    names: records.map((entry) => entry.name),
    has: (name) => entries.has(name),
    blob,
    bytes: (name) =>
      blob(name)
        .arrayBuffer()
        .then((buffer) => new Uint8Array(buffer)),
    text: (name) => blob(name).text(),
    intact: async (name) => {
      const known = entries.get(name)?.crc;
      return !known || (await crcOf(blob(name))) === known;
    },
  };
}

export async function read(source: Blob): Promise<ZipReader> {
  let fault: unknown = new Error("Mục lục ZIP bị hỏng");
  const { listed, isComplete } = await readDirectory(source).catch((error) => {
    fault = error;
    return { listed: [], isComplete: false };
  });
  const confirmed = await readHeaders(source, listed);
  if (isComplete && confirmed.length === listed.length) return reader(source, confirmed);
  const records = await repairEntries(source, listed, confirmed);
  if (!records.length) throw fault;
  return reader(source, records);
}
