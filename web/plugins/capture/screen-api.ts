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
import type { Destination } from "../../model/moment";

/** Options that the user chooses before a screenshot or recording. */
export interface RecordOptions {
  /** Whether the system's sound is recorded. This option and `mic` apply only to recordings, not to screenshots. */
  sys: boolean;
  mic: boolean;
  /** Whether the user selects a region to capture. Otherwise, the whole screen or window is captured. */
  region: boolean;
  /** Whether the screenshot or recording is added to the timeline at the playhead. */
  timeline: boolean;
}

/** The captured screen or window. Browsers don't report every field. */
export interface PickedSource {
  sourceId: string;
  display_id?: string;
  kind?: "screen" | "window";
  name?: string;
}

/** A rectangle in pixels. */
export interface Rect {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** The user's choice of a region to capture. "full" means the whole screen or window. */
export interface RegionChoice {
  kind: "cancel" | "full" | "region";
  region: CaptureRegion | null;
}

/**
 * A running loop that draws the captured region while it is recorded. `kind` says what triggers each frame: the
 * captured video track, a timer in a worker, or a timer in the page. It may change while the loop runs.
 */
export interface CropPumpHandle {
  kind: "track" | "worker" | "timeout";
  /** Number of frames drawn so far. */
  frames: number;
  /** Draws the last picture again at once, for example when a paused recording goes on. */
  repeat(): void;
  stop(): void;
}

export interface AudioMix {
  ctx: AudioContext | null;
  /** The mixed sound of the system and the microphone; null if there is none. */
  stream: MediaStream | null;
}

export interface ActiveRecording {
  rec: MediaRecorder;
  display: MediaStream;
  mic: MediaStream | null;
  /** An invisible element that plays the captured stream. */
  video: HTMLVideoElement;
  /**
   * The canvas on which the captured region is drawn. Null if everything is recorded, or if frames are cropped
   * without drawing.
   */
  canvas: HTMLCanvasElement | null;
  /** The stream that is passed to the media recorder. */
  out: MediaStream;
  pump: CropPumpHandle | null;
  chunks: Blob[];
  /**
   * Deletes the parts of the recording that are stored in the browser's database. They protect against a crash until
   * the recording is saved as a file.
   */
  drop(): Promise<void>;
  /** Stops watching the free disk space. */
  unwatch(): void;
  mime: string;
  audio: AudioMix;
  region: CaptureRegion | null;
  opts: RecordOptions;
  /**
   * Where the finished recording will be added: the composition and the time at which the user began to record.
   * Undefined if an export was running then; the place is chosen at the end of the recording.
   */
  destination: Destination | undefined;
  /** Start of the recording as a Unix time in milliseconds. */
  start: number;
  /** Start of the recording and of its last pause as times of `performance.now()`. */
  begun: number;
  pauseAt: number;
  paused: boolean;
  /** Total milliseconds for which the recording was paused. */
  accum: number;
}

export interface TranscodeResult {
  blob: Blob;
  mime: string;
  name: string;
  /** Whether the web server has converted the recording to MP4. */
  converted: boolean;
}

/**
 * Whether the web server can convert recordings, for which it needs the program `ffmpeg`. `base`: address of the
 * server. `at`: time of `performance.now()` when the server was asked.
 */
export type TranscoderStatus =
  { ffmpeg: true; path?: string; base: string; at: number } | { ffmpeg: false; at: number };

/** The folder for recordings: a path in the desktop window, a handle in a browser. */
export type RecordFolder = string | FileSystemDirectoryHandle;

/**
 * How a recording was saved. "native": the desktop program has written the file into the folder for recordings.
 * "fsa": the browser has written the file into this folder, with the File System Access API.
 */
export interface SaveResult {
  via: "native" | "fsa" | "download" | "share";
  name: string;
  path?: string;
}

export interface ImportClipOptions {
  timeline?: boolean;
  /** Position of the clip on the timeline in seconds. By default the playhead. */
  time?: number;
  /** The composition and time at which to add the clip. Default: the open composition and the playhead. */
  destination?: Destination;
  type?: string;
}

/** Anything that can be drawn on a canvas. Each type names its width and height differently. */
export type FrameSource = HTMLVideoElement | VideoFrame | HTMLCanvasElement;

/** Takes screenshots and records the screen. */
export interface RecordApi {
  _pendingMode: CaptureMode | null;
  _lastPick: PickedSource | null;
  /** Whether a recording is running. */
  readonly busy: boolean;
  readonly current: ActiveRecording | null;

  open(mode?: CaptureMode): void;
  showUnavailable(mode: CaptureMode, why?: string | null): void;
  showStartDialog(mode: CaptureMode): void;
  /**
   * Asks for a screen or window and captures it. Resolves with null if the user cancels or the capture fails. The
   * user is told about failures.
   */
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
  /** Returns why this browser or device can't capture the screen, or null if capturing may work. */
  captureBlockReason(): string | null;
  /** Returns a message for the user that explains an error of the browser's `getDisplayMedia`. */
  explainGdmError(error?: unknown): string;
  /** Whether this device can capture the screen. Unlike `supported`, this is always false on iPhones and iPads. */
  available(): boolean;
  /** Whether the browser has a function for capturing the screen. */
  supported(): boolean;
  isIos(): boolean;
  /** Whether the page was loaded over an insecure connection. Browsers then block the capture. */
  insecureWeb(): boolean;
  /**
   * `hideMain` hides the editor's own window during a capture, and `restoreMain` shows it again. Both do nothing in a
   * browser.
   */
  hideMain(): Promise<void>;
  restoreMain(): Promise<void>;
  stopTracks(stream: MediaStream | null | undefined): void;
  fileName(prefix?: string, ext?: string, date?: Date): string;
  /** Resolves once the window for choosing a region has disappeared from the screen. */
  _afterOverlayGone(): Promise<void>;

  getRegion(): CaptureRegion | null;
  setRegion(region: CaptureRegion | null): CaptureRegion | null;
  pickRegion(video: FrameSource, context: PickContext): Promise<RegionChoice>;
  /** Lets the user choose the region in a separate window of the desktop program. */
  pickRegionNative(video: FrameSource, context: PickContext): Promise<RegionChoice>;
  /** Lets the user choose the region on a still picture of the screen, in the editor's own window. */
  pickRegionFrozen(video: FrameSource, context?: PickContext): Promise<RegionChoice>;
  /** Returns the present picture of the captured screen as a data URL. */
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
    /**
     * Each captured frame is drawn on `canvas`, or passed to the function `take` if this is given. Frames are
     * captured whenever the video track delivers one. With `force: "worker"`, a timer in a worker captures them
     * instead.
     */
    options?: { force?: "track" | "worker"; take?(source: FrameSource): void },
  ): CropPumpHandle;
  /**
   * Draws the captured region on a canvas and returns the canvas. With `even`, its width and height are even numbers,
   * as video encoders require.
   */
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
  /** Returns the recorded time in milliseconds, without pauses. */
  elapsed(): number;
  formatTime(milliseconds: number): string;
  /** Records a stream until it ends, or for the given time. */
  recordStream(stream: MediaStream, milliseconds?: number): Promise<Blob>;

  /** Takes a screenshot during a recording and imports it. Resolves with null if this fails. */
  snapshotDuring(): Promise<MediaItem | null>;
  _barState(): RecBarState;
  _onBarAction(action: RecBarAction | RecBarAction["action"]): void;
  /**
   * Shows the recording bar in the first place that works: a window of the desktop app, the browser's
   * picture-in-picture window, or the page.
   */
  _showBar(): void;
  /** Shows the recording bar in a picture-in-picture window. Rejects if the browser can't open one. */
  _showBarPip(): Promise<void>;
  _showBarInApp(): Promise<void>;
  _refreshBar(): void;
  _hideBar(): void;
  /** Shows a text in the recording bar for a moment. */
  _flashBar(text: string): void;
  /** Builds the recording bar inside `root`. From then on, this bar shows the recording's state. */
  _mountBar(root: HTMLElement): HTMLElement;
  /** Lets the user drag the recording bar inside its window. */
  _bindBarDrag(bar: HTMLElement): void;

  _finish(): Promise<void>;
  transcodeIfNeeded(blob: Blob, mime: string, name: string): Promise<TranscodeResult>;
  /**
   * Whether the web server can convert recordings to MP4 (by FFmpeg), as it has answered last. Null before its first
   * answer.
   */
  _ff: TranscoderStatus | null;
  ffmpegStatus(): Promise<TranscoderStatus>;
  serverBases(): string[];
  /**
   * Saves a recording into the recording folder, or as a download if there is none. Resolves with null if the user
   * refuses the download.
   */
  saveToDisk(blob: Blob, name: string, folder?: Promise<RecordFolder | null>): Promise<SaveResult | null>;
  importClip(blob: Blob, name: string, options?: ImportClipOptions): Promise<MediaItem>;
  getNativeFolder(): string;
  setNativeFolder(path: string): void;
  getWebFolder(): Promise<FileSystemDirectoryHandle | null>;
  /** Lets the user choose the folder for recordings. */
  pickFolder(): Promise<RecordFolder | null>;
  /** Returns the remembered folder for recordings, or asks the user for one. */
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
