/*
 * Adds the functions of `Mp4Info`, which list the tracks of a file and judge whether iPads and
 * iPhones can play its sound. `findMovie` copies the movie box into memory, and the readers below
 * it then work on that view without further file access. `audioInfo` builds on the result of
 * `read` and looks at the first sound track.
 */
import { Mp4Info, type Mp4InfoApi, type Mp4ReadResult, type Mp4TrackInfo } from "./api";
import { type Box, boxes, child, fileBoxes, readEsds, text4 } from "./boxes";

/**
 * The movie box must be among this many top-level boxes. This bounds the number of reads for a
 * file of tiny boxes.
 */
const MAX_BOXES = 4001;
const UNREADABLE: Mp4ReadResult = { ok: false, tracks: [] };
/** Codecs of mp4a tracks that iPads and iPhones can play: AAC-LC, HE-AAC and HE-AAC version 2. */
const IOS_AAC = ["mp4a.40.2", "mp4a.40.5", "mp4a.40.29"];
const IOS_CODECS = ["alac", "lpcm"];

/** Returns the exact codec of an mp4a track, such as "mp4a.40.2". */
function aacOf(view: DataView<ArrayBuffer>, esds: Box): string {
  const coding = readEsds(view, esds);
  if (!coding) return "mp4a";
  const stream = `mp4a.${coding.stream.toString(16)}`;
  // The upper five bits are the variant of AAC, so 0x12 gives 2. Without a configuration, the
  // result is just "mp4a.40".
  return coding.config?.length ? `${stream}.${coding.config[0] >> 3}` : stream;
}

function readSound(view: DataView<ArrayBuffer>, entry: number, stsd: Box, track: Mp4TrackInfo): void {
  track.channels = view.getUint16(entry + 24);
  track.rate = view.getUint32(entry + 32) >>> 16;
  const end = entry + view.getUint32(entry);
  if (track.codec !== "mp4a" || end > stsd.end) return;
  // The entry's child boxes follow its 8-byte header and 28 bytes of fixed fields.
  const esds = boxes(view, entry + 36, end).find((box) => box.type === "esds");
  if (!esds) return;
  try {
    track.aac = aacOf(view, esds);
  } catch {
    // Must not stay undefined, which `audioInfo` would accept as playable.
    track.aac = "mp4a";
  }
}

function readTrack(view: DataView<ArrayBuffer>, trak: Box): Mp4TrackInfo | null {
  const media = child(view, trak, "mdia");
  if (!media) return null;
  const handler = child(view, media, "hdlr");
  const type = handler ? text4(view, handler.body + 8) : "";
  const track: Mp4TrackInfo = { kind: { soun: "audio", vide: "video" }[type] ?? type };
  const stsd = child(view, media, "minf", "stbl", "stsd");
  if (stsd && stsd.end - stsd.body >= 16) {
    const entry = stsd.body + 8;
    track.codec = text4(view, entry + 4);
    if (track.kind === "audio") readSound(view, entry, stsd, track);
  }
  return track;
}

async function findMovie(blob: Blob): Promise<DataView<ArrayBuffer> | null> {
  for await (const { type, start, end } of fileBoxes(blob, MAX_BOXES)) {
    if (type !== "moov") continue;
    // `fileBoxes` checks no end against the file, so a box that is cut off is refused here.
    return end <= blob.size ? new DataView(await blob.slice(start, end).arrayBuffer()) : null;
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
    // `iosOk` is true here even after a failed read; `ok` tells the two cases apart.
    if (!sound) return { ok, audio: false, iosOk: true };
    const { codec = "", aac, channels, rate } = sound;
    const iosOk = codec === "mp4a" ? !aac || IOS_AAC.includes(aac) : IOS_CODECS.includes(codec);
    return { ok, audio: true, iosOk, codec: aac ?? sound.codec, channels, rate };
  },
};

// Fills the existing object, so modules that imported it earlier get the functions too.
Object.assign(Mp4Info, members);
