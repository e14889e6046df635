import { Media } from "../media/api";
import { type Box, boxes, child, fileBoxes, text4 } from "../mp4/boxes";
import type { TrackError, TrackTable, VideoDecodeSourceApi } from "./api";
import { trackCoding } from "./codecs";
import { readEdits, readSamples, setTimes } from "./samples";

type View = DataView<ArrayBuffer>;
type Kind = "vide" | "soun";

const MAX_BOXES = 65;
const DEFAULT_SCALE = 1000;
const MISSING = { vide: "không có rãnh video", soun: "không có rãnh tiếng" };

/** The time scale of a header whose two times before it are as long as its version says. */
const timescale = (view: View, { body }: Box): number =>
  view.getUint32(body + (view.getUint8(body) ? 20 : 12));

/** Media elements turn such pictures themselves; decoded ones stay as they were recorded. */
function turned(view: View, trak: Box): boolean {
  const header = child(view, trak, "tkhd");
  if (!header) return false;
  const matrix = header.body + (view.getUint8(header.body) ? 52 : 40);
  const [a, b, c, d] = [0, 4, 12, 16].map((at) => view.getInt32(matrix + at));
  return a !== 65536 || b !== 0 || c !== 0 || d !== 65536;
}

/** Null for a track of another kind or without sample descriptions. */
function readTrack(view: View, trak: Box, kind: Kind, movieScale: number): TrackTable | TrackError | null {
  const handler = child(view, trak, "mdia", "hdlr");
  if (!handler || text4(view, handler.body + 8) !== kind) return null;
  if (kind === "vide" && turned(view, trak)) return { err: "xoay" };
  const header = child(view, trak, "mdia", "mdhd");
  const stbl = child(view, trak, "mdia", "minf", "stbl");
  const stsd = child(view, stbl, "stsd");
  if (!header || !stbl || !stsd) return null;
  const coding = trackCoding(view, stsd, kind);
  if (typeof coding === "string") return { err: `codec ${coding}` };
  const samples = readSamples(view, stbl);
  const scale = timescale(view, header);
  if (!samples || !scale) return { err: "bảng mẫu" };
  setTimes(samples, scale, readEdits(view, trak, movieScale));
  return { ...coding, rate: coding.rate || scale, samples, timescale: scale };
}

export const parse: VideoDecodeSourceApi["parse"] = (movie, kind = "vide") => {
  const view = new DataView(movie.buffer, movie.byteOffset, movie.byteLength);
  const parts = boxes(view, 0, view.byteLength);
  const header = parts.find((box) => box.type === "mvhd");
  const movieScale = (header && timescale(view, header)) || DEFAULT_SCALE;
  for (const trak of parts.filter((box) => box.type === "trak")) {
    const track = readTrack(view, trak, kind, movieScale);
    if (track) return track;
  }
  return { err: MISSING[kind], none: true };
};

/** The file behind an address. Those of the media library are at hand: fetching would copy them whole. */
export async function fileAt(url: string): Promise<Blob> {
  const known = Media.list().find((item) => item.url === url)?.file;
  return known ?? (await fetch(url)).blob();
}

/** The body of the movie box; null for other files and for those that come in fragments. */
export async function movieOf(file: Blob): Promise<Uint8Array<ArrayBuffer> | null> {
  let movie: Box | null = null;
  for await (const box of fileBoxes(file, MAX_BOXES)) {
    if (box.type === "moof") return null;
    if (box.type === "moov") movie = box;
  }
  return movie && new Uint8Array(await file.slice(movie.body, movie.end).arrayBuffer());
}
