import { reasonOf } from "../../core/reasons";
import { VideoDecodeSource } from "../../engine/decode/api";
import { FrameStep } from "../../engine/frame-step/api";
import { type AudioFinish, VideoExportWC } from "../video/api";
import { appleBrowser } from "../video/config";
import type { SoundCodec } from "../video/sound-codecs";
import type { MixResult } from "./api";
import type { AudioEncodeStats } from "./packets";

/** Too quiet to judge. */
const QUIET = 0.003;
/** Sound below this share of the mix was lost. */
const LOST = 0.05;
/** Of longer and larger films only the beginning is read again. */
const LONG = 240;
const LARGE = 512 * 1024 * 1024;
const WINDOW = 30;
/** Encoders may keep so many seconds at the end. */
const MISSING = 0.5;

/** What a check found: `fault` is the reason why the film needs its sound uncompressed. */
export type Verdict = Pick<AudioFinish, "verify" | "outPeak"> & { fault?: string };

export interface Encoded {
  film: Blob;
  codec: SoundCodec;
  stats: AudioEncodeStats;
  mix: MixResult;
  rate: number;
  duration: number;
}

const context = (rate: number) => new OfflineAudioContext(2, 1, rate);

/** The sound of the first seconds; null when it cannot be read. */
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
  appleBrowser() ? { verify, fault: `không đọc lại được tiếng ${codec.toUpperCase()} vừa xuất` } : { verify };

function compare(found: AudioBuffer, expected: number, codec: SoundCodec, verify: string): Verdict {
  const outPeak = FrameStep.peak(found);
  const lost = expected >= QUIET && outPeak < expected * LOST;
  return lost
    ? { verify: null, outPeak, fault: `tiếng ${codec.toUpperCase()} xuất ra bị im lặng` }
    : { verify, outPeak };
}

async function checkStart({ film, codec, mix, rate }: Encoded, window: number): Promise<Verdict> {
  const expected = FrameStep.peakRange(mix.buffer, 0, window);
  const found = await readStart(film, rate, window);
  if (found) return compare(found, expected, codec, `ok (${window} giây đầu)`);
  return expected < QUIET ? { verify: "skip" } : unreadable(codec, "không đọc lại được");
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
    return compare(found, mix.peak, codec, "ok");
  } catch (error) {
    return unreadable(codec, `không đọc lại được (${reasonOf(error)})`);
  }
}

/** Reads the sound of a finished film again: some encoders write silence, or nothing. */
export async function checkSound(encoded: Encoded): Promise<Verdict> {
  const { film, codec, stats, mix, duration } = encoded;
  const { noVerify, forceVerifyFail, verifyWindow } = VideoExportWC;
  if (!stats.chunks || stats.length < duration - MISSING) {
    return { verify: null, fault: `bộ mã hóa ${codec.toUpperCase()} không trả dữ liệu` };
  }
  if (stats.rateMismatch) {
    return { verify: null, fault: `bộ mã hóa đổi tần số lấy mẫu (${stats.outRate} Hz)` };
  }
  if (forceVerifyFail) return { verify: null, fault: "thử nghiệm" };
  if (noVerify || mix.peak < QUIET) return { verify: "skip" };
  const long = duration > LONG || film.size > LARGE;
  if (verifyWindow || long) return checkStart(encoded, verifyWindow || WINDOW);
  return checkWhole(encoded);
}
