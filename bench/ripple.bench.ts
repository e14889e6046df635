/*
 * Measures two drags in a real timeline: pulling the edge of a clip while ripple is on, and
 * drawing a selection rectangle over thousands of keyframes. The page gets a timeline panel with a
 * crowded project, and synthetic pointer events are sent straight to its elements. A drag stays
 * open between runs and is ended when a benchmark with another target begins. The elements are
 * looked up once, after the timeline has been built.
 */
import "../web/core/util";
import "../web/core/env";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/shell";
import "../web/layers";
import "../web/panels";
import "../web/plugins/timeline/keyframes";
import "../web/plugins/timeline/ripple";
import { App } from "../web/core/app";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";
import { createTimeline } from "../web/panels/timeline/instance";
import type { Bench } from "./bench";

/** 500 clips in fifty rows, with six keyframes each. */
const layers = Array.from({ length: 500 }, (_, i) => {
  const layer = newLayer(`L${i}`, "text", `Cảnh ${i + 1}`, [0, 0]);
  Object.assign(layer, {
    row: `R${Math.floor(i / 10) + 1}`,
    start: (i % 10) * 2,
    dur: 2,
    expanded: !(i % 10),
  });
  // Six keys a third of a second apart end 1.67 seconds after the start, inside the clip of two
  // seconds.
  const times = [0, 1, 2, 3, 4, 5].map((k) => layer.start + k / 3);
  layer.keys.opacity = times.map((t, k) => ({ id: `k${i}-${k}`, t, v: k }));
  return layer;
});
/** 3000 keyframes in one visible row. */
layers[0]!.keys.pos = Array.from({ length: 3000 }, (_, k) => ({ id: `p${k}`, t: k / 150, v: [k, k] }));

const body = document.createElement("div");
body.className = "panel-body";
body.style.cssText = "position: fixed; inset: 300px 0 0";
// The panel has to be in the document, because the positions and sizes read below need a layout.
document.body.append(body);
App.project.replace([{ comp: { ...defaultComp(), id: "C1", duration: 20 }, layers }], "C1");
createTimeline(body, { key: "C1" });
const timeline = App.Timeline!;
timeline.fit();
App.Ripple!.setMode(2);

const scroll = body.querySelector<HTMLElement>(".tl-scroll")!;
const edge = body.querySelector('[data-id="L0"] .tl-h.r')!;
/**
 * Just the row with the 3000 keyframes has so many children; rows with six keys stay far below
 * 1000.
 */
const track = [...body.querySelectorAll(".tl-row.prop > .tl-track")].find(
  (element) => element.childElementCount > 1000,
)!;

function pointer(target: Element, type: string, clientX: number, clientY = 0): void {
  const init = { bubbles: true, cancelable: true, isPrimary: true, pointerId: 1, clientX, clientY };
  target.dispatchEvent(new PointerEvent(type, init));
}

function begin(target: Element, x: number, y = 0): void {
  // Ends a drag that is still open before the next one starts.
  pointer(scroll, "pointerup", 0);
  pointer(target, "pointerdown", x, y);
  // A first move away from the pressed point, so that the measured steps come after the start of
  // the drag.
  pointer(target, "pointermove", x + 10, y + 10);
  timeline.render();
}

let dragged: Element | null = null;
let n = 0;

/**
 * Measures one step of a drag. All runs of a benchmark continue the same drag. Pass `renders: false` for a selection
 * rectangle, which changes no clip.
 */
function drag(target: Element, y: number, renders: boolean): Pick<Bench, "prepare" | "run"> {
  return {
    prepare() {
      // The same target means that the drag is still going on, so it isn't pressed again.
      if (dragged !== target) begin(target, 600, y);
      dragged = target;
    },
    run() {
      // Goes from 620 to 1012 in steps of 8 and then starts over, so the pointer changes its place
      // in each run.
      pointer(target, "pointermove", 620 + (n++ % 50) * 8, y + 10);
      if (renders) timeline.render();
      // Reading a height makes the browser calculate the layout now, which brings that work into
      // the measured time.
      return scroll.offsetHeight;
    },
  };
}

export default [
  { name: "500 clips, ripple on all rows: one step of dragging an edge", goal: 16, ...drag(edge, 0, true) },
  {
    name: "3000 keyframes: one step of a rectangle over them",
    goal: 16,
    ...drag(track, track.getBoundingClientRect().top, false),
  },
] satisfies Bench[];
