import type { SoundStepApi } from "./api";

type Bytes = Uint8Array<ArrayBuffer>;

const RATES = [
  96_000, 88_200, 64_000, 48_000, 44_100, 32_000, 24_000, 22_050, 16_000, 12_000, 11_025, 8000, 7350,
];
const DEFAULT_RATE_INDEX = 3;
const LOW_COMPLEXITY = 2;
const OBJECT_TYPES = [1, LOW_COMPLEXITY, 4, 5, 29];
const MAX_CONFIG_BYTES = 16;
/** Tag that marks the decoder configuration inside MPEG-4 descriptors. */
const CONFIG_TAG = 5;

function isValid(config: Uint8Array): boolean {
  if (config.length < 2) return false;
  const frequency = ((config[0] & 7) << 1) | (config[1] >> 7);
  const channels = (config[1] >> 3) & 15;
  return OBJECT_TYPES.includes(config[0] >> 3) && frequency < RATES.length && channels >= 1 && channels <= 7;
}

function make(rate: number, channels: number): Bytes {
  const known = RATES.indexOf(rate);
  const frequency = known < 0 ? DEFAULT_RATE_INDEX : known;
  return Uint8Array.of(
    (LOW_COMPLEXITY << 3) | (frequency >> 1),
    ((frequency & 1) << 7) | ((channels || 2) << 3),
  );
}

/**
 * Returns the decoder configuration from an MPEG-4 descriptor. `at` is the position after the descriptor's tag.
 * Returns null if no valid configuration is found.
 */
function configAt(data: Uint8Array, at: number): Bytes | null {
  let length = 0;
  let next = at;
  for (let i = 0; i < 4 && next < data.length; i++) {
    const byte = data[next++];
    length = (length << 7) | (byte & 0x7f);
    if (!(byte & 0x80)) break;
  }
  const config = data.slice(next, next + length);
  return length >= 2 && length <= MAX_CONFIG_BYTES && config.length === length && isValid(config)
    ? config
    : null;
}

export const aacConfig = {
  /**
   * Returns the plain decoder configuration. Some encoders wrap it in descriptors, and a film that contains these
   * descriptors would be silent.
   */
  normalizeAsc(description, rate, channels) {
    if (!description?.length) return make(rate, channels);
    if (description.length <= MAX_CONFIG_BYTES && isValid(description)) return description.slice();
    for (let i = 0; i < description.length - 2; i++) {
      const config = description[i] === CONFIG_TAG && configAt(description, i + 1);
      if (config) return config;
    }
    return make(rate, channels);
  },
} satisfies Partial<SoundStepApi>;

/** Returns the length of the ADTS header that some encoders put before each packet, or 0 if there is none. */
export function adtsHeader(data: Uint8Array): number {
  if (data.length <= 7 || data[0] !== 0xff || (data[1] & 0xf6) !== 0xf0) return 0;
  return data[1] & 1 ? 7 : 9;
}
