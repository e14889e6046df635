/*
 * Turns the data of a finished export into the result for the caller, including a one-line summary
 * for the user. `sound.mode` alone decides whether the film is treated as MOV or MP4, so the file
 * name, the MIME type and the summary agree.
 */
import type { Composition } from "../../core/records";
import { util } from "../../core/util";
import type { DecodeStats } from "../../engine/frame-step/api";
import type { AudioFinish, EncoderConfig, SoundReport, VideoExportResult } from "./api";
import { SOUND_CODECS, soundCodecOf } from "./sound-codecs";

/** Information about a finished export. */
export interface FinishedRun {
  comp: Composition;
  config: EncoderConfig;
  frames: number;
  fps: number;
  /** Number of frames in which a video may show a wrong picture, because the right one wasn't ready in time. */
  missed: number;
  /**
   * `dec` and `seek` count the frames that were decoded in sequence and those reached by seeking.
   */
  decoded: DecodeStats;
  seconds: number;
  /**
   * Its `blob` is the whole film, not only the sound.
   */
  sound: AudioFinish;
  soundReport: SoundReport;
  /** Messages about pictures that are missing in the film, with the names of their layers and files. */
  losses: string[];
}

/**
 * Null, like false, is shown as CPU.
 */
const processor = (usesHardware: boolean | null): string => (usesHardware ? "GPU" : "CPU");

function coding({ audio, pcm }: EncoderConfig): string {
  if (audio) return `H.264 + ${SOUND_CODECS[soundCodecOf(audio)].name}`;
  return pcm ? "H.264 + PCM (.mov)" : "H.264";
}

function summary(run: FinishedRun): string {
  const { config, decoded, sound, frames, fps } = run;
  const usesHardware = config.video.hardwareAcceleration === "prefer-hardware";
  // Rounds to one decimal place: 12,345,678 bits per second become 123 and then 12.3 Mbps.
  const mbps = Math.round((config.video.bitrate ?? 0) / 100_000) / 10;
  const parts = [
    sound.mode === "pcm" ? "MOV H.264 + PCM" : `MP4 ${coding(config)}`,
    sound.fallback && ` [đổi sang PCM: ${sound.reason}]`,
    `, ${frames} khung @ ${fps} fps, ~${mbps} Mbps, ${util.fmtBytes(sound.blob.size)}`,
    ` • mã hóa: ${usesHardware ? "GPU (phần cứng)" : "CPU"}`,
    decoded.dec > 0 && ` • giải mã video: tuần tự ${processor(decoded.hw)}`,
    decoded.seek > 0 && ` • tua: ${decoded.seek} khung`,
    ` • tiếng: ${run.soundReport.info}`,
    ` • ${run.seconds} giây`,
  ];
  // Parts whose condition isn't met are falsy and are dropped here.
  return `(${parts.filter(Boolean).join("")})`;
}

export function resultOf(run: FinishedRun): VideoExportResult {
  const { comp, config, decoded, sound, soundReport } = run;
  const mov = sound.mode === "pcm";
  // A film without an audio configuration gets only the video codec, without a trailing comma.
  const codecs = [config.video.codec, config.audio?.codec].filter(Boolean).join(",");
  // The order matters: `soundReport.fields` may replace the values above it, but not the bitrate,
  // the summary or the losses below it.
  return {
    blob: sound.blob,
    filename: `${util.safeName(comp.name)}${mov ? ".mov" : ".mp4"}`,
    mime: mov ? "video/quicktime" : `video/mp4;codecs=${codecs}`,
    engine: "webcodecs",
    mode: "frames",
    frames: run.frames,
    fps: run.fps,
    seekTimeouts: run.missed,
    encHw: config.video.hardwareAcceleration === "prefer-hardware",
    decFrames: decoded.dec,
    seekFrames: decoded.seek,
    decHw: decoded.hw,
    seconds: run.seconds,
    ...soundReport.fields,
    bitrate: config.video.bitrate ?? 0,
    info: summary(run),
    losses: [...run.losses, ...(soundReport.losses ?? [])],
  };
}
