import { App } from "../../core/app";
import type { MemoryKind } from "../../core/memory";

export type PreviewLevel = "off" | "auto" | "0.5" | "0.25";

/** Estimated memory use in bytes, for each kind of data. */
export type MemoryEstimate = Record<MemoryKind | "total", number>;

/** Reduces the preview's resolution during playback and scrubbing, and watches the memory on small devices. */
export interface TouchPerfApi {
  /** Memory use in bytes from which a project counts as large and as very large. */
  WARN: readonly [number, number];
  LEVELS: readonly { value: PreviewLevel; label: string }[];
  /**
   * When the playhead was moved for the last time (`lastSeek`), and when before that (`prevSeek`), in milliseconds
   * since the page was opened.
   */
  lastSeek: number;
  prevSeek: number;
  /** Level of the last memory warning that was shown, from 0 to 2. */
  warned: number;
  last?: MemoryEstimate;
  level(): PreviewLevel;
  setLevel(value: string): void;
  /** Returns the preview scale that the quality setting "auto" uses for the open composition. */
  targetScale(): number;
  /** Whether the user is dragging the timeline's playhead. */
  scrubbing(): boolean;
  /** Returns the scale at which the viewer draws the composition now. It is 1 except during playback and scrubbing. */
  proxyScale(): number;
  /** Estimates the memory that the project takes up, in bytes. */
  estimate(): MemoryEstimate;
  /** Frees memory and returns the number of freed bytes. */
  freeMemory(trimHistory?: boolean): number;
  /** Unloads the videos of hidden layers until they are needed again. */
  unloadHidden(): void;
  /** Shows the memory that the project takes up, and warns the user if it is too much. */
  check(): void;
}

declare module "../../core/app" {
  interface Namespaces {
    TouchPerf?: TouchPerfApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "proxy:changed": PreviewLevel;
  }
}

export const TouchPerf = {} as TouchPerfApi;
App.TouchPerf = TouchPerf;
