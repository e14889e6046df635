import { App } from "../../core/app";
import type { ExportContext, ExporterDef, ExportResult } from "../../core/defs";
import type { Composition } from "../../core/records";
import type { SoundCodec } from "./sound-codecs";

/**
 * Settings for encoding a film. If `audio` is null, the film is silent, or it gets uncompressed sound afterwards if
 * `pcm` is set.
 */
export interface EncoderConfig {
  video: VideoEncoderConfig;
  audio: AudioEncoderConfig | null;
  pcm?: true;
  sampleRate?: number;
  /** Why no audio encoder is used, if the film gets uncompressed sound. */
  reason?: string;
  /** Size of the encoded pictures. Both numbers are even. */
  W: number;
  H: number;
}

export interface VideoExportWCApi {
  /** For tests: records films in real time instead of encoding them frame by frame. */
  disabled: boolean;
  /** For tests: doesn't prefer the graphics card's encoder. */
  noHw: boolean;
  /** For tests: never encodes sound as Opus. */
  noOpus: boolean;
  /** For tests: always writes uncompressed sound. */
  forcePcm: boolean;
  /** For tests: gets the frames of videos from video elements instead of decoding the files. */
  noDecode: boolean;
  /** For tests: doesn't check the exported sound for damage. */
  noVerify: boolean;
  /** For tests: treats the exported sound as damaged. */
  forceVerifyFail: boolean;
  /** For tests: checks only this many seconds of the exported sound. */
  verifyWindow: number | null;
  /**
   * Set when the graphics card's encoder has failed. From then on, films are encoded by the processor until the
   * program is closed.
   */
  cardFails: boolean;
  /** Whether this browser can encode films frame by frame. */
  basic(): boolean;
  /** Returns the encoder settings, or null if the browser accepts none that fit. */
  config(
    width: number,
    height: number,
    fps: number,
    bitrate: number,
    needAudio: boolean,
    preferredRate?: number,
  ): Promise<EncoderConfig | null>;
}

export interface VideoExportMimeApi {
  /**
   * Returns the type for the media recorder. An empty string lets the recorder choose, and null means that it doesn't
   * support the format.
   */
  pick(format: string): string | null;
  /** Returns the MP4 types that the recorder accepts, the best first. */
  mp4List(): string[];
}

/** The exporter "video". Its `run` decides whether the film is encoded frame by frame or recorded in real time. */
export interface VideoExporterDef extends ExporterDef {
  /**
   * Second step of `run`, when it is known whether the film has sound. Encodes the film frame by frame, or calls
   * `_runMR` to record the film in real time.
   */
  _run2(context: ExportContext, format: string, hasAudio: boolean): Promise<ExportResult>;
  /**
   * Plays the composition once and records it with the browser's `MediaRecorder` (MR). Implemented in
   * `exporters/recorder/`.
   */
  _runMR(context: ExportContext): Promise<ExportResult>;
}

export const VideoExporter = {} as VideoExporterDef;

/** Receives encoded sound for the sound track of the film. */
export interface SoundTrackWriter {
  /**
   * Adds an encoded packet to the film's sound track. Packets must be added in order, and the first one must include
   * the decoder's configuration. The first packet's time is 0, or negative if it belongs to the encoder's lead-in,
   * which players skip.
   */
  add(
    data: Uint8Array,
    chunk: Pick<EncodedAudioChunk, "type" | "timestamp" | "duration">,
    meta?: EncodedAudioChunkMetadata,
  ): void;
}

export interface SoundtrackOptions {
  config: EncoderConfig;
  /** Whether anything in the composition can be heard. */
  hasAudio: boolean;
  /** Duration of the film in seconds. */
  duration: number;
  signal: AbortSignal | null;
  /** Receives the encoded sound. Null if the film gets no encoded sound, that is, if `config.audio` is null. */
  track: SoundTrackWriter | null;
  /** Reports a failure of the encoder. The export then fails before its next frame. */
  fail(error: unknown): void;
}

/**
 * The sound of one export. Members must be called in this order. `close` must always be called, whatever happened
 * before.
 */
export interface Soundtrack {
  /** Starts to mix and encode the sound. Both go on in the background while the video frames are drawn. */
  encode(): void | Promise<void>;
  /**
   * Resolves when the encoder has received the sound up to this time of the film. Waiting for the sound while pictures
   * are encoded keeps sound and pictures of the same time close to each other in the file. Until then, `onWait` gets
   * texts for the user that tell what is being done.
   */
  reach(time: number, onWait?: (text: string) => void): Promise<void>;
  /** Resolves when all packets were added to the track. Reports the encoded share of the sound. */
  flush(onProgress?: (fraction: number) => void): Promise<void>;
  /** Checks the sound of the finished MP4. If the sound is damaged, returns a new file with uncompressed sound. */
  finish(film: Blob, onProgress?: (text: string) => void): Promise<AudioFinish>;
  report(finished: AudioFinish): SoundReport;
  close(): void;
}

export interface AudioFinish {
  mode: SoundCodec | "pcm" | "none";
  /** Why the sound is uncompressed or missing. */
  reason: string | null;
  /** Result of checking the encoded sound, for the export's summary. "skip" if it wasn't checked. */
  verify: string | null;
  blob: Blob;
  /** Whether the encoded sound was replaced by uncompressed sound. */
  fallback: boolean;
  outPeak?: number;
}

/** Information about the sound in the result of an export. Used for diagnosis. */
export interface SoundFields {
  audioSources: number;
  audioCodec: string | null;
  iosAudioOk: boolean;
  audioMode: AudioFinish["mode"];
  audioReason: string | null;
  audioVerify: string | null;
  audioChunks: number;
  audioAdts: number;
  audioDesc: string | null;
  audioAsc: string | null;
  audioOutRate: number | null;
  audioFirstTs: number | null;
  mixPeak: number;
  audioFails: string[];
  audioSkipped: string[];
  audioMixed: boolean;
  audioViaWebCodecs: string[];
  audioOutPeak?: number;
}

export interface SoundReport {
  fields: SoundFields;
  /** Description of the sound for the summary of the export, where it follows the text "tiếng: ". */
  info: string;
  /** Warnings about the file format of the film. They are shown before warnings about pictures. */
  fileWarnings: string[];
  /** Warnings about missing, silent or too loud sound. They are shown after warnings about pictures. */
  soundWarnings: string[];
  /** Messages about sound that is missing in the film, with the names of its layers or files. */
  losses?: string[];
}

export interface ExportSoundApi {
  /**
   * Whether the program's own AAC encoder accepts these settings. Browsers without an AAC encoder need it. The check
   * loads the encoder, so first ask whether the browser has one.
   *
   * `open` uses this encoder automatically if the browser refuses the settings.
   */
  ownAac(config: AudioEncoderConfig): Promise<{ supported: boolean }>;
  open(options: SoundtrackOptions): Soundtrack;
}

/** Mixes, encodes and checks the sound of exported films. The files of `exporters/sound/` fill this object. */
export const ExportSound = {} as ExportSoundApi;

/** What the export returns for a film that was encoded frame by frame. */
export interface VideoExportResult extends ExportResult, SoundFields {
  blob: Blob;
  filename: string;
  mime: string;
  engine: "webcodecs";
  mode: "frames";
  frames: number;
  fps: number;
  /** Number of frames in which a video may show a wrong picture, because the right one wasn't ready in time. */
  seekTimeouts: number;
  /** Whether the graphics card has encoded the film. */
  encHw: boolean;
  /** Number of video pictures that were decoded one after the other. */
  decFrames: number;
  /** Number of video pictures for which a video element had to seek. */
  seekFrames: number;
  /** Whether the graphics card has decoded the videos; null if no video was decoded. */
  decHw: boolean | null;
  seconds: number;
  bitrate: number;
  info: string;
}

/** Keeps an export running while the window is hidden, and shows its progress in the window's title. */
export interface KeepAliveHandle {
  progress(fraction: number): void;
  /**
   * Call this when the export has ended. Pass `doneMessage` if the film is finished, to notify a user who has left
   * the window.
   */
  stop(doneMessage?: string | null): void;
}

export interface ExportKeepAliveApi {
  off: boolean;
  noAudio: boolean;
  start(): KeepAliveHandle;
}

declare module "../../core/app" {
  interface Namespaces {
    /** Returns the bit rate for a composition at the chosen quality, in bits per second. */
    VideoExportBitrate(options: Record<string, unknown>, comp: Composition): number;
    VideoExportMime: VideoExportMimeApi;
    /** Encodes films frame by frame with the browser's encoders (WebCodecs). */
    VideoExportWC: VideoExportWCApi;
    ExportKeepAlive: ExportKeepAliveApi;
  }
}

export const VideoExportWC = {} as VideoExportWCApi;
export const VideoExportMime = {} as VideoExportMimeApi;
export const ExportKeepAlive = {} as ExportKeepAliveApi;
Object.assign(App, { VideoExportWC, VideoExportMime, ExportKeepAlive });
