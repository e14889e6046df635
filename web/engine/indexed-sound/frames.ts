/** The kind of encoded sound that a file without an index contains. */
export interface SoundFormat {
  codec: "A_MPEG/L3" | "A_AAC";
  /** What decoders of AAC must know beforehand. */
  setup?: Uint8Array<ArrayBuffer>;
  rate: number;
  channels: number;
  samplesPerFrame: number;
  /** Returns the size in bytes of the frame at a position, or 0 if no frame of this format begins there. */
  frameSize(bytes: Uint8Array, at: number): number;
  /** Returns how many bytes of the frame at a position aren't part of the encoded sound, but belong to the file format. */
  headerSize(bytes: Uint8Array, at: number): number;
  /** Whether the frame at a position contains no sound, but facts that the encoder has stored, such as the length. */
  isNote(bytes: Uint8Array, at: number): boolean;
}

/** The first frame of an MP3 file often tells how long the sound is, and how many silent samples precede it. */
export interface EncoderNote {
  frames: number;
  leadIn: number;
}

/**
 * Number of bytes from which the program can tell what begins at a position of the file: a frame of sound, a frame with
 * a note of the encoder, or a tag with the title and other texts.
 */
export const LOOK_AHEAD_BYTES = 256;

const textAt = (bytes: Uint8Array, at: number, length: number): string =>
  String.fromCharCode(...bytes.subarray(at, at + length));

/**
 * Returns four bytes as a number. Comparing numbers is much faster than comparing texts, and is done for each frame.
 */
const wordAt = (bytes: Uint8Array, at: number): number =>
  (bytes[at]! << 24) | (bytes[at + 1]! << 16) | (bytes[at + 2]! << 8) | bytes[at + 3]!;

/**
 * Encoders leave a note in the first frame of an MP3 file. These are the names with which such notes begin, as numbers.
 */
const XING = 0x58696e67;
const INFO = 0x496e666f;
const VBRI = 0x56425249;
const VBRI_OFFSET = 36;

const KILOBITS = [32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320];
const LOW_KILOBITS = [8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160];
const MPEG1 = 3;
/** Sampling rates of MPEG 1. The later versions use a half and a quarter of them. */
const MP3_RATES = [44_100, 48_000, 32_000];
/**
 * The sampling rates of MP3 sounds are divided by one of these numbers. The version in the frame header is the index in
 * this list.
 */
const RATE_DIVISORS = [4, 0, 2, 1];

/** Returns the bits of a frame header that are the same in all frames of a sound; 0 if this is no MP3 frame. */
function mp3Kind(bytes: Uint8Array, at: number): number {
  const second = bytes[at + 1]!;
  const third = bytes[at + 2]!;
  const bitrate = third >> 4;
  const isFrame =
    bytes[at] === 0xff &&
    (second & 0xe6) === 0xe2 &&
    (second & 0x18) !== 0x08 &&
    bitrate > 0 &&
    bitrate < 15 &&
    (third & 0x0c) !== 0x0c;
  return isFrame ? (second & 0x18) | ((third & 0x0c) << 8) | (bytes[at + 3]! >> 6 === 3 ? 1 : 2) : 0;
}

function mp3Format(head: Uint8Array): SoundFormat | null {
  const kind = mp3Kind(head, 0);
  if (!kind) return null;
  const version = (head[1]! >> 3) & 3;
  const rate = MP3_RATES[(head[2]! >> 2) & 3]! / RATE_DIVISORS[version]!;
  const channels = kind & 3;
  const isFirstVersion = version === MPEG1;
  const kilobits = isFirstVersion ? KILOBITS : LOW_KILOBITS;
  const samplesPerFrame = isFirstVersion ? 1152 : 576;
  const noteAt = noteOffset(isFirstVersion, channels);
  return {
    codec: "A_MPEG/L3",
    rate,
    channels,
    samplesPerFrame,
    frameSize(bytes, at) {
      if (mp3Kind(bytes, at) !== kind) return 0;
      const third = bytes[at + 2]!;
      const bits = kilobits[(third >> 4) - 1]! * 1000 * samplesPerFrame;
      return Math.floor(bits / 8 / rate) + ((third >> 1) & 1);
    },
    headerSize: () => 0,
    isNote(bytes, at) {
      const word = wordAt(bytes, at + noteAt);
      return word === XING || word === INFO || wordAt(bytes, at + VBRI_OFFSET) === VBRI;
    },
  };
}

const noteOffset = (isFirstVersion: boolean, channels: number): number => {
  if (isFirstVersion) return channels === 1 ? 21 : 36;
  return channels === 1 ? 13 : 21;
};

/** Samples by which decoders delay the sound, in addition to what the encoder has noted. */
const DECODER_DELAY = 529;

/**
 * The first frame of an MP3 file may contain a note of the encoder, which tells the length of the sound. Returns this
 * note. Returns null if the note doesn't tell the length in the usual way.
 */
export function readNote(format: SoundFormat, head: Uint8Array): EncoderNote | null {
  const none = { frames: 0, leadIn: 0 };
  if (!format.isNote(head, 0)) return none;
  const noteAt = noteOffset(format.samplesPerFrame === 1152, format.channels);
  const view = new DataView(head.buffer, head.byteOffset + noteAt);
  const fields = view.getUint32(4);
  if (wordAt(head, VBRI_OFFSET) === VBRI || !(fields & 1)) return null;
  const encoderAt = 12 + (fields & 2 ? 4 : 0) + (fields & 4 ? 100 : 0) + (fields & 8 ? 4 : 0);
  if (!["LAME", "Lavf", "Lavc"].includes(textAt(head, noteAt + encoderAt, 4))) return none;
  const delay = view.getUint16(encoderAt + 21) >> 4;
  return { frames: view.getUint32(8), leadIn: delay + DECODER_DELAY };
}

const AAC_RATES = [
  96_000, 88_200, 64_000, 48_000, 44_100, 32_000, 24_000, 22_050, 16_000, 12_000, 11_025, 8000, 7350,
];
const AAC_CHANNELS = [0, 1, 2, 3, 4, 5, 6, 8];

function aacFormat(head: Uint8Array): SoundFormat | null {
  const [, , third = 0, fourth = 0] = head;
  const profile = (third >> 6) + 1;
  const rateIndex = (third >> 2) & 15;
  const layout = ((third & 1) << 2) | (fourth >> 6);
  const rate = AAC_RATES[rateIndex];
  const channels = AAC_CHANNELS[layout]!;
  const headerSize = (bytes: Uint8Array, at: number) => (bytes[at + 1]! & 1 ? 7 : 9);
  const format: SoundFormat = {
    codec: "A_AAC",
    setup: new Uint8Array([(profile << 3) | (rateIndex >> 1), ((rateIndex & 1) << 7) | (layout << 3)]),
    rate: rate ?? 0,
    channels,
    samplesPerFrame: 1024,
    frameSize(bytes, at) {
      const isSame =
        bytes[at] === 0xff &&
        (bytes[at + 1]! & 0xf6) === 0xf0 &&
        (bytes[at + 2]! & 0xfd) === (third & 0xfd) &&
        (bytes[at + 3]! & 0xc0) === (fourth & 0xc0) &&
        !(bytes[at + 6]! & 3);
      const size = ((bytes[at + 3]! & 3) << 11) | (bytes[at + 4]! << 3) | (bytes[at + 5]! >> 5);
      return isSame && size > headerSize(bytes, at) ? size : 0;
    },
    headerSize,
    isNote: () => false,
  };
  return rate && channels && format.frameSize(head, 0) ? format : null;
}

/**
 * Recognises an MP3 or raw AAC sound by its first frame. Returns null for other formats, and for rare variants of these
 * two.
 */
export const formatOf = (head: Uint8Array): SoundFormat | null => mp3Format(head) ?? aacFormat(head);

const ID3V1_BYTES = 128;
const APE_HEADER_BYTES = 32;

/** Returns the size in bytes of the tag at a position, or 0 if there is none. Tags contain texts such as the title. */
export function tagSize(bytes: Uint8Array, at: number): number {
  const view = new DataView(bytes.buffer, bytes.byteOffset + at, bytes.length - at);
  if (textAt(bytes, at, 3) === "TAG") return ID3V1_BYTES;
  if (textAt(bytes, at, 8) === "APETAGEX" && view.byteLength >= APE_HEADER_BYTES)
    return APE_HEADER_BYTES + view.getUint32(12, true);
  if (textAt(bytes, at, 3) !== "ID3" || view.byteLength < 10) return 0;
  const [a = 0, b = 0, c = 0, d = 0] = bytes.subarray(at + 6, at + 10);
  if ((a | b | c | d) & 0x80) return 0;
  const hasFooter = bytes[at + 3] === 4 && bytes[at + 5]! & 0x10;
  return 10 + ((a << 21) | (b << 14) | (c << 7) | d) + (hasFooter ? 10 : 0);
}
