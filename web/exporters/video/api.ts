import { App } from "../../core/app";
import type { ExportContext, ExporterDef, ExportResult } from "../../core/defs";
import type { Composition } from "../../core/records";
import type { SoundCodec } from "./sound-codecs";

/** How a film is encoded. Without `audio` it is silent or, with `pcm`, gets uncompressed sound afterwards. */
export interface EncoderConfig {
  video: VideoEncoderConfig;
  audio: AudioEncoderConfig | null;
  pcm?: true;
  sampleRate?: number;
  /** Why no audio encoder is used. */
  reason?: string;
  /** Even size of the encoded pictures. */
  W: number;
  H: number;
}

export interface VideoExportWCApi {
  /** Switches for tests; nothing in the program turns them on. */
  disabled: boolean;
  noHw: boolean;
  noOpus: boolean;
  forcePcm: boolean;
  noDecode: boolean;
  noVerify: boolean;
  forceVerifyFail: boolean;
  verifyWindow: number | null;
  /** The graphics card's encoder has failed: until the program is closed the processor encodes. */
  cardFails: boolean;
  /** Films can be encoded frame by frame here. */
  basic(): boolean;
  /** Null when the browser accepts no fitting settings. */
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
  /** "" lets the recorder choose; null without a recorder for the format. */
  pick(format: string): string | null;
  /** The MP4 types that the recorder accepts, best first. */
  mp4List(): string[];
}

/** The exporter "video": its `run` chooses between the two ways to a film. */
export interface VideoExporterDef extends ExporterDef {
  _run2(context: ExportContext, format: string, hasAudio: boolean): Promise<ExportResult>;
  /** Plays the composition once and records it; implemented by `exporters/recorder/`. */
  _runMR(context: ExportContext): Promise<ExportResult>;
}

export const VideoExporter = {} as VideoExporterDef;

/** Where encoded sound goes: the sound track of the film being written. */
export interface SoundTrackWriter {
  /**
   * Chunks come in order; the first one brings the decoder's configuration and stands at the film's start, or
   * before it where its timestamp is negative: an encoder's lead-in, which players skip.
   */
  add(
    data: Uint8Array,
    chunk: Pick<EncodedAudioChunk, "type" | "timestamp" | "duration">,
    meta?: EncodedAudioChunkMetadata,
  ): void;
}

export interface SoundtrackOptions {
  config: EncoderConfig;
  /** Something in the composition can be heard. */
  hasAudio: boolean;
  /** Of the whole film, in seconds. */
  duration: number;
  signal: AbortSignal | null;
  /** Null unless `config.audio` is set. */
  track: SoundTrackWriter | null;
  /** Reports an encoder's failure: the run stops before its next frame and fails with it. */
  fail(error: unknown): void;
}

/** The sound of one export. The run calls the members in this order, and `close` on every way out. */
export interface Soundtrack {
  /** Before the first frame; false when the export was cancelled meanwhile. */
  mix(onProgress: (fraction: number, text?: string) => void): Promise<boolean>;
  /** Hands the whole mix to the encoder, which works while the pictures are made. */
  encode(): void | Promise<void>;
  /** Completes when the encoder has got the sound up to that time of the film, so that it comes along with the pictures. */
  reach(time: number): Promise<void>;
  /** Every chunk has reached the track after this. Tells which share of the sound the encoder has got. */
  flush(onProgress?: (fraction: number) => void): Promise<void>;
  /** Checks the finished MP4 and puts another file in its place where its sound failed. */
  finish(film: Blob): Promise<AudioFinish>;
  report(finished: AudioFinish): SoundReport;
  close(): void;
}

export interface AudioFinish {
  mode: SoundCodec | "pcm" | "none";
  /** Why the sound is uncompressed or missing. */
  reason: string | null;
  verify: string | null;
  blob: Blob;
  /** Uncompressed sound took the place of encoded sound. */
  fallback: boolean;
  outPeak?: number;
}

/** What the result of an export says about its sound, for diagnosis. */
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
  audioRenderTimeout: boolean;
  audioMixed: boolean;
  audioViaWebCodecs: string[];
  audioOutPeak?: number;
}

export interface SoundReport {
  fields: SoundFields;
  /** Follows "tiếng: " in the summary. */
  info: string;
  /** Warnings about the kind of file, and about what is heard; those about pictures come between them. */
  fileWarnings: string[];
  soundWarnings: string[];
}

export interface ExportSoundApi {
  /**
   * The program's own AAC encoder, for browsers without one, takes these settings. Loads it; ask last, before
   * Opus. `open` uses it by itself where the browser refuses the settings.
   */
  ownAac(config: AudioEncoderConfig): Promise<{ supported: boolean }>;
  open(options: SoundtrackOptions): Soundtrack;
}

/** Implemented by `exporters/sound/`. */
export const ExportSound = {} as ExportSoundApi;

/** The result of an export frame by frame. */
export interface VideoExportResult extends ExportResult, SoundFields {
  blob: Blob;
  filename: string;
  mime: string;
  engine: "webcodecs";
  mode: "frames";
  frames: number;
  fps: number;
  /** Pictures that could not be made certain. */
  seekTimeouts: number;
  encHw: boolean;
  decFrames: number;
  seekFrames: number;
  decHw: boolean | null;
  seconds: number;
  bitrate: number;
  info: string;
}

/** Keeps an export going in a hidden window and tells about it in the window's title. */
export interface KeepAliveHandle {
  progress(fraction: number): void;
  /** With a message when the film is finished. */
  stop(doneMessage?: string | null): void;
}

export interface ExportKeepAliveApi {
  off: boolean;
  noAudio: boolean;
  start(): KeepAliveHandle;
}

declare module "../../core/app" {
  interface Namespaces {
    /** Bits per second for a composition at the chosen quality. */
    VideoExportBitrate(options: Record<string, unknown>, comp: Composition): number;
    VideoExportMime: VideoExportMimeApi;
    VideoExportWC: VideoExportWCApi;
    ExportKeepAlive: ExportKeepAliveApi;
  }
}

export const VideoExportWC = {} as VideoExportWCApi;
export const VideoExportMime = {} as VideoExportMimeApi;
export const ExportKeepAlive = {} as ExportKeepAliveApi;
Object.assign(App, { VideoExportWC, VideoExportMime, ExportKeepAlive });
