import { Renderer } from "../engine/renderer/api";

/**
 * A project holds thousands of pictures, which arrive one after another. Only those that a frame has asked for since
 * it was last drawn whole call for a new one.
 */
const asked = new WeakSet<object>();

/** To be called by whoever draws a picture, or would draw it if it were there. */
export const askFor = (picture: object): void => void asked.add(picture);

/** The picture has arrived, or is another one now. The next frame asks for it again if it still shows it. */
export function showNew(picture: object): void {
  if (asked.delete(picture)) Renderer.request();
}
