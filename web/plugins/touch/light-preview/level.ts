import { App } from "../../../core/app";
import { Engine } from "../../../engine/playback/api";
import { type PreviewLevel, TouchPerf, type TouchPerfApi } from "../light-preview-api";

const STORE = "svl.proxy";
/** Up to this size a composition is drawn whole; larger ones as if their longer side had so many pixels. */
const SMALL = 1100;
const LONG_SIDE = 960;
const LEAST = 0.25;

/** Two seeks in quick succession are a drag of the playhead; a single click is none. */
const RECENT = 220;
const SUCCESSION = 260;

const LEVELS: TouchPerfApi["LEVELS"] = [
  { value: "off", label: "Tắt" },
  { value: "auto", label: "Tự động" },
  { value: "0.5", label: "½" },
  { value: "0.25", label: "¼" },
];

const isLevel = (value: unknown): value is PreviewLevel => LEVELS.some((level) => level.value === value);

/** Other windows choose for this machine too, hence the look at the store; it costs a microsecond. */
function storedLevel(): PreviewLevel | null {
  try {
    const value = localStorage.getItem(STORE);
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
      localStorage.setItem(STORE, value);
    } catch {
      // Without a store the level stays what it is by default.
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
    return longest <= SMALL ? 1 : Math.max(LEAST, Math.round((LONG_SIDE / longest) * 100) / 100);
  },

  scrubbing: () =>
    performance.now() - TouchPerf.lastSeek < RECENT && TouchPerf.lastSeek - TouchPerf.prevSeek < SUCCESSION,

  /** A still picture is always sharp. */
  proxyScale() {
    if (!Engine.playing && !TouchPerf.scrubbing()) return 1;
    const level = TouchPerf.level();
    if (level === "off") return 1;
    return level === "auto" ? TouchPerf.targetScale() : Number(level);
  },
} satisfies Partial<TouchPerfApi>;

let timer: ReturnType<typeof setTimeout> | undefined;

/** Notes each seek; when the hand rests, the picture is drawn sharp. */
export function noteSeek(): void {
  TouchPerf.prevSeek = TouchPerf.lastSeek;
  TouchPerf.lastSeek = performance.now();
  clearTimeout(timer);
  timer = setTimeout(sharpen, SUCCESSION);
}

export function sharpen(): void {
  if (Engine._scale !== 1) Engine._dirty = true;
}
