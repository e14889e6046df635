import { writePcm } from "../../engine/pcm";
import type { Stereo } from "./api";

type Bytes = Uint8Array<ArrayBuffer>;

const CHANNELS = 2;
export const FRAME_BYTES = CHANNELS * 2;
/** Value of the `flags` field in the header of an MP4 track: the track is enabled and part of the film. */
const ENABLED_IN_FILM = 3;
const MATRIX = [0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000];
const UNDETERMINED_LANGUAGE = 0x55c4;

const u16 = (n: number): number[] => [(n >>> 8) & 255, n & 255];
const u32 = (n: number): number[] => [...u16(n >>> 16), ...u16(n)];
const ascii = (text: string): number[] => Array.from(text, (letter) => letter.charCodeAt(0));
const zeros = (n: number): number[] => Array(n).fill(0);

function box(type: string, ...parts: (readonly number[] | Bytes)[]): Bytes {
  const size = parts.reduce((sum, { length }) => sum + length, 8);
  const data = new Uint8Array(size);
  data.set([...u32(size), ...ascii(type)]);
  let at = 8;
  for (const part of parts) {
    data.set(part, at);
    at += part.length;
  }
  return data;
}

const fullBox = (type: string, flags: number, ...parts: (readonly number[] | Bytes)[]): Bytes =>
  box(type, u32(flags), ...parts);

export interface SoundTrackSettings {
  id: number;
  rate: number;
  frames: number;
  /** Duration of the sound track, in the film's time units. */
  duration: number;
  /** Position of the first sound sample in the file, in bytes. */
  dataStart: number;
}

/**
 * Returns the MP4 tables that describe where the sound samples are in the file. The samples are grouped into chunks
 * of one second; the last chunk contains the rest.
 */
function sampleTables({ rate, frames, dataStart }: SoundTrackSettings): Bytes[] {
  const whole = Math.floor(frames / rate);
  const rest = frames % rate;
  const runs = [...(whole ? [[1, rate, 1]] : []), ...(rest ? [[whole + 1, rest, 1]] : [])];
  const offsets = Array.from(
    { length: Math.ceil(frames / rate) },
    (_, i) => dataStart + i * rate * FRAME_BYTES,
  );
  const entry = box(
    "sowt",
    zeros(6),
    u16(1),
    zeros(8),
    u16(CHANNELS),
    u16(16),
    zeros(4),
    u16(rate),
    zeros(2),
  );
  return [
    fullBox("stsd", 0, u32(1), entry),
    fullBox("stts", 0, u32(1), u32(frames), u32(1)),
    fullBox("stsc", 0, u32(runs.length), runs.flat().flatMap(u32)),
    fullBox("stsz", 0, u32(FRAME_BYTES), u32(frames)),
    fullBox("stco", 0, u32(offsets.length), offsets.flatMap(u32)),
  ];
}

/**
 * Returns the `trak` box of an MP4 file for a sound track with uncompressed 16-bit stereo sound. The box contains the
 * track's settings and the positions of its samples, but not the samples.
 */
export function soundTrack(settings: SoundTrackSettings): Bytes {
  const { id, rate, frames, duration } = settings;
  const layerAndVolume = [...zeros(8), ...u16(0), ...u16(1), ...u16(0x100), ...u16(0)];
  return box(
    "trak",
    fullBox(
      "tkhd",
      ENABLED_IN_FILM,
      zeros(8),
      u32(id),
      u32(0),
      u32(duration),
      layerAndVolume,
      MATRIX.flatMap(u32),
      zeros(8),
    ),
    box(
      "mdia",
      fullBox("mdhd", 0, zeros(8), u32(rate), u32(frames), u16(UNDETERMINED_LANGUAGE), u16(0)),
      fullBox("hdlr", 0, u32(0), ascii("soun"), zeros(12), ascii("SoundHandler\0")),
      box(
        "minf",
        fullBox("smhd", 0, zeros(4)),
        box("dinf", fullBox("dref", 0, u32(1), fullBox("url ", 1))),
        box("stbl", ...sampleTables(settings)),
      ),
    ),
  );
}

/** Returns a sound as 16-bit stereo samples. */
export function pcmOf(sound: Stereo): Bytes {
  const view = new DataView(new ArrayBuffer(sound[0].length * FRAME_BYTES));
  for (const [channel, samples] of sound.entries()) writePcm(view, channel * 2, FRAME_BYTES, samples);
  return new Uint8Array(view.buffer);
}
