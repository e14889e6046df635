import { Renderer } from "../engine/renderer/api";

/**
 * Pictures that a frame has needed while they were still loading. Only these cause a new frame when they have loaded:
 * a project may contain thousands of pictures that are not visible.
 */
const needed = new WeakSet<object>();

/** Call this when a picture is drawn, or would be drawn if it was loaded. */
export const noteNeeded = (picture: object): void => void needed.add(picture);

/** Whether the last frame has needed this picture, which is still loading. */
export const isNeeded = (picture: object): boolean => needed.has(picture);

/** Call this when a picture has loaded or changed. Draws a new frame if the picture was needed in the last one. */
export function redrawIfNeeded(picture: object): void {
  if (needed.delete(picture)) Renderer.request();
}
