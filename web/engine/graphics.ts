import { App } from "../core/app";
import { Project } from "../model/project/api";

declare module "../core/events" {
  interface Events {
    /** The browser's graphics process has ended: pictures that are being made now are blank. */
    "graphics:lost": undefined;
    /** It is back. Canvases that are not drawn with every frame have to be drawn anew. */
    "graphics:restored": undefined;
  }
}

/** The page's canvases come back one after the other. */
const ALL_BACK = 200;

/** Every canvas hears of the loss by itself, but one that was read from often no more: this one never is. */
const witness = document.createElement("canvas");
const mark = () => witness.getContext("2d")?.fillRect(0, 0, 1, 1);
mark();
witness.addEventListener("contextlost", () => App.emit("graphics:lost"));
witness.addEventListener("contextrestored", () => setTimeout(() => App.emit("graphics:restored"), ALL_BACK));

App.on("graphics:restored", () => {
  mark();
  // Frozen pictures are gone, and films may have lost their decoders.
  Project.reinitAllMedia();
});
