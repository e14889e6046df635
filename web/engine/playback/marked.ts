import { Renderer } from "../renderer/api";
import { Engine } from "./api";

/**
 * Makes the displayed canvas readable again.
 *
 * Browsers taint a canvas when cross-origin content is drawn into it, and then every canvas into which the tainted
 * one is drawn. A tainted canvas can't be read until its size is set again.
 */
export function resetTaintedCanvases(): void {
  Renderer.release();
  const { canvas } = Engine;
  const { width } = canvas;
  canvas.width = width;
  Engine._dirty = true;
}

/**
 * Runs `read`, which reads pixels of the displayed frame. If the canvas is tainted, the frame is redrawn and `read`
 * runs again.
 */
export function readDisplayedFrame<T>(read: () => T): T {
  try {
    return read();
  } catch (error) {
    if ((error as Error).name !== "SecurityError") throw error;
  }
  resetTaintedCanvases();
  Engine.render();
  return read();
}
