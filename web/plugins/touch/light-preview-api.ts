import { App } from "../../core/app";
import type { MemoryKind } from "../../core/memory";

export type PreviewLevel = "off" | "auto" | "0.5" | "0.25";

/** In bytes. */
export type MemoryEstimate = Record<MemoryKind | "total", number>;

/** A softer picture while it moves, and an eye on the memory of small devices. */
export interface TouchPerfApi {
  /** From when on a project is heavy, and very heavy, in bytes. */
  WARN: readonly [number, number];
  LEVELS: readonly { value: PreviewLevel; label: string }[];
  /** Times of the last two seeks. */
  lastSeek: number;
  prevSeek: number;
  /** The warning that was given last: 0 to 2. */
  warned: number;
  last?: MemoryEstimate;
  level(): PreviewLevel;
  setLevel(value: string): void;
  /** What "auto" means for the open composition. */
  targetScale(): number;
  /** The playhead is being dragged. */
  scrubbing(): boolean;
  proxyScale(): number;
  estimate(): MemoryEstimate;
  /** Answers how many bytes were freed. */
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
