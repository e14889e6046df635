import type { ZipEntryRecord, ZipReader } from "./api";
import { crcOf } from "./build";

const END_SIZE = 22;
const LOCAL_SIZE = 30;
const LOCAL = 0x04034b50;
const MAX_COMMENT = 65_535;
const READS_AT_ONCE = 64;
/** Entry headers that are at most this many bytes apart are read together. */
const GROUP_BYTES = 65_536;

async function viewOf(source: Blob, from: number, to: number): Promise<DataView> {
  return new DataView(await source.slice(from, to).arrayBuffer());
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

function readCentral(view: DataView, count: number): ZipEntryRecord[] {
  const records: ZipEntryRecord[] = [];
  const utf8 = new TextDecoder();
  for (let at = 0; records.length < count; ) {
    if (view.getUint32(at, true) !== 0x02014b50) throw new Error("Mục lục ZIP bị hỏng");
    const nameLength = view.getUint16(at + 28, true);
    records.push({
      name: utf8.decode(new Uint8Array(view.buffer, at + 46, nameLength)),
      method: view.getUint16(at + 10, true),
      crc: view.getUint32(at + 16, true),
      size: view.getUint32(at + 20, true),
      headerOffset: view.getUint32(at + 42, true),
      offset: 0,
    });
    at += 46 + nameLength + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
  }
  return records;
}

/**
 * Sets where the content of an entry begins. The content follows the entry's own header, whose extra field may differ
 * from the one in the directory. Returns false if the header is damaged, or if the archive ends before the content
 * does.
 */
function locateContent(source: Blob, entry: ZipEntryRecord, view: DataView, at: number): boolean {
  if (at + LOCAL_SIZE > view.byteLength || view.getUint32(at, true) !== LOCAL) return false;
  const lengths = view.getUint16(at + 26, true) + view.getUint16(at + 28, true);
  entry.offset = entry.headerOffset + LOCAL_SIZE + lengths;
  return entry.method !== 0 || entry.offset + entry.size <= source.size;
}

/**
 * Groups the entries of an archive so that the headers of each group lie close together. The headers of a group are
 * then read at once. Thousands of single reads would be slow.
 */
function groupByPosition(records: readonly ZipEntryRecord[]): ZipEntryRecord[][] {
  const groups: ZipEntryRecord[][] = [];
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
async function readGroup(source: Blob, group: readonly ZipEntryRecord[]): Promise<ZipEntryRecord[]> {
  const from = group[0]!.headerOffset;
  const view = await viewOf(source, from, group.at(-1)!.headerOffset + LOCAL_SIZE);
  return group.filter((entry) => locateContent(source, entry, view, entry.headerOffset - from));
}

async function readDirectory(source: Blob): Promise<ZipEntryRecord[]> {
  const end = await findEnd(source);
  const central = await viewOf(source, end.offset, end.offset + end.size);
  const records = readCentral(central, end.count);
  const groups = groupByPosition(records);
  const complete = new Set<ZipEntryRecord>();
  for (let at = 0; at < groups.length; at += READS_AT_ONCE) {
    const some = groups.slice(at, at + READS_AT_ONCE).map((group) => readGroup(source, group));
    for (const found of await Promise.all(some)) for (const entry of found) complete.add(entry);
  }
  return records.filter((entry) => complete.has(entry));
}

/**
 * Finds the entries of an archive whose end was cut off. The directory is missing then, but the entries are stored
 * one after another.
 */
async function readWithoutDirectory(source: Blob): Promise<ZipEntryRecord[]> {
  const records: ZipEntryRecord[] = [];
  for (let at = 0; at + LOCAL_SIZE <= source.size; ) {
    const header = await viewOf(source, at, at + LOCAL_SIZE);
    if (header.getUint32(0, true) !== LOCAL) break;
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
  try {
    return reader(source, await readDirectory(source));
  } catch (error) {
    const records = await readWithoutDirectory(source);
    if (!records.length) throw error;
    return reader(source, records);
  }
}
