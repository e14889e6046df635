/** The mode for fingers and pens on small devices. */
export interface TouchApi {
  on: boolean;
  /** The keys on the screen: 0 off, 1 for the next press, 2 until they are released. */
  mods?: { shift: number; ctrl: number; alt: number };
  penDown?: boolean;
  /** Writes into the status field of the touch bar. */
  status?(text: string): void;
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
