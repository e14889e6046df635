import type {
  DisplayInfo,
  RegionOverlayInit,
  RegionOverlayOptions,
  RegionOverlayResult,
  ScreenRect,
} from "./capture-types";
import type { Channel } from "./parts";
import type { Desktop, HostWindow } from "./window/api";

/** Whoever has not answered by then has gone. */
const PATIENCE = 10 * 60_000;

interface Choice {
  init: RegionOverlayInit;
  /** Absent while the browser opens it. */
  window?: HostWindow;
  done(result: RegionOverlayResult): void;
}

/** The window on which the user drags the region to capture. There is one at a time. */
export class RegionChoice {
  private current: Choice | undefined;

  constructor(private readonly desktop: Desktop) {}

  async ask(options: RegionOverlayOptions, display: DisplayInfo): Promise<RegionOverlayResult> {
    this.cancel();
    const { scaleFactor, bounds } = display;
    const { x, y, width, height } = bounds;
    let done: Choice["done"] = () => {};
    const answer = new Promise<RegionOverlayResult>((resolve) => {
      done = resolve;
    });
    const choice: Choice = { init: { displayId: display.id, scaleFactor, bounds, ...options }, done };
    this.current = choice;
    const late = setTimeout(done, PATIENCE, { canceled: true, timeout: true });
    try {
      choice.window = await this.desktop.openScreen("region", { left: x, top: y, width, height });
      void choice.window.closed.then(() => done({ canceled: true }));
      return await answer;
    } finally {
      clearTimeout(late);
      if (this.current === choice) this.current = undefined;
      // Nothing of it may be seen in what is captured from now on.
      await choice.window?.close();
    }
  }

  /** What the window shows. The browser may load its page before it says that the window is there. */
  initFor(window: HostWindow): RegionOverlayInit {
    const { current } = this;
    if (!current || (current.window && current.window !== window)) throw new Error("Vùng chọn này đã đóng");
    return current.init;
  }

  /** A late answer of a window that was replaced counts for nothing. */
  answer(window: HostWindow, result: RegionOverlayResult | undefined): void {
    if (this.current?.window === window) this.current.done(result ?? { canceled: true });
  }

  cancel(): void {
    this.current?.done({ canceled: true });
    this.current = undefined;
  }
}

/** What pages may ask of the host for captures, by their kind of window. */
export function captureChannels(desktop: Desktop) {
  const choice = new RegionChoice(desktop);
  const editor: Record<string, Channel> = {
    "svl:hide-for-capture": async (window) =>
      (await window.hide()) ? { ok: true } : { ok: true, already: true },
    "svl:restore-after-capture": async (window) =>
      (await window.restore()) ? { ok: true } : { ok: true, skipped: true },
    "svl:region-overlay": (_window, options: RegionOverlayOptions, display: DisplayInfo) =>
      choice.ask(options, display),
    "svl:region-overlay-close": () => {
      choice.cancel();
      return { ok: true };
    },
    "svl:bar-window": async (_window, { x, y, width, height }: ScreenRect) => {
      await desktop.openSmall({ left: x, top: y, width, height });
      return { ok: true };
    },
  };
  const region: Record<string, Channel> = {
    "svl:region-overlay-init": (window) => choice.initFor(window),
    "svl:region-overlay-result": (window, result?: RegionOverlayResult) => choice.answer(window, result),
  };
  return { editor, region };
}
