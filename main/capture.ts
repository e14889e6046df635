import type {
  DisplayInfo,
  RegionOverlayInit,
  RegionOverlayOptions,
  RegionOverlayResult,
  ScreenRect,
} from "./capture-types";
import type { Channel } from "./parts";
import type { Desktop, HostWindow } from "./window/api";

/** Milliseconds after which an unanswered region selection is cancelled. */
const SELECTION_TIMEOUT_MS = 10 * 60_000;

interface RegionSelection {
  init: RegionOverlayInit;
  /** The overlay window; undefined while the browser is still opening it. */
  window?: HostWindow;
  done(result: RegionOverlayResult): void;
}

/** Manages the overlay window in which the user selects the region to capture. Only one overlay is open at a time. */
export class RegionChoice {
  private current: RegionSelection | undefined;

  constructor(private readonly desktop: Desktop) {}

  async ask(options: RegionOverlayOptions, display: DisplayInfo): Promise<RegionOverlayResult> {
    this.cancel();
    const { scaleFactor, bounds } = display;
    const { x, y, width, height } = bounds;
    let done: RegionSelection["done"] = () => {};
    const answer = new Promise<RegionOverlayResult>((resolve) => {
      done = resolve;
    });
    const choice: RegionSelection = {
      init: { displayId: display.id, scaleFactor, bounds, ...options },
      done,
    };
    this.current = choice;
    const timeout = setTimeout(done, SELECTION_TIMEOUT_MS, { canceled: true, timeout: true });
    try {
      choice.window = await this.desktop.openScreen("region", { left: x, top: y, width, height });
      void choice.window.closed.then(() => done({ canceled: true }));
      return await answer;
    } finally {
      clearTimeout(timeout);
      if (this.current === choice) this.current = undefined;
      // The overlay must be gone before the capture starts, or the capture would show it.
      await choice.window?.close();
    }
  }

  /**
   * Returns the data that the overlay window shows. The overlay's page may ask for the data before `openScreen` has
   * returned, so an unset `current.window` is accepted.
   */
  initFor(window: HostWindow): RegionOverlayInit {
    const { current } = this;
    if (!current || (current.window && current.window !== window)) throw new Error("Vùng chọn này đã đóng");
    return current.init;
  }

  /** Accepts the selection of the current overlay window and ignores windows that were replaced. */
  answer(window: HostWindow, result: RegionOverlayResult | undefined): void {
    if (this.current?.window === window) this.current.done(result ?? { canceled: true });
  }

  cancel(): void {
    this.current?.done({ canceled: true });
    this.current = undefined;
  }
}

/** Returns the channels for captures, by the kind of window whose page may call them. */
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
