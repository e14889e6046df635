import { reasonOf } from "../../core/reasons";
import { VideoDecodeSource } from "../../engine/decode/api";
import { FrameStep } from "../../engine/frame-step/api";
import { type AudioFinish, VideoExportWC } from "../video/api";
import { isAppleBrowser } from "../video/config";
import type { SoundCodec } from "../video/sound-codecs";
import type { FilmMix } from "./api";
import { peakOf } from "./levels";
import type { AudioEncodeStats } from "./packets";

/** Maximum level (0 to 1) of sound that counts as silent. Silent films aren't checked for damaged sound. */
const MAX_QUIET_PEAK = 0.003;
/**
 * Minimum peak level of the exported sound, as a share of the original peak level. Sound below this level was damaged
 * by the encoder.
 */
const MIN_REMAINING_SHARE = 0.05;
/**
 * In films that are longer or larger than these limits, only the first seconds of the sound are checked for damage.
 */
const MAX_CHECKED_SECONDS = 240;
const MAX_CHECKED_BYTES = 512 * 1024 * 1024;
const CHECKED_START_SECONDS = 30;
/**
 * Seconds of sound that may be missing at the end of the film, because some encoders don't output their last samples.
 */
const MAX_MISSING_SECONDS = 0.5;

/**
 * Result of checking the sound of a finished film. `fault` tells why the encoded sound must be replaced by
 * uncompressed sound.
 */
export type Verdict = Pick<AudioFinish, "verify" | "outPeak"> & { fault?: string };

export interface Encoded {
  film: Blob;
  codec: SoundCodec;
  stats: AudioEncodeStats;
  mix: FilmMix;
  rate: number;
  duration: number;
}

const context = (rate: number) => new OfflineAudioContext(2, 1, rate);

/** Reads the first seconds of the film's sound. Resolves with null if that isn't possible. */
async function readStart(film: Blob, rate: number, maxSec: number): Promise<AudioBuffer | null> {
  const url = URL.createObjectURL(film);
  try {
    const decoded = VideoDecodeSource.decodeAudio(url, context(rate), { maxSec });
    return (await FrameStep.guard(decoded, FrameStep.TIMEOUT.decode, "đọc lại tiếng"))?.buffer ?? null;
  } catch {
    return null;
  } finally {
    URL.revokeObjectURL(url);
  }
}

const unreadable = (codec: SoundCodec, verify: string): Verdict =>
  isAppleBrowser()
    ? { verify, fault: `không đọc lại được tiếng ${codec.toUpperCase()} vừa xuất` }
    : { verify };

function compare(found: AudioBuffer, expected: number, codec: SoundCodec, verify: string): Verdict {
  const outPeak = peakOf(Array.from({ length: found.numberOfChannels }, (_, i) => found.getChannelData(i)));
  const lost = expected >= MAX_QUIET_PEAK && outPeak < expected * MIN_REMAINING_SHARE;
  return lost
    ? { verify: null, outPeak, fault: `tiếng ${codec.toUpperCase()} xuất ra bị im lặng` }
    : { verify, outPeak };
}

async function checkStart({ film, codec, mix, rate }: Encoded, window: number): Promise<Verdict> {
  const expected = mix.peak(window);
  const found = await readStart(film, rate, window);
  if (found) return compare(found, expected, codec, `ok (${window} giây đầu)`);
  return expected < MAX_QUIET_PEAK ? { verify: "skip" } : unreadable(codec, "không đọc lại được");
}

async function checkWhole({ film, codec, mix, rate }: Encoded): Promise<Verdict> {
  let reader: OfflineAudioContext;
  try {
    reader = context(rate);
  } catch {
    return { verify: "skip" };
  }
  try {
    const decoded = film.arrayBuffer().then((data) => reader.decodeAudioData(data));
    const found = await FrameStep.guard(decoded, FrameStep.TIMEOUT.decode, "đọc lại tiếng");
    return compare(found, mix.peak(), codec, "ok");
  } catch (error) {
    return unreadable(codec, `không đọc lại được (${reasonOf(error)})`);
  }
}

/** Checks the sound of a finished film, because some encoders write silence or nothing at all. */
export async function checkSound(encoded: Encoded): Promise<Verdict> {
  const { film, codec, stats, mix, duration } = encoded;
  const { noVerify, forceVerifyFail, verifyWindow } = VideoExportWC;
  if (!stats.chunks || stats.length < duration - MAX_MISSING_SECONDS) {
    return { verify: null, fault: `bộ mã hóa ${codec.toUpperCase()} không trả dữ liệu` };
  }
  if (stats.rateMismatch) {
    return { verify: null, fault: `bộ mã hóa đổi tần số lấy mẫu (${stats.outRate} Hz)` };
  }
  if (forceVerifyFail) return { verify: null, fault: "thử nghiệm" };
  if (noVerify || mix.peak() < MAX_QUIET_PEAK) return { verify: "skip" };
  const long = duration > MAX_CHECKED_SECONDS || film.size > MAX_CHECKED_BYTES;
  if (verifyWindow || long) return checkStart(encoded, verifyWindow || CHECKED_START_SECONDS);
  return checkWhole(encoded);
}
