import { App } from "../../core/app";
import type { MemoryKind } from "../../core/memory";

export type PreviewLevel = "off" | "auto" | "0.5" | "0.25";

/** Memory sizes in bytes. */
export type MemoryEstimate = Record<MemoryKind | "total", number>;

/** Reduces the preview's resolution during playback and scrubbing, and watches the memory on small devices. */
export interface TouchPerfApi {
  /** Sizes in bytes from which a project counts as large and as very large. */
  WARN: readonly [number, number];
  LEVELS: readonly { value: PreviewLevel; label: string }[];
  /** Times of the last two seeks, in milliseconds. */
  lastSeek: number;
  prevSeek: number;
  /** The last warning level that was shown, from 0 to 2. */
  warned: number;
  last?: MemoryEstimate;
  level(): PreviewLevel;
  setLevel(value: string): void;
  /** Returns the scale that "auto" uses for the open composition. */
  targetScale(): number;
  /** Whether the user is dragging the playhead. */
  scrubbing(): boolean;
  proxyScale(): number;
  estimate(): MemoryEstimate;
  /** Frees memory and returns the number of freed bytes. */
  freeMemory(trimHistory?: boolean): number;
  unloadHidden(): void;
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
