/*
 * Turns the outcome of a film's sound export into a report: plain fields, one line of information,
 * and messages grouped by kind. `reportOf` passes the same `FinishedSound` to one function for
 * each of these, and none of them changes it. The tests for risky codecs and excessive loudness
 * are shared, so that the different parts of a report agree. The mix and the statistics may be
 * null, in which case the fields fall back to 0, null or empty lists.
 */
import { FrameStep } from "../../engine/frame-step/api";
import type { AudioFinish, EncoderConfig, SoundFields, SoundReport } from "../video/api";
import { SOUND_CODECS, type SoundCodec } from "../video/sound-codecs";
import type { FilmMix } from "./api";
import type { AudioEncodeStats } from "./packets";

/** Maximum level of a film's sound that counts as silent. */
const MAX_SILENT_PEAK = 0.0005;

/** Level above which clipping becomes audible. Loud music often exceeds full scale slightly. */
const MIN_CLIPPING_PEAK = 1.06;

/**
 * Full scale (1) is 0 dB, a peak of 2 gives 6 and one of 0.5 gives -6. A peak of 0 would give
 * -Infinity, so callers must rule it out first.
 */
const decibels = (peak: number): number => Math.round(20 * Math.log10(peak));

const isTooLoud = (mix: FilmMix | null): boolean => (mix?.peak() ?? 0) > MIN_CLIPPING_PEAK;

/**
 * The `in` test comes first, because a mode that isn't a key of `SOUND_CODECS` has no entry to
 * read. The type predicate lets `fileWarnings` look up the codec's name.
 */
const isRisky = (mode: AudioFinish["mode"]): mode is SoundCodec =>
  mode in SOUND_CODECS && !SOUND_CODECS[mode as SoundCodec].isPlayedEverywhere;

/**
 * `hasAudio` tells a film without sound layers from one that lost its sound: with mode "none",
 * only the latter gets a message in `losses`.
 */
export interface FinishedSound {
  config: EncoderConfig;
  hasAudio: boolean;
  mix: FilmMix | null;
  stats: AudioEncodeStats | null;
  finished: AudioFinish;
}

/**
 * An empty `reason` or `verify` becomes null. `audioOutPeak` is left out if it wasn't measured,
 * while a measured 0 is kept.
 */
function fieldsOf({ config, mix, stats, finished }: FinishedSound): SoundFields {
  const { mode, reason, verify, outPeak } = finished;
  return {
    audioSources: mix?.sources ?? 0,
    audioCodec: mode === "pcm" ? "pcm-s16" : (config.audio?.codec ?? null),
    iosAudioOk: !isRisky(mode),
    audioMode: mode,
    audioReason: reason || null,
    audioVerify: verify || null,
    audioChunks: stats?.chunks ?? 0,
    audioAdts: stats?.adts ?? 0,
    audioDesc: stats?.desc ?? null,
    audioAsc: stats?.descFixed ?? null,
    audioOutRate: stats?.outRate ?? null,
    audioFirstTs: stats?.firstTs ?? null,
    mixPeak: mix?.peak() ?? 0,
    audioFails: mix?.notes.fails ?? [],
    audioSkipped: mix?.notes.skipped ?? [],
    audioMixed: Boolean(mix),
    audioViaWebCodecs: mix?.notes.viaWebCodecs ?? [],
    ...(outPeak === undefined ? {} : { audioOutPeak: outPeak }),
  };
}

function infoOf({ hasAudio, mix, stats, finished: { mode, verify } }: FinishedSound): string {
  if (mode === "none") return hasAudio ? "KHÔNG CÓ" : "không có lớp tiếng";
  const peak = mix?.peak();
  const level = peak ? `${decibels(peak)} dB` : "im lặng";
  // `desc` is hexadecimal text followed by its length, such as "1210 (2B)", so it can't be
  // compared for equality. If it starts with the written configuration "1210", nothing was
  // repaired. A longer description that merely contains these bytes further on counts as repaired.
  const repaired = mode === "aac" && stats?.descFixed && !stats.desc?.startsWith(stats.descFixed);
  // Entries that don't apply are falsy and are filtered out below. The result of the check is
  // hidden if it was skipped or if the sound is too loud, which is then told instead.
  const parts = [
    mode === "pcm" ? "PCM 16-bit (.mov)" : mode.toUpperCase(),
    mix && `${mix.sources} nguồn, đỉnh ${level}`,
    repaired && "đã sửa cấu hình AAC",
    mode === "aac" && stats?.adts && "bỏ đầu ADTS",
    isTooLoud(mix) && "QUÁ TO, bị cắt đỉnh",
    verify && verify !== "skip" && !isTooLoud(mix) && `kiểm tra: ${verify}`,
  ];
  return parts.filter(Boolean).join(", ");
}

function fileWarnings({ mode, reason }: AudioFinish): string[] {
  if (isRisky(mode)) {
    return [
      `Trình duyệt này không có bộ mã hóa AAC: tiếng trong video là ${SOUND_CODECS[mode].name} — máy tính phát được, iPad / iPhone có thể KHÔNG có tiếng. Xuất trên Chrome / Edge Windows hoặc Safari để có AAC.`,
    ];
  }
  if (mode !== "pcm") return [];
  return [
    `Tiếng được ghi dạng PCM trong tệp .MOV (${reason}) — iPad / iPhone / máy tính phát được bình thường, tệp lớn hơn một chút.`,
  ];
}

function soundWarnings({ hasAudio, mix }: FinishedSound): string[] {
  // If files failed or were skipped, they may be the cause of the silence. `losses` names them, so
  // the warning about silence is held back.
  const isComplete = !mix?.notes.fails.length && !mix?.notes.skipped.length;
  const texts = [
    hasAudio &&
      mix?.sources &&
      isComplete &&
      mix.peak() < MAX_SILENT_PEAK &&
      "Tiếng trộn ra gần như IM LẶNG (âm lượng = 0, lớp bị tắt tiếng hoặc tệp tiếng trống?).",
    isTooLoud(mix) &&
      `Tiếng QUÁ TO: đỉnh +${decibels(mix!.peak())} dB, phần vượt 0 dB bị cắt nên nghe rè. Hãy giảm âm lượng các lớp tiếng rồi xuất lại.`,
    hasAudio &&
      mix?.sources === 0 &&
      "Có lớp tiếng nhưng không lớp nào nằm trong thời lượng xuất / đang bật tiếng — video sẽ không có tiếng.",
  ];
  // Conditions that fail leave values such as false, null, undefined or 0 in the list, not only
  // false.
  return texts.filter((text) => typeof text === "string");
}

function losses({ hasAudio, mix, finished: { mode, reason } }: FinishedSound): string[] {
  // Without a mix there are no notes, and both lists are empty.
  const { fails = [], skipped = [] } = mix?.notes ?? {};
  const time = Math.round(FrameStep.TIMEOUT.decode / 1000);
  // Failed files share one message, but each skipped layer gets its own.
  return [
    ...(fails.length ? [`Không đọc được tiếng của: ${fails.join(", ")} — phần tiếng đó sẽ bị thiếu.`] : []),
    ...skipped.map(
      (label) =>
        `Bỏ qua tiếng của lớp ${label}: đọc tiếng quá ${time} giây (tệp lỗi hoặc trình duyệt không đọc được) — video vẫn xuất, thiếu phần tiếng này.`,
    ),
    ...(hasAudio && mode === "none"
      ? [`Video sẽ KHÔNG có tiếng: ${reason || "trình duyệt không hỗ trợ"}`]
      : []),
  ];
}

export const reportOf = (sound: FinishedSound): SoundReport => ({
  fields: fieldsOf(sound),
  info: infoOf(sound),
  fileWarnings: sound.hasAudio ? fileWarnings(sound.finished) : [],
  soundWarnings: soundWarnings(sound),
  losses: losses(sound),
});
