/*
 * Times pointer events in the viewer and the rendering of the timeline while a composition is
 * edited in place inside four others. The module builds the nested project, mounts a viewer and a
 * timeline in the page, starts the engine and enters the innermost composition. This order
 * matters, since the benchmarks work on the panels and the editing state that it leaves behind.
 */
import "../web/core/util";
import "../web/core/env";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/shell";
import "../web/layers";
import "../web/tools";
import "../web/panels";
import { App } from "../web/core/app";
import type { Layer } from "../web/core/records";
import { defaultComp } from "../web/model/comp";
import { Inplace } from "../web/model/inplace/api";
import { newLayer } from "../web/model/layer";
import { createTimeline } from "../web/panels/timeline/instance";
import type { Bench } from "./bench";

const DEPTH = 4;
const LAYERS = 100;

/**
 * Nested compositions. Each one has a hundred layers and a rotated clip of the next composition, which is expanded in
 * the timeline.
 */
const comps = Array.from({ length: DEPTH + 1 }, (_, level) => {
  const layers = Array.from({ length: LAYERS }, (_, i): Layer => {
    const layer = newLayer(`L${level}-${i}`, "solid", `Lớp ${i}`, [50 + i * 15, 200 + i * 5]);
    // Row R1 is left for the nested clip, so the hundred layers take R2 to R101.
    layer.row = `R${i + 2}`;
    layer.dur = 10;
    layer.data = { w: 100, h: 60, color: "#336699" };
    return layer;
  });
  const host = newLayer(`H${level}`, "comp", `Tầng ${level}`, [960, 540]);
  Object.assign(host, { row: "R1", dur: 10, rotation: 10, scale: [90, 90], ipx: true });
  host.data.compId = `C${level + 1}`;
  // The innermost composition, C4, gets no clip, because there is no C5 for it to show.
  if (level < DEPTH) layers.unshift(host);
  return { comp: { ...defaultComp(), id: `C${level}` }, layers };
});
App.project.replace(comps, "C0");

function panel(top: string): HTMLElement {
  const body = document.createElement("div");
  body.className = "panel-body";
  // Both panels are 350 pixels high and the second starts at 350, so neither covers the other.
  body.style.cssText = `position: fixed; left: 0; right: 0; height: 350px; top: ${top}`;
  document.body.append(body);
  return body;
}

App.Engine.canvas ??= document.createElement("canvas");
App.reg.panels.get("viewer")!.create(panel("0"), App, null);
const rows = panel("350px");
createTimeline(rows, { key: "C0" });
App.Engine.start();
// The path names the clip to enter at each level: H0 leads from C0 to C1, and H3 finally to C4.
Inplace.enter("C0", ["H0", "H1", "H2", "H3"]);

let n = 0;

function pointer(type: string, buttons = 0): void {
  // Each event lies one pixel further right and down than the last, and after 60 events the
  // pointer jumps back to (500, 150). So no two events in a row have the same position.
  const step = n++ % 60;
  App.Viewer.overlay!.dispatchEvent(
    new PointerEvent(type, {
      bubbles: true,
      pointerId: 1,
      buttons,
      clientX: 500 + step,
      clientY: 150 + step,
    }),
  );
}

export default [
  {
    name: "a pointer moves over the layers of a composition edited in place, four levels deep",
    goal: 8,
    run: () => pointer("pointermove"),
  },
  {
    name: "… and drags one of them",
    goal: 8,
    prepare() {
      // Runs before each measurement, but the drag must start only once. No `pointerup` is sent,
      // so a drag goes on from run to run.
      if (App.Viewer.toolActive()) return;
      // Layer 50 of C4, the composition that is being edited.
      App.setSelection(["L4-50"]);
      pointer("pointerdown", 1);
      pointer("pointermove", 1);
    },
    run: () => pointer("pointermove", 1),
  },
  {
    name: "the timeline renders with four compositions unfolded",
    goal: 50,
    run() {
      App.Timeline!.render();
      // Reading the height forces the layout, so the run includes it and not only the changes to
      // the elements.
      return rows.querySelector<HTMLElement>(".tl-scroll")!.offsetHeight;
    },
  },
] satisfies Bench[];
