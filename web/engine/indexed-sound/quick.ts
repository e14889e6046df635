import { onDisk } from "../../core/on-disk";
import { Clusters, type Frames } from "./clusters";
import { formatOf, LOOK_AHEAD_BYTES, readNote, type SoundFormat, tagSize } from "./frames";

export interface IndexedSound {
  /** The true end of the sound in seconds, as found by reading all packets. */
  end: number;
  /** The length in seconds that the encoder has noted in the file; 0 if there is no such note. */
  noted: number;
  copy?: Blob;
}

const PIECE_BYTES = 4 * 1024 * 1024;

const bytesOf = async (file: Blob, from: number, length: number) =>
  new Uint8Array(await file.slice(from, from + length).arrayBuffer());

/**
 * Finds all frames in a piece of the file. `next` is where the next piece must begin, and the end of the file at the
 * latest. Returns null if the piece contains anything unusual.
 */
function findFrames(
  format: SoundFormat,
  bytes: Uint8Array<ArrayBuffer>,
  isLast: boolean,
): (Frames & { next: number }) | null {
  const starts: number[] = [];
  const ends: number[] = [];
  let at = 0;
  while (at + (isLast ? 4 : LOOK_AHEAD_BYTES) <= bytes.length) {
    const size = format.frameSize(bytes, at);
    if (size && at + size > bytes.length) {
      // The end of the last frame is missing, so it can't be decoded.
      if (isLast) at = bytes.length;
      break;
    }
    const skipped = size || tagSize(bytes, at);
    if (!skipped) return null;
    if (size && !format.isNote(bytes, at)) {
      starts.push(at + format.headerSize(bytes, at));
      ends.push(at + size);
    }
    at += skipped;
  }
  return { bytes, starts, ends, next: isLast ? Math.max(at, bytes.length) : at };
}

/** Returns where the first frame begins, behind all tags. */
async function soundStart(file: Blob): Promise<number> {
  for (let at = 0; ; ) {
    const size = tagSize(await bytesOf(file, at, LOOK_AHEAD_BYTES), 0);
    if (!size) return at;
    at += size;
  }
}

/**
 * Finds the length of a usual MP3 or raw AAC file, and copies its sound into a file with an index if `copies` is set.
 * Resolves to null if there is anything in the file that only a thorough reader understands. `onStep` is called after
 * each part of the work.
 */
export async function indexQuickly(
  file: Blob,
  copies: boolean,
  onStep: () => void,
): Promise<IndexedSound | null> {
  const start = await soundStart(file);
  const head = await bytesOf(file, start, LOOK_AHEAD_BYTES);
  const format = head.length === LOOK_AHEAD_BYTES ? formatOf(head) : null;
  const note = format && readNote(format, head);
  if (!(format && note)) return null;
  const clusters = new Clusters(format, note.leadIn);
  const parts: Promise<Blob>[] = [];
  let frames = 0;
  for (let at = start; at < file.size; ) {
    const isLast = at + PIECE_BYTES >= file.size;
    const found = findFrames(format, await bytesOf(file, at, PIECE_BYTES), isLast);
    if (!found) return null;
    frames += found.starts.length;
    if (copies) parts.push(onDisk(new Blob([clusters.write(found)])));
    at += found.next;
    onStep();
  }
  if (!frames) return null;
  const secondsOf = (count: number) => (count * format.samplesPerFrame - note.leadIn) / format.rate;
  const sound: IndexedSound = { end: secondsOf(frames), noted: note.leadIn ? secondsOf(note.frames) : 0 };
  if (copies)
    sound.copy = new Blob([clusters.head(), ...(await Promise.all(parts))], { type: "video/x-matroska" });
  return sound;
}
