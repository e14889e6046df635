/*
 * Derives from an MP4 sample description what a decoder must know: codec string, configuration
 * bytes and basic dimensions. `trackCoding` takes the first entry and hands it to the video or
 * sound reader. These look for the configuration in the entry's child boxes and return null if
 * they find none, in which case the caller gets the entry's type instead.
 */
import { type Box, boxes, bytesOf, readEsds, text4 } from "../mp4/boxes";

/** What a decoder has to be told about a track. */
export interface TrackCoding {
  codec: string;
  description: Uint8Array<ArrayBuffer>;
  height: number;
  channels: number;
  rate: number;
}

type View = DataView<ArrayBuffer>;

/** Child boxes of a sample entry begin behind its fixed fields. */
const VIDEO_FIELDS = 86;
/**
 * Like the video offset, this counts from the start of the entry, including its 8 bytes of size
 * and type.
 */
const SOUND_FIELDS = 36;
/** Further fields of the later versions of sound entries. */
const SOUND_EXTRA: Record<number, number> = { 1: 16, 2: 36 };

const hex = (byte: number): string => byte.toString(16);

/** The first bit becomes the last. */
function reversed(bits: number): number {
  let result = 0;
  for (let i = 0; i < 32; i++) result = (result << 1) | ((bits >>> i) & 1);
  // Bit operations give signed numbers. Without this shift, a set top bit would put a minus sign
  // into the hex text.
  return result >>> 0;
}

/**
 * Bytes 1 to 3 follow the dot as two digits each: 64, 00 and 28 (hex) give `avc1.640028`.
 */
export function h264Codec(config: Uint8Array): string {
  return `avc1.${[...config.subarray(1, 4)].map((byte) => hex(byte).padStart(2, "0")).join("")}`;
}

/**
 * Joins profile, reversed compatibility flags, tier with level, and constraint bytes. Profile 1,
 * flags 60000000 (hex), level byte 93 and a first constraint byte of 90 (hex) give
 * `hvc1.1.6.L93.90`.
 */
export function h265Codec(config: Uint8Array): string {
  const space = ["", "A", "B", "C"][config[1] >> 6];
  const flags = new DataView(config.buffer, config.byteOffset).getUint32(2);
  const constraints = [...config.subarray(6, 12)];
  // Only zeros at the end are dropped; a zero between other bytes keeps its place.
  while (constraints.at(-1) === 0) constraints.pop();
  const fields = [
    `${space}${config[1] & 31}`,
    hex(reversed(flags)),
    `${config[1] & 32 ? "H" : "L"}${config[12]}`,
    ...constraints.map(hex),
  ];
  return `hvc1.${fields.join(".").toUpperCase()}`;
}

function videoCoding(view: View, entry: Box): TrackCoding | null {
  const known = { avc1: "avcC", avc3: "avcC", hvc1: "hvcC", hev1: "hvcC" }[entry.type];
  const config = boxes(view, entry.start + VIDEO_FIELDS, entry.end).find((box) => box.type === known);
  if (!known || !config) return null;
  const description = bytesOf(view, config.body, config.end);
  const codec = known === "avcC" ? h264Codec(description) : h265Codec(description);
  return { codec, description, height: view.getUint16(entry.start + 34), channels: 0, rate: 0 };
}

function soundCoding(view: View, entry: Box): TrackCoding | null {
  const at = entry.start;
  const version = view.getUint16(at + 16);
  const children = boxes(view, at + SOUND_FIELDS + (SOUND_EXTRA[version] ?? 0), entry.end);
  const wave = children.find((box) => box.type === "wave");
  const inside = wave ? boxes(view, wave.body, wave.end) : [];
  // The `esds` box is either a direct child of an `mp4a` entry or wrapped in a `wave` box.
  const esds = [...(entry.type === "mp4a" ? children : []), ...inside].find((box) => box.type === "esds");
  const description = esds && readEsds(view, esds)?.config;
  if (!description?.length) return null;
  // The top five bits of the first configuration byte complete the codec string: 12 (hex) gives
  // `mp4a.40.2`. Version 2 entries store the rate as a float; the others use 16.16 fixed point,
  // whose upper half is the whole number of hertz.
  return {
    codec: `mp4a.40.${description[0] >> 3}`,
    description,
    height: 0,
    channels: version === 2 ? view.getUint32(at + 48) : view.getUint16(at + 24),
    rate: version === 2 ? Math.round(view.getFloat64(at + 40)) : view.getUint32(at + 32) >>> 16,
  };
}

/** The coding of a track from the first entry of its sample descriptions, or the entry's type as a text. */
export function trackCoding(view: View, stsd: Box, kind: "vide" | "soun"): TrackCoding | string {
  // Skips the version, flags and entry count, 8 bytes in all.
  const start = stsd.body + 8;
  // An entry that claims to be longer than its parent box is cut off there.
  const end = Math.min(start + view.getUint32(start), stsd.end);
  const entry = { type: text4(view, start + 4), start, body: start + 8, end };
  return (kind === "vide" ? videoCoding(view, entry) : soundCoding(view, entry)) ?? entry.type;
}
