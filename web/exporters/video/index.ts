/*
 * Registers the exporter that turns the composition into a film and decides how a run encodes it.
 * `run` first prepares clips that play backwards and looks for sound, then `_run2` chooses between
 * encoding frame by frame and recording during playback. Encoding frame by frame goes through
 * `encoded`, which can repeat the whole export once after an encoder failure. What the browser can
 * do is checked when the module loads, and this determines the formats and the description that
 * users see.
 */
import { exporters } from "../../core/registry";
import "./keep-alive";
import "./recorder-types";
import { App } from "../../core/app";
import type { ExportContext, ExportResult } from "../../core/defs";
import { FrameStep } from "../../engine/frame-step/api";
import { Engine } from "../../engine/playback/api";
import { VideoReverse } from "../../engine/reverse/api";
import { filmSize } from "../../model/film-size";
import { UI } from "../../ui/api";
import {
  type EncoderConfig,
  VideoExporter,
  type VideoExporterDef,
  VideoExportMime,
  VideoExportWC,
} from "./api";
import "./config";
import { EncoderFailure } from "./pictures";
import { exportFrames } from "./run";

const NO_ENCODER = "Trình duyệt không hỗ trợ mã hóa H.264 + AAC (WebCodecs).";
const DESCRIPTION =
  "Xuất cả bố cục kèm âm thanh. Từng khung hình được dựng xong rồi mới ghi, nên video luôn mượt, đủ hình và đủ tiếng; máy chậm chỉ xuất lâu hơn. Giữ cửa sổ này ở phía trước để xuất nhanh nhất (xong sẽ có thông báo).";

/** Returns the message for users whose film is recorded during playback although they haven't asked for that. */
const whyRecorded = (): string =>
  `Phim được ghi trong lúc phát, nên máy chậm có thể làm mất khung hình: ${
    isSecureContext
      ? "trình duyệt này không có bộ mã hóa video cần thiết."
      : "trình duyệt chỉ dựng được từng khung khi trang mở bằng https://."
  }`;

/**
 * Whether the browser can encode films frame by frame. It can't on pages that were loaded from another computer
 * without encryption.
 */
const drawsEachFrame = VideoExportWC.basic();

/**
 * Each entry holds the id, the label and whether this browser offers the format. Entries with
 * false are filtered out of the select box, while `auto` is always offered.
 */
const formats: [string, string, boolean][] = [
  [
    "auto",
    drawsEachFrame
      ? "Tự chọn — MP4 dựng từng khung (mượt, đủ hình, đủ tiếng)"
      : "Tự chọn — ghi thời gian thực",
    true,
  ],
  ["mp4aac", "MP4 H.264 + AAC, dựng từng khung (WebCodecs)", drawsEachFrame],
  ["mp4", "MP4 ghi thời gian thực (MediaRecorder — cách cũ)", VideoExportMime.pick("mp4") !== null],
  ["webm", "WebM ghi thời gian thực (VP9/VP8 + Opus)", VideoExportMime.pick("webm") !== null],
];

const qualities: [string, string][] = [
  ["low", "Thấp (nhẹ, gửi nhanh)"],
  ["medium", "Vừa"],
  ["high", "Cao (khuyên dùng)"],
  ["veryhigh", "Rất cao (tệp lớn)"],
];

/**
 * Prepares clips that play backwards, whose frames must be decoded first. Cancelling ends only the waiting, not the
 * preparation.
 */
async function prepareReversed({ onProgress, signal }: ExportContext): Promise<void> {
  // The preparation goes on after a cancellation, so its late reports must not reach the progress
  // display any more.
  const report = (fraction: number) => {
    if (!signal?.aborted) onProgress(0, `Chuẩn bị video phát ngược... ${Math.round(fraction * 100)}%`);
  };
  // An error after a cancellation is swallowed, so this function resolves normally and the caller
  // has to check `signal` itself. Without a cancellation, the error ends the export.
  await FrameStep.guard(VideoReverse.prepareAll(report), 0, "", signal).catch((error) => {
    if (!signal?.aborted) throw error;
  });
}

/**
 * Resolves with null if no configuration is found, and the callers then choose another way or
 * throw. A frame rate of 0 counts as 30.
 */
function encoderFor({ options }: ExportContext, hasAudio: boolean): Promise<EncoderConfig | null> {
  const { comp } = App.project;
  const bitrate = App.VideoExportBitrate(options, comp);
  const [width, height] = filmSize(comp.width, comp.height);
  return VideoExportWC.config(width, height, comp.fps || 30, bitrate, hasAudio, 48_000);
}

/** Encodes the film. If the graphics card's encoder fails or stops answering, starts again with the processor. */
async function encoded(
  context: ExportContext,
  config: EncoderConfig,
  hasAudio: boolean,
): Promise<ExportResult> {
  try {
    // The `await` is necessary. If the promise were returned directly, its rejection would bypass
    // the `catch` below.
    return await exportFrames(context, config, hasAudio);
  } catch (error) {
    // Only a failure of the encoder itself is worth a second attempt. Other errors are passed on,
    // and so is a failure of the processor's encoder, since there is nothing left to switch to.
    if (!(error instanceof EncoderFailure) || config.video.hardwareAcceleration === "prefer-software")
      throw error;
    console.warn("[Xuất] bộ mã hóa video lỗi, làm lại bằng CPU:", error);
    VideoExportWC.cardFails = true;
    const other = await encoderFor(context, hasAudio);
    // Reports the first failure, because it is the real reason why there is no film.
    if (!other) throw error;
    context.onProgress(0, "Bộ mã hóa của card đồ họa bị lỗi — làm lại phim bằng CPU...");
    // This attempt starts again from the beginning with the new configuration. It runs outside the
    // `try`, so a second failure reaches the caller and can't cause a loop.
    return exportFrames(context, other, hasAudio);
  }
}

const members: Omit<VideoExporterDef, "_runMR"> = {
  id: "video",
  label: "Video (MP4 / WebM)",
  order: 10,
  ext: "mp4",
  description: drawsEachFrame ? DESCRIPTION : `Xuất cả bố cục kèm âm thanh. ${whyRecorded()}`,
  options: [
    {
      key: "format",
      type: "select",
      label: "Định dạng",
      options: formats.filter(([, , offered]) => offered).map(([id, label]) => [id, label] as const),
      default: "auto",
    },
    { key: "quality", type: "select", label: "Chất lượng", options: qualities, default: "high" },
    {
      key: "bitrate",
      type: "number",
      label: "Bitrate tự đặt (Mbps, 0 = theo Chất lượng)",
      min: 0,
      max: 80,
      step: 1,
      default: 0,
    },
    { key: "noAudio", type: "checkbox", label: "Xuất không có tiếng", default: false },
  ],

  // Predicts the extension before the export runs. With `auto`, it is "webm" only if the browser
  // has neither a `VideoEncoder` nor an MP4 type that it can record.
  extFor({ format }) {
    const recorded =
      format === "auto" && !("VideoEncoder" in globalThis) && !VideoExportMime.mp4List().length;
    return format === "webm" || recorded ? "webm" : "mp4";
  },

  // Asks the user only if `filmSize` changes the width or the height. WebM films and unchanged
  // sizes are accepted without a question.
  agree({ format }) {
    const { width, height } = App.project.comp;
    const [w, h] = filmSize(width, height);
    if (format === "webm" || (w === width && h === height)) return true;
    const why = `Bố cục ${width} × ${height} lớn hơn mức mà bộ mã hóa video làm được.`;
    return UI.confirm(`${why} Phim sẽ được thu nhỏ còn ${w} × ${h}, hình vẫn đủ.`, `Xuất ${w} × ${h}`);
  },

  async run(context) {
    const { options, onProgress, signal } = context;
    const format = String(options.format || "auto");
    await prepareReversed(context);
    // A cancelled preparation doesn't throw, so without this check the export would go on.
    if (signal?.aborted) return { cancelled: true };
    // A film without sound doesn't need the audio tracks, so probing them is skipped.
    if (options.noAudio) return VideoExporter._run2(context, format, false);
    onProgress(0, "Kiểm tra rãnh tiếng...");
    await FrameStep.probeAudioTracks(signal);
    if (signal?.aborted) return { cancelled: true };
    return VideoExporter._run2(context, format, Engine.hasAudioLayers());
  },

  // Tries to encode frame by frame first, unless WebM was chosen or WebCodecs is disabled. Without
  // a configuration, `mp4aac` fails with a message, because it promises this way of encoding, and
  // the other formats are recorded during playback.
  async _run2(context, format, hasAudio) {
    if (format === "webm" || VideoExportWC.disabled) return VideoExporter._runMR(context);
    const config = await encoderFor(context, hasAudio);
    if (config) return encoded(context, config, hasAudio);
    if (format === "mp4aac") throw new Error(NO_ENCODER);
    const result = await VideoExporter._runMR(context);
    // Only users who left the choice to the program are told why the film was recorded. A result
    // without a film stays unchanged.
    return result.blob && format === "auto"
      ? { ...result, info: `${result.info ?? ""} ${whyRecorded()}` }
      : result;
  },
};

// Fills the object from `./api` in place, so modules that import it from there see these members
// too.
Object.assign(VideoExporter, members);
exporters.add(VideoExporter);
