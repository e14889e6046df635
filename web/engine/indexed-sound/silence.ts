/** Encoded sound whose length is known without decoding it. */
export interface SoundPacket {
  data: Uint8Array<ArrayBuffer>;
  seconds: number;
}

/** What is needed to fill gaps between the packets of an encoded sound. */
export interface Filling {
  silent: SoundPacket;
  /** Returns how many seconds of sound a packet contains. The times in a file don't tell this if there is a gap. */
  secondsOf(packet: Uint8Array): number;
}

const bits = (value: number, length: number): string => value.toString(2).padStart(length, "0");

/** Sample rates of AAC sounds. AAC files contain the index of a rate in this list. */
const AAC_RATES = [
  96_000, 88_200, 64_000, 48_000, 44_100, 32_000, 24_000, 22_050, 16_000, 12_000, 11_025, 8000,
];
const AAC_PACKET_SAMPLES = 1024;
/**
 * Kinds of AAC whose packets have the same structure, by their numbers in AAC files: AAC-LC (2), HE-AAC (5) and HE-AAC
 * v2 (29).
 */
const AAC_KINDS = [2, 5, 29];
/**
 * The channels in a packet, by the number that stands for the arrangement of the loudspeakers in AAC files. "1" is a
 * single channel, "2" a pair, and "L" the channel for low tones.
 */
const AAC_ELEMENTS = ["", "1", "2", "12", "121", "122", "122L", "1222L"];

/**
 * Two parts of a silent AAC packet. All their bits are 0. `AAC_WINDOW` tells how the packet overlaps with its
 * neighbours. `AAC_CHANNEL` sets the volume of a channel and turns off three optional encoding methods.
 */
const AAC_WINDOW = bits(0, 11);
const AAC_CHANNEL = bits(0, 11);

function silentAac(elements: string): Uint8Array<ArrayBuffer> {
  const counts: Record<string, number> = {};
  let packet = "";
  for (const element of elements) {
    const number = counts[element] ?? 0;
    counts[element] = number + 1;
    if (element === "2")
      packet += `${bits(1, 3)}${bits(number, 4)}1${AAC_WINDOW}00${AAC_CHANNEL}${AAC_CHANNEL}`;
    else packet += `${bits(element === "L" ? 3 : 0, 3)}${bits(number, 4)}${AAC_WINDOW}${AAC_CHANNEL}`;
  }
  const bytes = `${packet}111`.match(/.{1,8}/g)!;
  return Uint8Array.from(bytes, (byte) => Number.parseInt(byte.padEnd(8, "0"), 2));
}

function descriptionOf({ description }: AudioDecoderConfig): Uint8Array {
  if (!description) return new Uint8Array();
  return ArrayBuffer.isView(description)
    ? new Uint8Array(description.buffer, description.byteOffset, description.byteLength)
    : new Uint8Array(description);
}

function aacFilling(config: AudioDecoderConfig): Filling | null {
  const [first = 0, second = 0] = descriptionOf(config);
  const rate = AAC_RATES[((first & 7) << 1) | (second >> 7)];
  const elements = AAC_ELEMENTS[(second >> 3) & 15];
  if (!(rate && elements && AAC_KINDS.includes(first >> 3))) return null;
  const seconds = AAC_PACKET_SAMPLES / rate;
  return { silent: { data: silentAac(elements), seconds }, secondsOf: () => seconds };
}

/** Seconds of sound in one frame of an Opus packet. The first five bits of the packet choose one of these. */
const OPUS_SECONDS = [
  ...[0.01, 0.02, 0.04, 0.06, 0.01, 0.02, 0.04, 0.06, 0.01, 0.02, 0.04, 0.06, 0.01, 0.02, 0.01, 0.02],
  ...[
    0.0025, 0.005, 0.01, 0.02, 0.0025, 0.005, 0.01, 0.02, 0.0025, 0.005, 0.01, 0.02, 0.0025, 0.005, 0.01,
    0.02,
  ],
];

/** An Opus packet has one frame, two, or as many as its second byte says. */
function opusSeconds([first = 0, second = 0]: Uint8Array): number {
  const frames = [1, 2, 2, second & 63][first & 3]!;
  return OPUS_SECONDS[first >> 3]! * frames;
}

/**
 * Position of two numbers in the description of an Opus sound with more than two channels: the number of all its
 * streams, and the number of those that are stereo.
 */
const OPUS_STREAMS_AT = 19;

/**
 * Returns a silent packet. Surround sound consists of several streams. In a packet, each stream but the last is
 * preceded by its length.
 */
function silentOpus(config: AudioDecoderConfig): Uint8Array<ArrayBuffer> | null {
  const { numberOfChannels } = config;
  const surround = numberOfChannels > 2 ? descriptionOf(config).subarray(OPUS_STREAMS_AT) : null;
  const [streams = 0, pairs = 0] = surround ?? [1, numberOfChannels - 1];
  if (!streams) return null;
  const silent = Array.from({ length: streams }, (_, i) => {
    const kind = i < pairs ? 0xfc : 0xf8;
    return i < streams - 1 ? [kind, 2, 0xff, 0xfe] : [kind, 0xff, 0xfe];
  });
  return Uint8Array.from(silent.flat());
}

function opusFilling(config: AudioDecoderConfig): Filling | null {
  const data = silentOpus(config);
  if (!data) return null;
  return { silent: { data, seconds: opusSeconds(data) }, secondsOf: opusSeconds };
}

/** Returns what is needed to fill gaps in a sound; null if the sound has no simple silent packet. */
export function fillingFor(codec: string | null, config: AudioDecoderConfig): Filling | null {
  if (codec === "aac") return aacFilling(config);
  return codec === "opus" ? opusFilling(config) : null;
}
