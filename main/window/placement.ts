import { setTimeout as pause } from "node:timers/promises";
import type { WindowPlace } from "./api";
import type { Session } from "./session";

interface Bounds extends Partial<WindowPlace> {
  windowState?: string;
}

const POLL = 20;
const POLLS = 100;

/** Where a window stands and how: normal, maximised, full screen or out of sight. */
export class Placement {
  private beforeFullscreen = "maximized";
  /** How the window looked before it was hidden. */
  private before: Bounds | undefined;

  constructor(private readonly session: Session) {}

  get hidden(): boolean {
    return this.before !== undefined;
  }

  async set(bounds: Bounds): Promise<void> {
    const { windowId, bounds: before } = await this.get();
    await this.session.pipe.send("Browser.setWindowBounds", { windowId, bounds });
    const { windowState } = bounds;
    if (!windowState || windowState === before.windowState) return;
    // The system takes its time, and the browser refuses to go on from a state that the window is just leaving.
    const left = async () => (await this.get()).bounds.windowState !== before.windowState;
    for (let i = 0; i < POLLS && !(await left()); i++) await pause(POLL);
  }

  async focus(): Promise<void> {
    if (this.hidden) return;
    const { bounds } = await this.get();
    if (bounds.windowState === "minimized") await this.set({ windowState: "normal" });
    await this.session.send("Page.bringToFront");
  }

  async toggleFullscreen(): Promise<void> {
    const { bounds } = await this.get();
    const state = bounds.windowState ?? "normal";
    if (state === "fullscreen") {
      await this.set({ windowState: "normal" });
      if (this.beforeFullscreen === "maximized") await this.set({ windowState: "maximized" });
      return;
    }
    this.beforeFullscreen = state;
    await this.become("fullscreen", state);
  }

  /** The browser goes to most states from the normal one only. */
  private async become(state: string, from = "minimized"): Promise<void> {
    if (from !== "normal") await this.set({ windowState: "normal" });
    if (state !== "normal") await this.set({ windowState: state });
  }

  /** Takes the window out of sight; its page runs on at full speed. False when it is hidden already. */
  async hide(): Promise<boolean> {
    if (this.hidden) return false;
    const { bounds } = await this.get();
    this.before = bounds;
    if (bounds.windowState === "fullscreen") await this.set({ windowState: "normal" });
    await this.set({ windowState: "minimized" });
    return true;
  }

  /** Brings the window back as it was. False when it was not hidden. */
  async restore(): Promise<boolean> {
    const { before } = this;
    this.before = undefined;
    if (!before) return false;
    const { windowState = "normal", ...place } = before;
    await this.become(windowState === "minimized" ? "normal" : windowState);
    if (windowState === "normal") await this.set(place);
    await this.session.send("Page.bringToFront");
    return true;
  }

  private get(): Promise<{ windowId: number; bounds: Bounds }> {
    const { pipe, targetId } = this.session;
    return pipe.send("Browser.getWindowForTarget", { targetId });
  }
}
