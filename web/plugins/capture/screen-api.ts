import type {
  CaptureMode,
  CaptureRegion,
  DisplayPickRequest,
  DisplayPickResult,
  RecBarAction,
  RecBarState,
} from "../../../main/bridge-types";
import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";

/** What the user ticks before a capture. */
export interface RecordOptions {
  /** The system's sound; of a recording only, as the microphone. */
  sys: boolean;
  mic: boolean;
  /** Lets the user drag a region; otherwise the whole source is captured. */
  region: boolean;
  /** Places what was captured on the timeline, at the playhead. */
  timeline: boolean;
}

/** The screen or window that is captured, as far as the browser tells. */
export interface PickedSource {
  sourceId: string;
  display_id?: string;
  kind?: "screen" | "window";
  name?: string;
}

/** In pixels. */
export interface Rect {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** "full": the whole picture. */
export interface RegionChoice {
  kind: "cancel" | "full" | "region";
  region: CaptureRegion | null;
}

/** What keeps drawing the region while it is recorded. The way may change while it runs. */
export interface CropPumpHandle {
  kind: "track" | "worker" | "timeout";
  /** Drawn so far. */
  frames: number;
  stop(): void;
}

export interface AudioMix {
  ctx: AudioContext | null;
  /** The mixed sound; null when there is none. */
  stream: MediaStream | null;
}

export interface ActiveRecording {
  rec: MediaRecorder;
  display: MediaStream;
  mic: MediaStream | null;
  /** Plays the display stream out of sight. */
  video: HTMLVideoElement;
  /** The region is drawn there; null without one, and where frames are cut without being drawn. */
  canvas: HTMLCanvasElement | null;
  /** What is recorded. */
  out: MediaStream;
  pump: CropPumpHandle | null;
  chunks: Blob[];
  /** Forgets the pieces, which are also kept where no crash reaches them until there is a file. */
  drop(): Promise<void>;
  /** Ends the watch over the room on the disk. */
  unwatch(): void;
  mime: string;
  audio: AudioMix;
  region: CaptureRegion | null;
  opts: RecordOptions;
  /** Milliseconds of the clock. */
  start: number;
  paused: boolean;
  pauseAt: number;
  /** Milliseconds spent paused. */
  accum: number;
}

export interface TranscodeResult {
  blob: Blob;
  mime: string;
  name: string;
  /** The service made an MP4 of it. */
  converted: boolean;
}

export type TranscoderStatus =
  { ffmpeg: true; path?: string; base: string; at: number } | { ffmpeg: false; at: number };

/** Its path in the desktop window, its handle in a browser. */
export type RecordFolder = string | FileSystemDirectoryHandle;

/** Where a recording went. */
export interface SaveResult {
  via: "native" | "fsa" | "download" | "share";
  name: string;
  path?: string;
}

export interface ImportClipOptions {
  timeline?: boolean;
  /** Seconds on the timeline; the playhead when absent. */
  time?: number;
  type?: string;
}

/** Any picture that a canvas can draw, with its size under one of several names. */
export type FrameSource = HTMLVideoElement | VideoFrame | HTMLCanvasElement;

/** Screenshots and screen recordings. */
export interface RecordApi {
  _pendingMode: CaptureMode | null;
  _lastPick: PickedSource | null;
  /** A recording is under way. */
  readonly busy: boolean;
  readonly current: ActiveRecording | null;

  open(mode?: CaptureMode): void;
  showUnavailable(mode: CaptureMode, why?: string | null): void;
  showStartDialog(mode: CaptureMode): void;
  /** Asks for a screen and captures it. Null when refused, cancelled or failed, which it tells the user itself. */
  begin(mode: CaptureMode, options?: RecordOptions): Promise<MediaItem | ActiveRecording | null>;
  afterShare(
    display: MediaStream,
    mic: MediaStream | null,
    mode: CaptureMode,
    options: RecordOptions,
  ): Promise<MediaItem | ActiveRecording | null>;
  grabFrame(
    source: FrameSource,
    region: CaptureRegion | null,
    options: Pick<RecordOptions, "timeline">,
  ): Promise<MediaItem>;
  /** Why nothing can be captured here; null when it may be tried. */
  captureBlockReason(): string | null;
  explainGdmError(error?: unknown): string;
  available(): boolean;
  supported(): boolean;
  isIos(): boolean;
  insecureWeb(): boolean;
  /** Take the editor's own window out of sight and bring it back; without the desktop window they do nothing. */
  hideMain(): Promise<void>;
  restoreMain(): Promise<void>;
  stopTracks(stream: MediaStream | null | undefined): void;
  fileName(prefix?: string, ext?: string, date?: Date): string;
  /** Resolves once nothing of the region's window is on the screen any more. */
  _afterOverlayGone(): Promise<void>;

  getRegion(): CaptureRegion | null;
  setRegion(region: CaptureRegion | null): CaptureRegion | null;
  pickRegion(video: FrameSource, context: PickContext): Promise<RegionChoice>;
  pickRegionNative(video: FrameSource, context: PickContext): Promise<RegionChoice>;
  pickRegionFrozen(video: FrameSource, context?: PickContext): Promise<RegionChoice>;
  grabFrozenDataUrl(video: FrameSource, type?: string, quality?: number): string;
  sizeLabel(width: number, height: number, scale?: number): string;

  startRecording(
    display: MediaStream,
    mic: MediaStream | null,
    video: HTMLVideoElement,
    region: CaptureRegion | null,
    options: RecordOptions,
  ): ActiveRecording;
  startCropPump(
    video: HTMLVideoElement,
    stream: MediaStream,
    region: CaptureRegion | null,
    canvas: HTMLCanvasElement | null,
    /** `take` gets each picture instead of the canvas. */
    options?: { force?: "track" | "worker"; take?(source: FrameSource): void },
  ): CropPumpHandle;
  cropCanvas(
    source: FrameSource,
    region: CaptureRegion | null,
    canvas?: HTMLCanvasElement | null,
    even?: boolean,
  ): HTMLCanvasElement;
  cropRect(width: number, height: number, region: CaptureRegion | null, even?: boolean): Rect;
  sourceSize(source: unknown): { w: number; h: number };
  canvasToPng(canvas: HTMLCanvasElement): Promise<Blob>;
  pickMime(preference?: "mp4" | "webm"): string;
  extOf(mime: string): "mp4" | "webm";
  isMp4Mime(mime: string): boolean;
  warnIfWebm(mime: string): boolean;
  pause(): void;
  resume(): void;
  stop(): void;
  /** Milliseconds recorded, without the pauses. */
  elapsed(): number;
  formatTime(milliseconds: number): string;
  /** Records any stream, to its end or for a time. */
  recordStream(stream: MediaStream, milliseconds?: number): Promise<Blob>;

  snapshotDuring(): Promise<MediaItem | null>;
  _barState(): RecBarState;
  _onBarAction(action: RecBarAction | RecBarAction["action"]): void;
  /** Shows the bar in its first possible place: a window of the host, the browser's small one, the page. */
  _showBar(): void;
  /** Fails where the browser has no small window. */
  _showBarPip(): Promise<void>;
  _showBarInApp(): Promise<void>;
  _refreshBar(): void;
  _hideBar(): void;
  /** Shows a text in place of the state for a moment. */
  _flashBar(text: string): void;
  /** Builds the bar there; from then on it is the one that shows the state. */
  _mountBar(root: HTMLElement): HTMLElement;
  /** The bar can be dragged, and stays inside its window. */
  _bindBarDrag(bar: HTMLElement): void;

  _finish(): Promise<void>;
  transcodeIfNeeded(blob: Blob, mime: string, name: string): Promise<TranscodeResult>;
  /** The last answer of the service. */
  _ff: TranscoderStatus | null;
  ffmpegStatus(): Promise<TranscoderStatus>;
  serverBases(): string[];
  /** Into the recording folder, else as a download. Null when the user turned that down. */
  saveToDisk(blob: Blob, name: string, folder?: Promise<RecordFolder | null>): Promise<SaveResult | null>;
  importClip(blob: Blob, name: string, options?: ImportClipOptions): Promise<MediaItem>;
  getNativeFolder(): string;
  setNativeFolder(path: string): void;
  getWebFolder(): Promise<FileSystemDirectoryHandle | null>;
  /** Lets the user choose where recordings go. */
  pickFolder(): Promise<RecordFolder | null>;
  /** The remembered folder, else the user is asked. */
  ensureFolder(): Promise<RecordFolder | null>;
  folderLabel(): string;

  showSourcePicker(request: DisplayPickRequest): Promise<DisplayPickResult>;
  bindNativePicker(): void;
}

export interface PickContext {
  mode?: CaptureMode | null;
  pick?: PickedSource | null;
}

declare module "../../core/app" {
  interface Namespaces {
    Record: RecordApi;
  }
}

export const Recorder = {} as RecordApi;
App.Record = Recorder;
