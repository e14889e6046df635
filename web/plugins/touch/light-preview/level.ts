import { App } from "../../../core/app";
import { Engine } from "../../../engine/playback/api";
import { type PreviewLevel, TouchPerf, type TouchPerfApi } from "../light-preview-api";

const LEVEL_KEY = "svl.proxy";
/**
 * During playback, the preview quality "auto" reduces compositions whose longer side has more than `MAX_FULL_SIDE_PX`
 * pixels. The longer side of the preview then has `REDUCED_SIDE_PX` pixels.
 */
const MAX_FULL_SIDE_PX = 1100;
const REDUCED_SIDE_PX = 960;
const MIN_SCALE = 0.25;

/** The playhead counts as being dragged until this many milliseconds after the last seek. */
const RECENT_SEEK_MS = 220;
/** Two seeks with at most this many milliseconds between them count as dragging the playhead. */
const SEEK_INTERVAL_MS = 260;

const LEVELS: TouchPerfApi["LEVELS"] = [
  { value: "off", label: "Tắt" },
  { value: "auto", label: "Tự động" },
  { value: "0.5", label: "½" },
  { value: "0.25", label: "¼" },
];

const isLevel = (value: unknown): value is PreviewLevel => LEVELS.some((level) => level.value === value);

/**
 * Returns the preview quality that the user has chosen, or null. Reads it each time, because another window may have
 * changed it. This takes only a microsecond.
 */
function storedLevel(): PreviewLevel | null {
  try {
    const value = localStorage.getItem(LEVEL_KEY);
    return isLevel(value) ? value : null;
  } catch {
    return null;
  }
}

export const levels = {
  LEVELS,
  lastSeek: 0,
  prevSeek: 0,

  level: () => storedLevel() ?? (App.Touch?.on && App.Touch.st?.proxy ? "auto" : "off"),

  setLevel(value) {
    if (!isLevel(value)) return;
    try {
      localStorage.setItem(LEVEL_KEY, value);
    } catch {
      // The browser may refuse to store the preview quality. Then only `Touch.st.proxy` remembers whether it is
      // reduced, and `level` returns "auto" or "off".
    }
    const { Touch } = App;
    if (Touch?.st) {
      Touch.st.proxy = value !== "off";
      Touch.save?.();
    }
    const box = document.querySelector<HTMLInputElement>('[data-role="ipad-proxy"]');
    if (box) box.checked = value !== "off";
    Engine._dirty = true;
    App.emit("proxy:changed", value);
  },

  targetScale() {
    const { width, height } = App.project.comp;
    const longest = Math.max(width, height);
    return longest <= MAX_FULL_SIDE_PX
      ? 1
      : Math.max(MIN_SCALE, Math.round((REDUCED_SIDE_PX / longest) * 100) / 100);
  },

  scrubbing: () =>
    performance.now() - TouchPerf.lastSeek < RECENT_SEEK_MS &&
    TouchPerf.lastSeek - TouchPerf.prevSeek < SEEK_INTERVAL_MS,

  /**
   * Returns the scale at which the preview is drawn. It is 1 (full resolution) except during playback and scrubbing.
   */
  proxyScale() {
    if (!Engine.playing && !TouchPerf.scrubbing()) return 1;
    const level = TouchPerf.level();
    if (level === "off") return 1;
    return level === "auto" ? TouchPerf.targetScale() : Number(level);
  },
} satisfies Partial<TouchPerfApi>;

let timer: ReturnType<typeof setTimeout> | undefined;

/** Must be called for each seek. Soon after the user has stopped seeking, the preview is drawn at full resolution. */
export function noteSeek(): void {
  TouchPerf.prevSeek = TouchPerf.lastSeek;
  TouchPerf.lastSeek = performance.now();
  clearTimeout(timer);
  timer = setTimeout(sharpen, SEEK_INTERVAL_MS);
}

export function sharpen(): void {
  if (Engine._scale !== 1) Engine._dirty = true;
}
