import { App } from "../core/app";
import { Project } from "../model/project/api";
import { Engine } from "./playback/api";

declare module "../core/events" {
  interface Events {
    /** The browser's graphics process has ended: pictures that are being made now are blank. */
    "graphics:lost": undefined;
    /** It is back. Canvases that are not drawn with every frame have to be drawn anew. */
    "graphics:restored": undefined;
  }
}

/** The page's canvases come back one after the other, the one on show not always among the first. */
const ALL_BACK = 200;

/** Every canvas hears of the loss by itself, but one that was read from often no more: this one never is. */
const witness = document.createElement("canvas");
const mark = () => witness.getContext("2d")?.fillRect(0, 0, 1, 1);
mark();
witness.addEventListener("contextlost", () => App.emit("graphics:lost"));
witness.addEventListener("contextrestored", () => setTimeout(tellOfReturn, ALL_BACK));

function tellOfReturn(): void {
  if (Engine.ctx?.isContextLost()) setTimeout(tellOfReturn, ALL_BACK);
  else App.emit("graphics:restored");
}

/** False from the moment in which the graphics process ends: the page hears of it only later. */
export function isDrawing(): boolean {
  const pen = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
  pen.drawImage(witness, 0, 0);
  return pen.getImageData(0, 0, 1, 1).data[3] === 255;
}

App.on("graphics:restored", () => {
  mark();
  // Frozen pictures are gone, and films may have lost their decoders.
  Project.reinitAllMedia();
});
