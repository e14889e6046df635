/** What the page and the host agree on for screenshots and screen recordings. Types only. */

/** A rectangle of the captured picture, in fractions of its width and height. */
export interface CaptureRegion {
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface ScreenRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface DisplayInfo {
  id: string;
  /** In pixels of the page; a display left of the primary one has negative places. */
  bounds: ScreenRect;
  workArea: ScreenRect;
  scaleFactor: number;
  primary: boolean;
}

export type CaptureMode = "record" | "shot";

export interface RegionOverlayOptions {
  /** The display that is captured; empty for a window. */
  displayId?: string;
  /** Shown selected from the start. */
  remembered?: CaptureRegion | null;
  mode?: CaptureMode;
  /** In pixels of the video; 0 while it has no size yet. */
  videoSize?: { width: number; height: number };
  /** The picture to select on. Windows of browsers can't be transparent, so without one there is nothing to see. */
  frameDataUrl?: string | null;
}

export interface RegionOverlayInit extends RegionOverlayOptions {
  scaleFactor: number;
  /** Of the display that the window fills. */
  bounds: ScreenRect;
}

export interface RegionOverlayResult {
  canceled: boolean;
  /** Nobody answered for ten minutes. */
  timeout?: boolean;
  /** The whole picture is wanted. */
  full?: boolean;
  region?: CaptureRegion | null;
}

/** A screen or window that a host offers. */
export interface CaptureSource {
  id: string;
  name: string;
  /** Of the display that a screen source shows; empty for windows. */
  display_id: string;
  kind: "screen" | "window";
  /** One of the program's own windows. */
  own: boolean;
  /** Pictures as data addresses, empty when there are none. */
  thumbnail: string;
  appIcon: string;
}

export interface DisplayPickRequest {
  id: string;
  /** Screens first, then by name. */
  sources: CaptureSource[];
  audioRequested: boolean;
  /** The source that is the asking page's own window. */
  ownId: string;
}

export interface DisplayPickResult {
  id: string;
  sourceId?: string;
  canceled?: boolean;
  error?: string;
}

/** What a bar for a recording shows. */
export interface RecBarState {
  time: string;
  paused: boolean;
  label: string;
  /** The passing message alone, when the label is one. */
  flash?: string;
  /** By it a host places the bar outside of what is recorded. */
  region?: CaptureRegion | null;
}

export interface RecBarAction {
  action: "stop" | "pause" | "resume" | "shot";
}

/**
 * Members of hosts that answer the page's capture requests themselves and draw the bar in a window of their own. Where
 * they are absent, the browser's own chooser and the page's bar serve.
 */
export interface CaptureHost {
  onDisplayPick?(callback: (request: DisplayPickRequest) => void): void;
  sendDisplayPickResult?(result: DisplayPickResult): void;
  onDisplayPickError?(callback: (error?: { message: string }) => void): void;
  openRecBar?(state: RecBarState): Promise<{ ok: boolean }>;
  /** `open` is false when the user has closed the bar's window. */
  updateRecBar?(state: RecBarState): Promise<{ ok: boolean; open?: boolean }>;
  closeRecBar?(): Promise<{ ok: boolean }>;
  onRecBarAction?(callback: (action: RecBarAction) => void): void;
}

/** The calls for captures that the editor's own page has. */
export interface CaptureBridge extends CaptureHost {
  listDisplays?(): Promise<DisplayInfo[]>;
  /** Takes the editor out of sight, while its page goes on at full speed. */
  hideMainForCapture?(): Promise<{ ok: boolean; already?: true }>;
  /** Brings the editor back as it was. */
  restoreMainAfterCapture?(): Promise<{ ok: boolean; skipped?: true }>;
  /** Lets the user drag a region on a window that fills the display. A second call cancels the first. */
  openRegionOverlay?(options: RegionOverlayOptions): Promise<RegionOverlayResult>;
  closeRegionOverlay?(): Promise<{ ok: true }>;
  /**
   * Calls `open` as if the user had just pressed a button in the page, so that it may open its small window, and puts
   * that one at its place: the user has pressed elsewhere, and the editor is out of sight.
   */
  openBarWindow?(open: () => Promise<unknown>, place: ScreenRect): Promise<{ ok: true }>;
}

/** The only calls of the window on which the region is dragged. */
export interface RegionBridge {
  /** Called once with what to select on. */
  onRegionOverlayInit(callback: (init: RegionOverlayInit) => void): void;
  /** The first answer counts. */
  sendRegionResult(result: RegionOverlayResult): void;
}
