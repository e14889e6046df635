import { setTimeout as pause } from "node:timers/promises";
import type { WindowPlace } from "./api";
import type { Session } from "./session";

interface Bounds extends Partial<WindowPlace> {
  windowState?: string;
}

const POLL_PAUSE_MS = 20;
const MAX_POLLS = 100;

/** Controls a window's position, size and state: normal, maximised, full screen or hidden. */
export class Placement {
  private beforeFullscreen = "maximized";
  /** Position, size and state before the window was hidden; undefined while it is visible. */
  private beforeHiding: Bounds | undefined;

  constructor(private readonly session: Session) {}

  get hidden(): boolean {
    return this.beforeHiding !== undefined;
  }

  async set(bounds: Bounds): Promise<void> {
    const { windowId, bounds: before } = await this.get();
    await this.session.pipe.send("Browser.setWindowBounds", { windowId, bounds });
    const { windowState } = bounds;
    if (!windowState || windowState === before.windowState) return;
    // Waits until the window has left its old state, because the browser refuses another change before that.
    const left = async () => (await this.get()).bounds.windowState !== before.windowState;
    for (let i = 0; i < MAX_POLLS && !(await left()); i++) await pause(POLL_PAUSE_MS);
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
    await this.changeState("fullscreen", state);
  }

  /** Changes the window's state by way of the normal state, because the browser refuses most direct changes. */
  private async changeState(state: string, from = "minimized"): Promise<void> {
    if (from !== "normal") await this.set({ windowState: "normal" });
    if (state !== "normal") await this.set({ windowState: state });
  }

  /**
   * Hides the window by minimising it; its page keeps running at full speed. Returns false if the window was hidden
   * already.
   */
  async hide(): Promise<boolean> {
    if (this.hidden) return false;
    const { bounds } = await this.get();
    this.beforeHiding = bounds;
    if (bounds.windowState === "fullscreen") await this.set({ windowState: "normal" });
    await this.set({ windowState: "minimized" });
    return true;
  }

  /** Shows the hidden window again in its former state. Returns false if the window was not hidden. */
  async restore(): Promise<boolean> {
    const { beforeHiding: before } = this;
    this.beforeHiding = undefined;
    if (!before) return false;
    const { windowState = "normal", ...place } = before;
    await this.changeState(windowState === "minimized" ? "normal" : windowState);
    if (windowState === "normal") await this.set(place);
    await this.session.send("Page.bringToFront");
    return true;
  }

  private get(): Promise<{ windowId: number; bounds: Bounds }> {
    const { pipe, targetId } = this.session;
    return pipe.send("Browser.getWindowForTarget", { targetId });
  }
}
