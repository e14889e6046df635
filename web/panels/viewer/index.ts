/*
 * Completes the shared `Viewer` object with the functions of the neighbouring modules, which are
 * loaded first and reach each other's functions through `Viewer`.
 */
import type { ViewerApi } from "../../core/ports";
import { Viewer, type ViewerStart } from "./api";
import { input } from "./input";
import { drawOverlay } from "./overlay";
import { grabView } from "./pan";
import { view } from "./view";
import "./panel";
import "./commands";
import "./viewer.css";

const members: Omit<ViewerApi, ViewerStart | "mouse"> = {
  ...view,
  ...input,
  drawOverlay,
  grabView,
  setCursor(cursor: string) {
    if (Viewer.overlay) Viewer.overlay.style.cursor = cursor;
  },
};
Object.assign(Viewer, members);
// Defined as a getter, so each read uses the current view. `Object.assign` would copy a single
// value instead.
Object.defineProperty(Viewer, "mouse", {
  get: () => Viewer.pointer && Viewer.screenToComp(Viewer.pointer.x, Viewer.pointer.y),
});
