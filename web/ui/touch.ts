/** A position as fractions (0 to 1) of the window's width and height. */
export interface TouchPlace {
  x: number;
  y: number;
}

/** The user's settings for touch mode on this device. */
export interface TouchSettings {
  /** Whether touch mode is on. "auto" decides by the device. */
  mode: "auto" | "on" | "off";
  /** What one finger does on the picture: pan the view or use the current tool. */
  finger: "auto" | "pan" | "tool";
  pressureSize: boolean;
  pressureOpacity: boolean;
  tilt: boolean;
  /** Whether playback and painting use the light, lower-resolution preview. */
  proxy: boolean;
  autosave: boolean;
  /**
   * Settings for pen pressure, in percent: how quickly the brush reaches its full size (`pSens`), its smallest size
   * (`pMin`), and how much changes of the pressure are smoothed (`pSmooth`).
   */
  pSens: number;
  pMin: number;
  pSmooth: number;
  /** Whether the on-screen keys for Shift, Ctrl and Alt are hidden, and where the user has put them. */
  modsHidden: boolean;
  modsPos: TouchPlace | null;
  /** Where the user has put the touch toolbar; null for its default place. */
  barPos: TouchPlace | null;
  /** Whether the timeline is collapsed. */
  tlCollapsed: boolean;
  /** Whether the touch toolbar is collapsed. */
  barCollapsed: boolean;
  railCollapsed: boolean;
}

declare module "../core/events" {
  interface Events {
    "ipad:settings": TouchSettings;
    "ipad:changed": { on: boolean };
  }
}

/** Touch mode: the interface for fingers and pens on small devices. */
export interface TouchApi {
  on: boolean;
  st: TouchSettings;
  save(): void;
  /** On-screen modifier keys: 0 is off, 1 applies to the next press, 2 is locked until pressed again. */
  mods: { shift: number; ctrl: number; alt: number };
  penDown: boolean;
  /** Shows a text in the status field of the touch bar. */
  status(text: string): void;
  /** Set while the status field shows a text that the memory read-out must not replace. */
  _statusText?: boolean;
  /** Makes a button react to a short tap of a finger or pen and to a mouse click. */
  _tapBtn(button: HTMLElement, action: () => void): void;
}

declare module "../core/app" {
  interface Namespaces {
    Touch?: TouchApi;
  }
}
