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

/** The calls for captures that the editor's own page has. */
export interface CaptureBridge {
  listDisplays?(): Promise<DisplayInfo[]>;
  /** Takes the editor out of sight, while its page goes on at full speed. */
  hideMainForCapture?(): Promise<{ ok: boolean; already?: true }>;
  /** Brings the editor back as it was. */
  restoreMainAfterCapture?(): Promise<{ ok: boolean; skipped?: true }>;
  /** Lets the user drag a region on a window that fills the display. A second call cancels the first. */
  openRegionOverlay?(options: RegionOverlayOptions): Promise<RegionOverlayResult>;
  closeRegionOverlay?(): Promise<{ ok: true }>;
}

/** The only calls of the window on which the region is dragged. */
export interface RegionBridge {
  /** Called once with what to select on. */
  onRegionOverlayInit(callback: (init: RegionOverlayInit) => void): void;
  /** The first answer counts. */
  sendRegionResult(result: RegionOverlayResult): void;
}
