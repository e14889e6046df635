import { App } from "../app";

export type TimeMode = "tc" | "frames" | "sf";

const KEY = "svl.timefmt";
const DEFAULT_RATE = 30;
/** No sum of a few frame times is off by more, in films of many hours. */
const ROUNDING = 1e-9;
let mode: TimeMode | null = null;

/** Nearest whole number, halves upwards. */
const round = Math.round;

function pad2(n: number): string {
  return n < 10 ? `0${n}` : String(n);
}

function nominal(fps: number | null | undefined): number {
  const rate = Number(fps);
  return rate ? Math.max(1, round(rate)) : DEFAULT_RATE;
}

function readMode(): TimeMode {
  try {
    const stored = localStorage.getItem(KEY);
    return stored === "frames" || stored === "sf" ? stored : "tc";
  } catch {
    return "tc";
  }
}

/** Whole-frame time arithmetic and the texts that show times. */
export const time = {
  pad2,

  /** The nominal frame rate; without an argument that of the open composition. */
  fpsOf(fps?: number | null): number {
    return nominal(fps ?? App.project?.comp?.fps);
  },

  frameOf(t?: number, fps?: number | null): number {
    return round((t || 0) * time.fpsOf(fps));
  },

  timeOfFrame(n?: number, fps?: number | null): number {
    return (n || 0) / time.fpsOf(fps);
  },

  /** The nearest frame boundary. */
  snapTime(t?: number, fps?: number | null): number {
    return time.timeOfFrame(time.frameOf(t, fps), fps);
  },

  /**
   * On the exact frame where only rounding lies in between: keyframes, neighbours and the picture compare times.
   * A time between two frames stays there.
   */
  exactTime(t: number, fps?: number | null): number {
    const frame = time.snapTime(t, fps);
    return Math.abs(frame - t) < ROUNDING ? frame : t;
  },

  /** Time code h:mm:ss:ff without dropped frames. */
  fmtTime(t: number, fps?: number): string {
    const rate = nominal(fps);
    const frames = round(t * rate);
    // Before the start of a nested clip, its own composition shows a time below 0.
    if (frames < 0) return `-${time.fmtTime(-frames / rate, fps)}`;
    const seconds = Math.floor(frames / rate);
    const minutes = Math.floor(seconds / 60) % 60;
    return `${Math.floor(seconds / 3600)}:${pad2(minutes)}:${pad2(seconds % 60)}:${pad2(frames % rate)}`;
  },

  /** The time display mode; with an argument, sets it. */
  timeMode(next?: TimeMode): TimeMode {
    if (next) {
      mode = next;
      try {
        localStorage.setItem(KEY, next);
      } catch {
        // Without a store the choice lasts until the page is left.
      }
    }
    mode ??= readMode();
    return mode;
  },

  fmtT(t?: number, fps?: number, as: TimeMode = time.timeMode()): string {
    const frames = round((t || 0) * (fps || DEFAULT_RATE));
    if (as === "frames") return String(frames);
    if (as !== "sf") return time.fmtTime(t || 0, fps);
    const rate = nominal(fps);
    const rest = frames % rate;
    return `${Math.floor(frames / rate)}s${rest ? ` ${rest}f` : ""}`;
  },

  /** Minutes and seconds, with tenths only where there are any. */
  fmtShort(t?: number): string {
    const seconds = Math.max(0, t || 0);
    if (Number.isInteger(seconds)) return `${Math.floor(seconds / 60)}:${pad2(seconds % 60)}`;
    const tenths = round(seconds * 10);
    const rest = (tenths % 600) / 10;
    return `${Math.floor(tenths / 600)}:${rest < 10 ? "0" : ""}${rest.toFixed(1)}`;
  },
};
