import { onDisk } from "../../core/on-disk";
import { type Box, boxes, child, fileBoxes, size64, text4 } from "../../engine/mp4/boxes";
import type { MovPcmApi, SoundPieces } from "./api";
import { FRAME_BYTES, pcmOf, soundTrack } from "./mov-track";

type Bytes = Uint8Array<ArrayBuffer>;

const MAX_BOXES = 1000;
const MAX_FILE_BYTES = 2 ** 32 - 1;
const TYPE_BOX_BYTES = 20;
const DEFAULT_RATE = 48_000;

const viewOf = (data: Bytes): DataView<ArrayBuffer> =>
  new DataView(data.buffer, data.byteOffset, data.length);

/** A parsed MP4 file: the content of its index (`moov`), and the positions of the other boxes. */
interface Film {
  moov: Bytes;
  rest: Box[];
}

async function readFilm(file: Blob): Promise<Film> {
  let moov: Bytes | null = null;
  const rest: Box[] = [];
  for await (const box of fileBoxes(file, MAX_BOXES)) {
    if (box.end > file.size) break;
    if (box.type === "moov") moov = new Uint8Array(await file.slice(box.body, box.end).arrayBuffer());
    else if (box.type !== "ftyp") rest.push(box);
  }
  if (!moov) throw new Error("MP4 không có moov");
  return { moov, rest };
}

/**
 * Copies the tracks and other boxes from the index of an MP4 file, for the index of a new file. With `withoutSound`,
 * sound tracks are left out. `lastId` is the highest id of the copied tracks.
 */
function keptParts(moov: Bytes, withoutSound: boolean): { body: Bytes; lastId: number } {
  const view = viewOf(moov);
  let lastId = 0;
  const kept = boxes(view, 0, moov.length).filter((box) => {
    if (box.type !== "trak") return true;
    const handler = child(view, box, "mdia", "hdlr");
    if (withoutSound && handler && text4(view, handler.body + 8) === "soun") return false;
    const header = child(view, box, "tkhd");
    if (header)
      lastId = Math.max(lastId, view.getUint32(header.body + (view.getUint8(header.body) ? 20 : 12)));
    return true;
  });
  const body = new Uint8Array(kept.reduce((sum, { start, end }) => sum + end - start, 0));
  let at = 0;
  for (const { start, end } of kept) {
    body.set(moov.subarray(start, end), at);
    at += end - start;
  }
  return { body, lastId };
}

/**
 * Adds `shift` to all file positions in the index of an MP4 file, because the media data is moved by this number of
 * bytes. The index contains tables with 32-bit and with 64-bit positions.
 */
function moveChunks(view: DataView<ArrayBuffer>, shift: number): void {
  for (const trak of boxes(view, 0, view.byteLength).filter(({ type }) => type === "trak")) {
    const stbl = child(view, trak, "mdia", "minf", "stbl");
    const short = child(view, stbl, "stco");
    const long = child(view, stbl, "co64");
    for (let i = 0; short && i < view.getUint32(short.body + 4); i++) {
      const at = short.body + 8 + i * 4;
      view.setUint32(at, view.getUint32(at) + shift);
    }
    for (let i = 0; long && i < view.getUint32(long.body + 4); i++) {
      const at = long.body + 8 + i * 8;
      view.setBigUint64(at, BigInt(size64(view, at) + shift));
    }
  }
}

/**
 * Writes two values into the header of an MP4 index: the film's duration, which must be at least `seconds`, and the
 * next free track id, which follows the id of the new sound track. Returns `seconds` in the film's time units.
 */
function setHeader(view: DataView<ArrayBuffer>, seconds: number, maxTrackId: number): number {
  const header = boxes(view, 0, view.byteLength).find(({ type }) => type === "mvhd");
  if (!header) return Math.round(seconds * 1000);
  const long = view.getUint8(header.body) === 1;
  const scaleAt = header.body + (long ? 20 : 12);
  const duration = Math.round(seconds * view.getUint32(scaleAt));
  // The header stores the duration with 32 or 64 bits. Of 64 bits, only the lower half is written: no film is long
  // enough to need the upper half.
  const durationAt = scaleAt + (long ? 8 : 4);
  if (duration > view.getUint32(durationAt)) view.setUint32(durationAt, duration);
  view.setUint32(header.end - 4, maxTrackId + 2);
  return duration;
}

function header(type: string, size: number): Bytes {
  const data = new Uint8Array(8);
  viewOf(data).setUint32(0, size);
  data.set(new TextEncoder().encode(type), 4);
  return data;
}

function fileType(): Bytes {
  const data = new Uint8Array(TYPE_BOX_BYTES);
  data.set(header("ftyp", TYPE_BOX_BYTES));
  data.set(new TextEncoder().encode("qt  \0\0\u0002\0qt  "), 8);
  return data;
}

/** Number of bytes that are collected in memory before they are moved to the disk. */
const PART_BYTES = 32 * 1_048_576;

/** Returns the samples of a sound. Long sounds are kept on the disk. */
async function pcmParts(sound: SoundPieces): Promise<BlobPart[]> {
  const parts: BlobPart[] = [];
  let pieces: Bytes[] = [];
  let bytes = 0;
  for await (const piece of sound.pieces()) {
    const samples = pcmOf(piece);
    pieces.push(samples);
    bytes += samples.length;
    if (bytes < PART_BYTES) continue;
    parts.push(await onDisk(new Blob(pieces)));
    pieces = [];
    bytes = 0;
  }
  return [...parts, ...pieces];
}

export const mov = {
  async build(film, sound, { replace = false } = {}) {
    const { moov, rest } = await readFilm(film);
    const { body, lastId } = keptParts(moov, replace);
    const rate = sound?.rate ?? DEFAULT_RATE;
    const frames = sound?.length ?? 0;
    const view = viewOf(body);
    const duration = setHeader(view, frames / rate, lastId);
    const trackAt = (dataStart: number) =>
      frames ? soundTrack({ id: lastId + 1, rate, frames, duration, dataStart }) : new Uint8Array();

    const moovSize = 8 + body.length + trackAt(0).length;
    const restStart = TYPE_BOX_BYTES + moovSize;
    const restSize = rest.reduce((sum, { start, end }) => sum + end - start, 0);
    const dataStart = restStart + restSize + 8;
    const dataSize = frames * FRAME_BYTES;
    if (dataStart + dataSize > MAX_FILE_BYTES) throw new Error("Tệp quá lớn cho tiếng PCM (> 4 GB)");
    moveChunks(view, restStart - (rest[0]?.start ?? film.size));

    const parts: BlobPart[] = [fileType(), header("moov", moovSize), body, trackAt(dataStart)];
    parts.push(...rest.map(({ start, end }) => film.slice(start, end)));
    if (sound && frames) parts.push(header("mdat", 8 + dataSize), ...(await pcmParts(sound)));
    return new Blob(parts, { type: "video/quicktime" });
  },
} satisfies MovPcmApi;
