import { Renderer } from "../renderer/api";
import { Engine } from "./api";

/**
 * The browser marks a canvas when something foreign is drawn into it, and then every other one that this is drawn into. A
 * marked one can't be read until it gets its size anew.
 */
export function giveUpMarked(): void {
  Renderer.release();
  const { canvas } = Engine;
  const { width } = canvas;
  canvas.width = width;
  Engine._dirty = true;
}

/** Reads the picture on show, and draws it anew where it was marked. */
export function readShown<T>(read: () => T): T {
  try {
    return read();
  } catch (error) {
    if ((error as Error).name !== "SecurityError") throw error;
  }
  giveUpMarked();
  Engine.render();
  return read();
}
