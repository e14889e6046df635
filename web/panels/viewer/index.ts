import { Viewer } from "./api";
import { input } from "./input";
import { drawOverlay } from "./overlay";
import { view } from "./view";
import "./panel";
import "./commands";
import "./viewer.css";

Object.assign(Viewer, view, input, {
  drawOverlay,
  setCursor(cursor: string) {
    if (Viewer.overlay) Viewer.overlay.style.cursor = cursor;
  },
});
