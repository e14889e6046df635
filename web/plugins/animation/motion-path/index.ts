/** Lets layers move along the paths of other layers, and converts paths into keyframes. */
import { App } from "../../../core/app";
import { plugins } from "../../../core/registry";
import { accessors } from "../../../model/anim/api";
import { Viewer } from "../../../panels/viewer/api";
import { Motion, PROGRESS } from "../motion-path-api";
import { attaching } from "./attach";
import { clipboard } from "./clipboard";
import "./commands";
import { following } from "./follow";
import { guides } from "./overlay";
import { measuring } from "./polyline";
import "./refs";
import "./section";
import "./upgrade";
import "./motion-path.css";

// Modules of this folder call each other through the shared `Motion`. Their registrations ran
// during the imports, before this line, so they may use these methods only inside callbacks.
Object.assign(Motion, measuring, following, attaching, guides, clipboard);

accessors.add({
  id: "motion-path",
  order: 50,
  match: (prop) => prop === PROGRESS,
  // A missing or non-numeric progress reads as 0.
  get: ({ motion }) => Number(motion?.progress) || 0,
  set({ motion }, _prop, value) {
    // Without a connection the value is dropped, rather than creating a `motion` that has no path.
    if (motion) motion.progress = Number(value);
  },
  label: () => "Tiến độ đường đi",
  list: ({ motion }) => (motion ? [{ prop: PROGRESS, label: "Tiến độ đường đi (%)" }] : []),
});

// The guides show selected layers only, so a new selection needs a redraw.
App.on("selection:changed", () => Viewer.drawOverlay());

plugins.add({
  id: "motion-path",
  name: "Chuyển động theo đường",
  description: "Gắn clip vào đường dẫn, dán đường vào Vị trí, xem đường đi, xuất AE (bake).",
});
