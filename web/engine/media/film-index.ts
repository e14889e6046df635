import { noteStep } from "../../core/movement";
import { CLUSTER, CUES, decimal, element, INFO, number, SEGMENT, TRACKS } from "../matroska";

const FILE_HEAD = 0x1a45dfa3;
const TRACK = 0xae;
const TRACK_NUMBER = 0xd7;
const CODEC = 0x86;
const H264 = "V_MPEG4/ISO/AVC";
const DURATION = 0x4489;
const CLUSTER_TIME = 0xe7;
const BLOCK = 0xa3;
/** Flag of a Matroska block that contains a picture which can be decoded without others. */
const INDEPENDENT = 0x80;

/**
 * An element of a Matroska file. `end` is null if the recorder didn't know the element's size when it began to write
 * it.
 */
interface Part {
  id: number;
  at: number;
  content: number;
  end: number | null;
}

const PIECE_BYTES = 256 * 1024;
const MAX_HEAD_BYTES = 12;

const wholeOf = (bytes: Uint8Array): number => bytes.reduce((sum, byte) => sum * 256 + byte, 0);

/** Matroska files store numbers with a variable length, which the first byte tells. Returns this length in bytes. */
const lengthOf = (first = 0): number => Math.clz32(first) - 23;

/** Reads the elements of a Matroska file from front to back. */
class Reader {
  #piece = new Uint8Array();
  #from = 0;

  constructor(private readonly file: Blob) {}

  async bytes(from: number, end: number): Promise<Uint8Array<ArrayBuffer>> {
    if (from < this.#from || end > this.#from + this.#piece.length) {
      const piece = this.file.slice(from, Math.max(end, from + PIECE_BYTES));
      this.#piece = new Uint8Array(await piece.arrayBuffer());
      this.#from = from;
      noteStep();
    }
    return this.#piece.subarray(from - this.#from, end - this.#from);
  }

  /** Returns the Matroska element at a position. Returns null at the end of the file, or if no element begins there. */
  async partAt(at: number): Promise<Part | null> {
    const head = await this.bytes(at, at + MAX_HEAD_BYTES);
    const idLength = lengthOf(head[0]);
    const sizeLength = lengthOf(head[idLength]);
    if (idLength > 4 || sizeLength > 8 || idLength + sizeLength > head.length) return null;
    const size = head.slice(idLength, idLength + sizeLength);
    const highest = 0xff >> sizeLength;
    size[0] &= highest;
    const isUnknown = size.every((byte, i) => byte === (i ? 0xff : highest));
    const content = at + idLength + sizeLength;
    return {
      id: wholeOf(head.subarray(0, idLength)),
      at,
      content,
      end: isUnknown ? null : content + wholeOf(size),
    };
  }

  /** Returns the Matroska elements that the given one contains, by their ids. */
  async partsOf({ content, end }: Part): Promise<Map<number, Part>> {
    const found = new Map<number, Part>();
    for (let at = content; at < (end ?? 0); ) {
      const part = await this.partAt(at);
      if (!part?.end) break;
      found.set(part.id, part);
      at = part.end;
    }
    return found;
  }

  async contentOf({ content, end }: Part): Promise<Uint8Array<ArrayBuffer>> {
    return (await this.bytes(content, end ?? content)).slice();
  }
}

/** The parts at the beginning of a film file, up to the first pictures and sounds. */
interface Beginning {
  segment: Part;
  info: Part;
  tracks: Part;
  /** The first cluster. A cluster contains the pictures and sounds of some seconds. */
  first: Part;
  /** The number of the track with the pictures. */
  track: number;
}

/** Returns the beginning of a film with H.264 pictures that has neither an index nor a length; null for other files. */
async function readBeginning(reader: Reader): Promise<Beginning | null> {
  const head = await reader.partAt(0);
  const segment = head?.id === FILE_HEAD && head.end ? await reader.partAt(head.end) : null;
  if (segment?.id !== SEGMENT || segment.end) return null;
  const found = new Map<number, Part>();
  let part = await reader.partAt(segment.content);
  while (part?.end && part.id !== CLUSTER) {
    found.set(part.id, part);
    part = await reader.partAt(part.end);
  }
  const [info, tracks] = [found.get(INFO), found.get(TRACKS)];
  if (part?.id !== CLUSTER || !info || !tracks || found.has(CUES)) return null;
  if ((await reader.partsOf(info)).has(DURATION)) return null;
  for (let at = tracks.content; at < tracks.end!; ) {
    const track = await reader.partAt(at);
    if (!track?.end) return null;
    const facts = await reader.partsOf(track);
    const [codec, id] = [facts.get(CODEC), facts.get(TRACK_NUMBER)];
    if (track.id === TRACK && codec && id && String.fromCharCode(...(await reader.contentOf(codec))) === H264)
      return { segment, info, tracks, first: part, track: wholeOf(await reader.contentOf(id)) };
    at = track.end;
  }
  return null;
}

/** A picture that can be decoded without others: its time, and where its cluster (section of the file) begins. */
interface Entry {
  time: number;
  cluster: number;
}

/** Finds all pictures that can be decoded without others, and the time of the last picture or sound. */
async function findPictures(
  reader: Reader,
  { first, track }: Beginning,
): Promise<{ entries: Entry[]; last: number }> {
  const entries: Entry[] = [];
  let [cluster, begin, last] = [first.at, 0, 0];
  for (let part: Part | null = first; part; ) {
    if (part.id === CLUSTER) cluster = part.at;
    else if (part.id === CLUSTER_TIME) begin = wholeOf(await reader.contentOf(part));
    else if (part.id === BLOCK) {
      const [id, high, low, flags] = await reader.bytes(part.content, part.content + 4);
      const time = begin + (((high! << 24) | (low! << 16)) >> 16);
      last = Math.max(last, time);
      if (id === (0x80 | track) && flags! & INDEPENDENT) entries.push({ time, cluster });
    }
    part = await reader.partAt(part.id === CLUSTER ? part.content : (part.end ?? part.content));
  }
  return { entries, last };
}

/**
 * Adds an index and the length to a film that a browser has recorded with H.264 pictures. Without them, players jump to
 * wrong places, which may be off by seconds. Returns other files as they are. The sounds and pictures aren't copied:
 * the new file refers to the old one.
 */
export async function withFilmIndex(file: File): Promise<File> {
  const reader = new Reader(file);
  const beginning = await readBeginning(reader);
  if (!beginning) return file;
  const { segment, info, tracks, first, track } = beginning;
  const { entries, last } = await findPictures(reader, beginning);
  const about = element(INFO, [await reader.contentOf(info), element(DURATION, decimal(last))]);
  // Returns the index. `shift`: how many bytes later the pictures and sounds begin in the new file than in the old one.
  // The index is equally long for each `shift`, so `index(0)` serves to measure its length.
  const index = (shift: number) =>
    element(
      CUES,
      // An entry (0xbb) contains a time (0xb3) and a position (0xb7): the track (0xf7) and its cluster (0xf1).
      entries.map(({ time, cluster }) => {
        const position = element(0xb7, [
          element(0xf7, number(track, 1)),
          element(0xf1, number(cluster + shift - segment.content, 6)),
        ]);
        return element(0xbb, [element(0xb3, number(time, 6)), position]);
      }),
    );
  const before = segment.content + about.length + (tracks.end! - tracks.at) + index(0).length;
  const parts = [
    file.slice(0, segment.content),
    about,
    file.slice(tracks.at, tracks.end!),
    index(before - first.at),
    file.slice(first.at),
  ];
  return new File(parts, file.name, { type: file.type, lastModified: file.lastModified });
}
