import { App } from "../app";

export type TimeMode = "tc" | "frames" | "sf";

const KEY = "svl.timefmt";
const DEFAULT_FPS = 30;
/**
 * Upper limit in seconds for the rounding error that arises when a few frame times are added, even in films of many
 * hours.
 */
const MAX_ROUNDING_ERROR = 1e-9;
let mode: TimeMode | null = null;

const round = Math.round;

function pad2(n: number): string {
  return n < 10 ? `0${n}` : String(n);
}

function wholeFps(fps: number | null | undefined): number {
  const rate = Number(fps);
  return rate ? Math.max(1, round(rate)) : DEFAULT_FPS;
}

function readMode(): TimeMode {
  try {
    const stored = localStorage.getItem(KEY);
    return stored === "frames" || stored === "sf" ? stored : "tc";
  } catch {
    return "tc";
  }
}

/** Converts between times and frame numbers, and formats times as text. */
export const time = {
  pad2,

  /** Rounds a frame rate to a whole number. Without an argument, returns the frame rate of the open composition. */
  fpsOf(fps?: number | null): number {
    return wholeFps(fps ?? App.project?.comp?.fps);
  },

  frameOf(t?: number, fps?: number | null): number {
    return round((t || 0) * time.fpsOf(fps));
  },

  timeOfFrame(n?: number, fps?: number | null): number {
    return (n || 0) / time.fpsOf(fps);
  },

  /** Returns the frame boundary that is nearest to a time, in seconds. */
  snapTime(t?: number, fps?: number | null): number {
    return time.timeOfFrame(time.frameOf(t, fps), fps);
  },

  /**
   * Corrects rounding errors: a time that differs from a frame boundary only by a rounding error becomes exactly that
   * boundary, so that times can be compared. Other times stay unchanged.
   */
  exactTime(t: number, fps?: number | null): number {
    const frame = time.snapTime(t, fps);
    return Math.abs(frame - t) < MAX_ROUNDING_ERROR ? frame : t;
  },

  /** Formats a time as h:mm:ss:ff (non-drop-frame time code). */
  fmtTime(t: number, fps?: number): string {
    const rate = wholeFps(fps);
    const frames = round(t * rate);
    // Inside a nested composition, times before the start of its clip are negative.
    if (frames < 0) return `-${time.fmtTime(-frames / rate, fps)}`;
    const seconds = Math.floor(frames / rate);
    const minutes = Math.floor(seconds / 60) % 60;
    return `${Math.floor(seconds / 3600)}:${pad2(minutes)}:${pad2(seconds % 60)}:${pad2(frames % rate)}`;
  },

  /** Returns the time display mode. If `next` is given, sets it first. */
  timeMode(next?: TimeMode): TimeMode {
    if (next) {
      mode = next;
      try {
        localStorage.setItem(KEY, next);
      } catch {
        // If the browser's storage isn't available, the chosen display mode is kept only until the page is closed.
      }
    }
    mode ??= readMode();
    return mode;
  },

  fmtT(t?: number, fps?: number, as: TimeMode = time.timeMode()): string {
    const frames = round((t || 0) * (fps || DEFAULT_FPS));
    if (as === "frames") return String(frames);
    if (as !== "sf") return time.fmtTime(t || 0, fps);
    const rate = wholeFps(fps);
    const rest = frames % rate;
    return `${Math.floor(frames / rate)}s${rest ? ` ${rest}f` : ""}`;
  },

  /** Formats a time as minutes and seconds. Tenths are shown only if they aren't zero. */
  fmtShort(t?: number): string {
    const seconds = Math.max(0, t || 0);
    if (Number.isInteger(seconds)) return `${Math.floor(seconds / 60)}:${pad2(seconds % 60)}`;
    const tenths = round(seconds * 10);
    const rest = (tenths % 600) / 10;
    return `${Math.floor(tenths / 600)}:${rest < 10 ? "0" : ""}${rest.toFixed(1)}`;
  },
};
