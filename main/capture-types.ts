/**
 * Types of the interface between the page and the host for screenshots and screen recordings. The file holds types
 * only.
 */

/**
 * A rectangle within the captured picture. All values are fractions of the picture's width and height, from 0 to 1.
 */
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
  /** Position and size in CSS pixels. Displays to the left of the primary display have a negative x. */
  bounds: ScreenRect;
  workArea: ScreenRect;
  scaleFactor: number;
  primary: boolean;
}

export type CaptureMode = "record" | "shot";

export interface RegionOverlayOptions {
  /** Id of the captured display; empty if a window is captured. */
  displayId?: string;
  /** The region that is selected when the overlay opens, usually the last one used. */
  remembered?: CaptureRegion | null;
  mode?: CaptureMode;
  /** Size of the captured video in pixels; 0 while the size is not known yet. */
  videoSize?: { width: number; height: number };
  /**
   * Screenshot on which the user selects the region. Browser windows can't be transparent, so without a screenshot
   * the overlay shows nothing to select on.
   */
  frameDataUrl?: string | null;
}

export interface RegionOverlayInit extends RegionOverlayOptions {
  scaleFactor: number;
  /** Position and size of the display that the overlay window fills. */
  bounds: ScreenRect;
}

export interface RegionOverlayResult {
  canceled: boolean;
  /** True if the user did not answer within ten minutes. */
  timeout?: boolean;
  /** True if the user chose the whole picture instead of a region. */
  full?: boolean;
  region?: CaptureRegion | null;
}

/** A screen or window that the user can choose to capture. */
export interface CaptureSource {
  id: string;
  name: string;
  /** Id of the display that a screen source shows; empty for windows. */
  display_id: string;
  kind: "screen" | "window";
  /** True for the program's own windows. */
  own: boolean;
  /** `thumbnail` and `appIcon` are pictures as data URLs, or empty strings if there is no picture. */
  thumbnail: string;
  appIcon: string;
}

export interface DisplayPickRequest {
  id: string;
  /** All screens, followed by the windows sorted by name. */
  sources: CaptureSource[];
  audioRequested: boolean;
  /** Id of the source that is the window of the requesting page. */
  ownId: string;
}

export interface DisplayPickResult {
  id: string;
  sourceId?: string;
  canceled?: boolean;
  error?: string;
}

/**
 * What the recording bar shows. The bar is the small window with the elapsed time and the buttons for pause and stop.
 */
export interface RecBarState {
  time: string;
  paused: boolean;
  label: string;
  /**
   * Short message that the recording bar shows for a moment; missing or empty otherwise. `label` then holds the same
   * text.
   */
  flash?: string;
  /** The recorded region. The host places the bar outside the region, so that the recording doesn't show the bar. */
  region?: CaptureRegion | null;
}

export interface RecBarAction {
  action: "stop" | "pause" | "resume" | "shot";
}

/**
 * Optional members for hosts that show their own dialog for choosing a source and draw the recording bar in their own
 * window. If the members are missing, the page uses the browser's dialog and draws the bar itself.
 */
export interface CaptureHost {
  onDisplayPick?(callback: (request: DisplayPickRequest) => void): void;
  sendDisplayPickResult?(result: DisplayPickResult): void;
  onDisplayPickError?(callback: (error?: { message: string }) => void): void;
  openRecBar?(state: RecBarState): Promise<{ ok: boolean }>;
  /** Updates the recording bar. `open` is false if the user has closed the bar's window. */
  updateRecBar?(state: RecBarState): Promise<{ ok: boolean; open?: boolean }>;
  closeRecBar?(): Promise<{ ok: boolean }>;
  onRecBarAction?(callback: (action: RecBarAction) => void): void;
}

/** The capture functions that the host gives to the editor's page. */
export interface CaptureBridge extends CaptureHost {
  listDisplays?(): Promise<DisplayInfo[]>;
  /** Hides the editor's window. Its page keeps running at full speed. */
  hideMainForCapture?(): Promise<{ ok: boolean; already?: true }>;
  /** Shows the editor's window again, in its former position and state. */
  restoreMainAfterCapture?(): Promise<{ ok: boolean; skipped?: true }>;
  /** Lets the user select a region in a window that fills the display. A second call cancels the first. */
  openRegionOverlay?(options: RegionOverlayOptions): Promise<RegionOverlayResult>;
  closeRegionOverlay?(): Promise<{ ok: true }>;
  /**
   * Opens the recording bar in a small window and moves this window to `place`. A browser lets a page open a window
   * only right after a click or a key press. The host therefore calls `open` as if the user had just clicked in the
   * page.
   */
  openBarWindow?(open: () => Promise<unknown>, place: ScreenRect): Promise<{ ok: true }>;
}

/** The functions that the host gives to the overlay window, in which the user selects a region to capture. */
export interface RegionBridge {
  /** Calls `callback` once with the data that the overlay shows. */
  onRegionOverlayInit(callback: (init: RegionOverlayInit) => void): void;
  /** Sends the user's selection to the host. Only the first call has an effect. */
  sendRegionResult(result: RegionOverlayResult): void;
}
