import { onDisk } from "../../core/on-disk";
import { Clusters, type Frames } from "./clusters";
import { type EncoderNote, formatOf, LOOK_AHEAD_BYTES, readNote, type SoundFormat, tagSize } from "./frames";

/** A place in a sound file whose time is known. With it, the file needn't be read from its beginning. */
export interface SoundMark {
  /** Time in seconds of the next frame, how many frames precede it, and its position in the file. */
  time: number;
  frame: number;
  at: number;
}

export interface SoundLength {
  /** The true end of the sound in seconds, as found by reading all packets. */
  end: number;
  /** The length in seconds that the encoder has noted in the file; 0 if there is no such note. */
  noted: number;
  /**
   * Places from which the sound can be decoded, from front to back. The last one is the end of the sound. Missing for
   * unusual files.
   */
  marks?: SoundMark[];
}

export interface IndexedSound extends SoundLength {
  copy?: Blob;
  /** How many bytes of memory the copy of the sound takes, if it isn't on the disk. */
  memory?: number;
}

/**
 * Sound files without an index are copied into files with an index, in which players can jump exactly. This type tells
 * where such a copy is stored. "none": no copy is made, because only the sound's length is wanted.
 */
export type CopyPlace = "none" | "memory" | "disk";

export interface IndexingReports {
  /**
   * Called after each piece of the file was read. `marks`: the places in this piece from which the sound can be
   * decoded.
   */
  onStep(marks: SoundMark[]): void;
  /** Called when the length of the sound is known, which is before the copy of the sound is ready. */
  onLength(length: SoundLength): void;
}

const PIECE_BYTES = 8 * 1024 * 1024;
/**
 * A file is read in pieces. Each piece also contains this many bytes of the next one, so that the last sound frame in a
 * piece is complete. No frame is longer than this.
 */
const OVERLAP_BYTES = 16 * 1024;
/**
 * Number of pieces of a sound file that are read at the same time, because reading them takes longer than working on
 * them. If the sound is copied to the disk, writing takes longest, so only one piece is read at a time.
 */
const PARALLEL_READS = 3;
/**
 * While a sound is copied to the disk, at most this many parts of the copy wait to be written. Otherwise they could
 * fill the memory if the disk is slow.
 */
const PARALLEL_WRITES = 3;
const HEADER_BYTES = 4;
/** Number of sound frames between two marks, which are places in the file whose time is known. */
const FRAMES_PER_MARK = 500;
/**
 * Users hear a long recording sooner if only the part at the playhead is copied first. This is the size of such a
 * copy, which contains at least 50 seconds of sound.
 */
const EXCERPT_BYTES = 2 * 1024 * 1024;

const bytesOf = async (file: Blob, from: number, length: number) =>
  new Uint8Array(await file.slice(from, from + length).arrayBuffer());

/** Returns the pieces of a file one after another. While the caller works on one, the next ones are already read. */
async function* piecesOf(
  file: Blob,
  start: number,
  parallel: number,
): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  const reads: Promise<Uint8Array<ArrayBuffer>>[] = [];
  let at = start;
  const readNext = () => {
    if (at >= file.size) return;
    const read = bytesOf(file, at, PIECE_BYTES + OVERLAP_BYTES);
    // If the caller stops early, errors of the remaining pieces don't matter.
    read.catch(() => {});
    reads.push(read);
    at += PIECE_BYTES;
  };
  for (let i = 0; i < parallel; i++) readNext();
  for (let read = reads.shift(); read; read = reads.shift()) {
    yield await read;
    readNext();
  }
}

/**
 * Finds all sound frames that begin in a piece of a file, from the position `from` on. `next` is where the first frame
 * of the next piece begins. The piece may also contain tags, which hold texts such as the title. Returns null if it
 * contains anything else.
 */
function findFrames(
  format: SoundFormat,
  bytes: Uint8Array<ArrayBuffer>,
  from: number,
): (Frames & { next: number }) | null {
  const starts: number[] = [];
  const ends: number[] = [];
  const end = Math.min(PIECE_BYTES, bytes.length - HEADER_BYTES + 1);
  let at = from;
  while (at < end) {
    const size = format.frameSize(bytes, at);
    const usedBytes = size || tagSize(bytes, at);
    if (!usedBytes) return null;
    // Leave out frames without sound, which only contain notes of the encoder. Also leave out the last frame if its
    // end is missing, because it can't be decoded.
    if (size && at + size <= bytes.length && !format.isNote(bytes, at)) {
      starts.push(at + format.headerSize(bytes, at));
      ends.push(at + size);
    }
    at += usedBytes;
  }
  return { bytes, starts, ends, next: at - PIECE_BYTES };
}

/**
 * Returns the position of the first sound frame in an MP3 or AAC file. Tags with texts such as the title may precede
 * it.
 */
async function soundStart(file: Blob): Promise<number> {
  for (let at = 0; ; ) {
    const size = tagSize(await bytesOf(file, at, LOOK_AHEAD_BYTES), 0);
    if (!size) return at;
    at += size;
  }
}

interface UsualSound {
  format: SoundFormat;
  note: EncoderNote;
  /** Where the first frame begins in the file. */
  start: number;
  /** Returns how many seconds of sound this many frames contain. */
  secondsOf(frames: number): number;
}

/** Reads the beginning of a usual MP3 or raw AAC file. Returns null for all other files. */
async function recognise(file: Blob): Promise<UsualSound | null> {
  const start = await soundStart(file);
  const head = await bytesOf(file, start, LOOK_AHEAD_BYTES);
  const format = head.length === LOOK_AHEAD_BYTES ? formatOf(head) : null;
  const note = format && readNote(format, head);
  if (!(format && note)) return null;
  const secondsOf = (frames: number) => (frames * format.samplesPerFrame - note.leadIn) / format.rate;
  return { format, note, start, secondsOf };
}

const soundFile = (parts: BlobPart[]) => new Blob(parts, { type: "video/x-matroska" });

/**
 * Finds the length of a usual MP3 or raw AAC file, and copies its sound into a file with an index. Resolves to null if
 * the file contains anything unusual. `worker.ts` reads such files.
 */
export async function indexQuickly(
  file: Blob,
  place: CopyPlace,
  { onStep, onLength }: IndexingReports,
): Promise<IndexedSound | null> {
  const sound = await recognise(file);
  if (!sound) return null;
  const { format, note, start, secondsOf } = sound;
  const clusters = new Clusters(format, note.leadIn);
  const parts: (Blob | Promise<Blob>)[] = [];
  const marks: SoundMark[] = [];
  const length: SoundLength = { end: 0, noted: note.leadIn ? secondsOf(note.frames) : 0, marks };
  let frames = 0;
  let [next, begin] = [0, start];
  for await (const bytes of piecesOf(file, start, place === "disk" ? 1 : PARALLEL_READS)) {
    const found = findFrames(format, bytes, next);
    if (!found) return null;
    const { starts, ends } = found;
    const known = marks.length;
    const mark = (i: number, at: number) =>
      marks.push({ time: secondsOf(frames + i), frame: frames + i, at: begin + at });
    for (let i = 0; i < starts.length; i += FRAMES_PER_MARK) mark(i, i ? ends[i - 1]! : next);
    const isLast = begin + PIECE_BYTES >= file.size;
    if (isLast) mark(starts.length, bytes.length);
    frames += starts.length;
    next = found.next;
    begin += PIECE_BYTES;
    if (isLast) {
      if (!frames) return null;
      length.end = secondsOf(frames);
      onLength(length);
    }
    if (place !== "none") {
      await parts.at(-PARALLEL_WRITES);
      const part = new Blob([clusters.write(found)]);
      parts.push(place === "disk" ? onDisk(part) : part);
    }
    onStep(marks.slice(known));
  }
  if (place === "none") return length;
  const copy = soundFile([clusters.head(), ...(await Promise.all(parts))]);
  return { ...length, copy, memory: place === "memory" ? copy.size : 0 };
}

/**
 * Copies a part of a long recording, beginning at a place in the file whose time is known. This takes only a moment,
 * so the part can already be heard while the whole recording is still being copied. The part keeps its time: if it
 * begins at minute 40 of the recording, it also begins at minute 40 of the copy.
 */
export async function copyExcerpt(file: Blob, { at, frame }: SoundMark): Promise<IndexedSound | null> {
  const [sound, bytes] = await Promise.all([recognise(file), bytesOf(file, at, EXCERPT_BYTES)]);
  if (!sound) return null;
  const { format, note, secondsOf } = sound;
  const found = findFrames(format, bytes, 0);
  if (!found?.starts.length) return null;
  const clusters = new Clusters(format, note.leadIn, frame);
  const part = clusters.write(found);
  return { end: secondsOf(frame + found.starts.length), noted: 0, copy: soundFile([clusters.head(), part]) };
}
