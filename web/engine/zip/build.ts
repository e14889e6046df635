import { noteStep } from "../../core/movement";
import { yieldToPage } from "../../core/turns";
import type { ZipBuildOptions, ZipBuildResult, ZipEntryInfo, ZipItem } from "./api";
import { Zip } from "./api";

const READ_BYTES = 4 * 1024 * 1024;
const MAX_ITEMS = 65_000;
/**
 * Maximum size of an archive and of each file in it, in bytes. This is slightly less than 4 GB, because archives
 * store sizes as 32-bit numbers.
 */
const MAX_SIZE = 4_294_966_271;
const TOO_LARGE = "Gói .svl lớn hơn 4 GB, không hỗ trợ";
const UTF8_NAMES = 0x0800;
const VERSION = 20;

/** Returns a record of little-endian numbers, each given with its width in bytes. */
function record(...fields: [width: 2 | 4, value: number][]): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(fields.reduce((sum, [width]) => sum + width, 0));
  const view = new DataView(bytes.buffer);
  let at = 0;
  for (const [width, value] of fields) {
    if (width === 2) view.setUint16(at, value, true);
    else view.setUint32(at, value, true);
    at += width;
  }
  return bytes;
}

function dosStamp(now: Date): [time: number, date: number] {
  const time = now.getHours() * 2048 + now.getMinutes() * 32 + (now.getSeconds() >> 1);
  const date = (now.getFullYear() - 1980) * 512 + (now.getMonth() + 1) * 32 + now.getDate();
  return [time & 0xffff, date & 0xffff];
}

const contentOf = ({ blob, bytes, text }: ZipItem): Blob => blob ?? new Blob([bytes ?? text ?? ""]);

export async function crcOf(content: Blob, onRange?: (read: number) => void): Promise<number> {
  let crc = 0;
  for (let at = 0; at < content.size; at += READ_BYTES) {
    const end = Math.min(at + READ_BYTES, content.size);
    crc = Zip.crcUpdate(crc, new Uint8Array(await content.slice(at, end).arrayBuffer()));
    onRange?.(end);
    noteStep();
    await yieldToPage();
  }
  return crc;
}

function checkCount({ length }: readonly unknown[]): void {
  if (length > MAX_ITEMS) throw new Error(`Quá nhiều mục trong gói (${length})`);
}

export function check(contents: readonly { name: string; size: number }[]): void {
  checkCount(contents);
  const large = contents.find(({ size }) => size > MAX_SIZE);
  if (large) throw new Error(`Tệp "${large.name}" lớn hơn 4 GB, gói .svl không hỗ trợ`);
  if (contents.reduce((sum, { size }) => sum + size, 0) > MAX_SIZE) throw new Error(TOO_LARGE);
}

interface EntryFacts {
  crc: number;
  size: number;
  nameLength: number;
  stamp: ReturnType<typeof dosStamp>;
  /** Position of the entry's header in the archive, in bytes. */
  offset: number;
}

/** Returns the header that precedes an entry, and the entry's record in the directory at the archive's end. */
function headers({ crc, size, nameLength, stamp: [time, date], offset }: EntryFacts) {
  /**
   * An archive describes each file twice: in a header before the file's content, and in the directory at the end of
   * the archive. These fields are part of both descriptions.
   */
  const common: [2 | 4, number][] = [
    [2, VERSION],
    [2, UTF8_NAMES],
    [2, 0],
    [2, time],
    [2, date],
    [4, crc],
    [4, size],
    [4, size],
    [2, nameLength],
    [2, 0],
  ];
  const rest: [2 | 4, number][] = [
    [2, 0],
    [2, 0],
    [2, 0],
    [4, 0],
    [4, offset],
  ];
  return {
    local: record([4, 0x04034b50], ...common),
    listed: record([4, 0x02014b50], [2, VERSION], ...common, ...rest),
  };
}

function endRecord(count: number, listSize: number, listStart: number): Uint8Array<ArrayBuffer> {
  return record(
    [4, 0x06054b50],
    [2, 0],
    [2, 0],
    [2, count],
    [2, count],
    [4, listSize],
    [4, listStart],
    [2, 0],
  );
}

export async function build(
  items: readonly ZipItem[],
  { onProgress }: ZipBuildOptions = {},
): Promise<ZipBuildResult> {
  checkCount(items);
  const contents = items.map(contentOf);
  // The sizes are checked before the contents are read, which can take minutes.
  Zip.check(contents.map(({ size }, i) => ({ name: items[i].name, size })));
  const total = contents.reduce((sum, content) => sum + content.size, 0) || 1;
  const stamp = dosStamp(new Date());
  const parts: BlobPart[] = [];
  const central: Uint8Array<ArrayBuffer>[] = [];
  const entries: ZipEntryInfo[] = [];
  let done = 0;
  let offset = 0;

  for (const [i, content] of contents.entries()) {
    const { name } = items[i];
    const { size } = content;
    const crc = items[i].crc ?? (await crcOf(content, (read) => onProgress?.((done + read) / total, name)));
    done += size;
    const nameBytes = new TextEncoder().encode(name);
    const { local, listed } = headers({ crc, size, nameLength: nameBytes.length, stamp, offset });
    parts.push(local, nameBytes, content);
    central.push(listed, nameBytes);
    const start = offset + 30 + nameBytes.length;
    entries.push({ name, offset: start, size, crc });
    offset = start + size;
    await yieldToPage();
  }

  const centralSize = central.reduce((sum, part) => sum + part.length, 0);
  if (offset + centralSize > MAX_SIZE) throw new Error(TOO_LARGE);
  const end = endRecord(items.length, centralSize, offset);
  return { blob: new Blob([...parts, ...central, end], { type: "application/octet-stream" }), entries };
}
