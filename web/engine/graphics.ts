import { App } from "../core/app";
import { Project } from "../model/project/api";
import { Engine } from "./playback/api";

declare module "../core/events" {
  interface Events {
    /** The browser's graphics process has ended. Pictures that are drawn now are blank. */
    "graphics:lost": undefined;
    /** The graphics process runs again. Canvases that aren't redrawn with every frame must be redrawn now. */
    "graphics:restored": undefined;
  }
}

/**
 * After a restart of its graphics process, the browser restores the page's canvases one after another. This is the
 * time, in milliseconds, between two checks whether the viewer's canvas is restored.
 */
const RESTORE_DELAY_MS = 200;

/**
 * Canvas with one opaque pixel. Its events tell when the browser's graphics process ends and restarts. Browsers don't
 * send these events to canvases whose pixels were read often, so the pixel is never read directly.
 */
const witness = document.createElement("canvas");
const paintWitness = () => witness.getContext("2d")?.fillRect(0, 0, 1, 1);
paintWitness();
witness.addEventListener("contextlost", () => App.emit("graphics:lost"));
witness.addEventListener("contextrestored", () => setTimeout(reportRestored, RESTORE_DELAY_MS));

function reportRestored(): void {
  if (Engine.ctx?.isContextLost()) setTimeout(reportRestored, RESTORE_DELAY_MS);
  else App.emit("graphics:restored");
}

/**
 * Whether the browser's graphics process runs. When the process ends, the pixel in `witness` is lost at once, while
 * the event `graphics:lost` comes later.
 */
export function isDrawing(): boolean {
  const pen = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
  pen.drawImage(witness, 0, 0);
  return pen.getImageData(0, 0, 1, 1).data[3] === 255;
}

App.on("graphics:restored", () => {
  paintWitness();
  // The browser's graphics process has crashed and was started again. The pictures of freeze frames are lost, and
  // videos may have lost their decoders, so all media are loaded again.
  Project.reinitAllMedia();
});
