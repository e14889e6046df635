/*
 * Finds the movie box of an MP4 or MOV blob, describes its tracks and judges whether iPads and
 * iPhones can play the sound. `read` lets `findMovie` load the movie box into one view, and the
 * other functions work with byte offsets into that view. Each trak box goes to `readTrack`, which
 * passes sound tracks on to `readSound`, and that to `aacOf` for the exact coding. The functions
 * are reachable through the shared `Mp4Info` object once this module has run.
 */
import { Mp4Info, type Mp4InfoApi, type Mp4ReadResult, type Mp4TrackInfo } from "./mp4-api";

const MAX_BOXES = 4001;
/**
 * Failed reads share this object, so its `tracks` must not be changed.
 */
const UNREADABLE: Mp4ReadResult = { ok: false, tracks: [] };
/** AAC-LC, HE-AAC and HE-AAC version 2. */
const IOS_AAC = ["mp4a.40.2", "mp4a.40.5", "mp4a.40.29"];
const IOS_CODECS = ["alac", "lpcm"];

interface Box {
  type: string;
  start: number;
  body: number;
  end: number;
}

const text4 = (view: DataView, at: number): string =>
  String.fromCharCode(view.getUint8(at), view.getUint8(at + 1), view.getUint8(at + 2), view.getUint8(at + 3));

/**
 * Multiplies because `<<` works on 32 bits. The halves 1 and 0 give 4294967296; results are exact
 * up to 2 ** 53.
 */
const size64 = (view: DataView, at: number): number => view.getUint32(at) * 2 ** 32 + view.getUint32(at + 4);

/** The boxes that lie whole in a range of the buffer. */
function boxes(view: DataView, from: number, to: number): Box[] {
  const list: Box[] = [];
  for (let at = from; at + 8 <= to; ) {
    let size = view.getUint32(at);
    let header = 8;
    if (size === 1) {
      size = size64(view, at + 8);
      header = 16;
    } else if (size === 0) size = to - at;
    // A 64-bit size of 0 would otherwise repeat the same position without end. Boxes before a
    // broken one are kept.
    if (size < header || at + size > to) break;
    list.push({ type: text4(view, at + 4), start: at, body: at + header, end: at + size });
    at += size;
  }
  return list;
}

function child(view: DataView, box: Box | undefined, ...path: string[]): Box | undefined {
  let found = box;
  for (const type of path) {
    found = found && boxes(view, found.body, found.end).find((one) => one.type === type);
  }
  return found;
}

/** The exact coding from the elementary stream descriptors of an mp4a track. */
function aacOf(view: DataView, from: number, to: number): string {
  let at = from;
  /** Steps over a tag and its length, which is written in groups of seven bits. */
  const next = (): { tag: number; size: number } => {
    const tag = view.getUint8(at++);
    let size = 0;
    for (let i = 0; i < 4; i++) {
      const byte = view.getUint8(at++);
      // The bytes 0x81 0x05 give (1 << 7) | 5 = 133.
      size = (size << 7) | (byte & 0x7f);
      if (!(byte & 0x80)) break;
    }
    return { tag, size };
  };
  while (at < to) {
    const { tag, size } = next();
    if (tag === 3) {
      // Tag 3 contains the other descriptors, so its content is entered and not skipped. The flags
      // tell which optional fields follow: two bytes, a text with its length in front, two more
      // bytes.
      const flags = view.getUint8(at + 2);
      at += 3;
      if (flags & 0x80) at += 2;
      if (flags & 0x40) at += 1 + view.getUint8(at);
      if (flags & 0x20) at += 2;
    } else if (tag === 4) {
      const coding = `mp4a.${view.getUint8(at).toString(16)}`;
      at += 13;
      // After 13 bytes of fixed fields, tag 5 holds the decoder's configuration. `next` has moved
      // `at` to its first byte, whose upper five bits are the variant: 0x12 >> 3 = 2 gives
      // "mp4a.40.2".
      if (at >= to || next().tag !== 5) return coding;
      return `${coding}.${view.getUint8(at) >> 3}`;
    } else at += size;
  }
  return "mp4a";
}

function readSound(view: DataView, entry: number, stsd: Box, track: Mp4TrackInfo): void {
  track.channels = view.getUint16(entry + 24);
  // The rate is a 16.16 fixed-point number. An unsigned shift is needed, since 48000 * 65536
  // exceeds the signed range.
  track.rate = view.getUint32(entry + 32) >>> 16;
  const end = entry + view.getUint32(entry);
  if (track.codec !== "mp4a" || end > stsd.end) return;
  const esds = boxes(view, entry + 36, end).find((box) => box.type === "esds");
  if (!esds) return;
  try {
    track.aac = aacOf(view, esds.body + 4, esds.end);
  } catch {
    // `audioInfo` takes a missing `aac` as playable, but not this value, so unreadable descriptors
    // count as unplayable.
    track.aac = "mp4a";
  }
}

function readTrack(view: DataView, trak: Box): Mp4TrackInfo | null {
  const media = child(view, trak, "mdia");
  if (!media) return null;
  const handler = child(view, media, "hdlr");
  const type = handler ? text4(view, handler.body + 8) : "";
  const track: Mp4TrackInfo = { kind: { soun: "audio", vide: "video" }[type] ?? type };
  const stsd = child(view, media, "minf", "stbl", "stsd");
  // Eight bytes for version, flags and entry count, and eight for the header of the first entry,
  // which is the one that is read.
  if (stsd && stsd.end - stsd.body >= 16) {
    const entry = stsd.body + 8;
    track.codec = text4(view, entry + 4);
    if (track.kind === "audio") readSound(view, entry, stsd, track);
  }
  return track;
}

/** Goes from box to box by their sizes, so that a long file costs a few small reads. */
async function findMovie(blob: Blob): Promise<DataView | null> {
  let at = 0;
  for (let n = 0; n < MAX_BOXES && at + 8 <= blob.size; n++) {
    const head = new DataView(await blob.slice(at, at + 16).arrayBuffer());
    let size = head.getUint32(0);
    if (size === 1 && head.byteLength === 16) size = size64(head, 8);
    else if (size === 0) size = blob.size - at;
    if (size < 8) return null;
    if (text4(head, 4) === "moov") {
      // A movie box that the end of the file cuts off counts as not found.
      const whole = at + size <= blob.size;
      return whole ? new DataView(await blob.slice(at, at + size).arrayBuffer()) : null;
    }
    at += size;
  }
  return null;
}

const members: Mp4InfoApi = {
  async read(blob) {
    try {
      const view = await findMovie(blob);
      const [movie] = view ? boxes(view, 0, view.byteLength) : [];
      if (!view || !movie) return UNREADABLE;
      const traks = boxes(view, movie.body, movie.end).filter((box) => box.type === "trak");
      return {
        ok: true,
        tracks: traks.map((trak) => readTrack(view, trak)).filter((track) => track !== null),
      };
    } catch {
      return UNREADABLE;
    }
  },

  async audioInfo(blob) {
    const { ok, tracks } = await Mp4Info.read(blob);
    const sound = tracks.find((track) => track.kind === "audio");
    if (!sound) return { ok, audio: false, iosOk: true };
    const { codec = "", aac, channels, rate } = sound;
    const iosOk = codec === "mp4a" ? !aac || IOS_AAC.includes(aac) : IOS_CODECS.includes(codec);
    return { ok, audio: true, iosOk, codec: aac ?? sound.codec, channels, rate };
  },
};

Object.assign(Mp4Info, members);
