/** A place as fractions of the window's width and height. */
export interface TouchPlace {
  x: number;
  y: number;
}

/** What the user has chosen for fingers and pen, on this machine. */
export interface TouchSettings {
  /** Whether the mode is on; "auto" follows the device. */
  mode: "auto" | "on" | "off";
  /** What one finger does on the picture. */
  finger: "auto" | "pan" | "tool";
  pressureSize: boolean;
  pressureOpacity: boolean;
  tilt: boolean;
  /** The light preview is not off. */
  proxy: boolean;
  autosave: boolean;
  pSens: number;
  pMin: number;
  pSmooth: number;
  modsHidden: boolean;
  modsPos: TouchPlace | null;
  barPos: TouchPlace | null;
  tlCollapsed: boolean;
  barCollapsed: boolean;
  railCollapsed: boolean;
}

declare module "../core/events" {
  interface Events {
    "ipad:settings": TouchSettings;
    "ipad:changed": { on: boolean };
  }
}

/** The mode for fingers and pens on small devices. */
export interface TouchApi {
  on: boolean;
  st: TouchSettings;
  save(): void;
  /** The keys on the screen: 0 off, 1 for the next press, 2 until they are released. */
  mods: { shift: number; ctrl: number; alt: number };
  penDown: boolean;
  /** Writes into the status field of the touch bar. */
  status(text: string): void;
  /** The status field keeps its text; the memory read-out stays away. */
  _statusText?: boolean;
  /** Makes a button act on a short tap of a finger or pen and on a click of the mouse. */
  _tapBtn(button: HTMLElement, action: () => void): void;
}

declare module "../core/app" {
  interface Namespaces {
    Touch?: TouchApi;
  }
}
