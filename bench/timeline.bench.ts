/*
 * Times a timeline that holds 1000 clips: its rendering, dragging, zooming, scrolling and
 * playhead. The module opens the project and creates the timeline on load, and the entries then
 * work on this one instance. Their order matters: a drag step continues the drag that an earlier
 * entry began, and the last entry replaces the project with one that has a single row. Steps share
 * the counter `n`, so that successive runs use different positions.
 */
import "../web/core/util";
import "../web/core/env";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/shell";
import "../web/layers";
import "../web/panels";
import { App } from "../web/core/app";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";
import { createTimeline } from "../web/panels/timeline/instance";
import type { Bench } from "./bench";

const ROWS = 200;
const TYPES = ["solid", "text", "drawing", "null"];

/** Opens 1000 clips with ten keyframes each. With few rows, they look like videos that were cut into many clips. */
function open(rows: number): void {
  // With 200 rows, each row has 5 clips of 120 s: clip 7 is a text on R2 that starts at 240 s.
  // With one row, each clip lasts 0.6 s and all are of type "solid".
  const layers = Array.from({ length: 1000 }, (_, i) => {
    const perRow = 1000 / rows;
    const layer = newLayer(`L${i}`, TYPES[Math.floor(i / perRow) % 4]!, `Cảnh ${i + 1}`, [0, 0]);
    const length = 600 / perRow;
    Object.assign(layer, {
      row: `R${Math.floor(i / perRow) + 1}`,
      start: (i % perRow) * length,
      dur: length,
    });
    // Key times count from the start of the project, not of the clip: a 120 s clip that starts at
    // 240 s has keys at 240, 252 and so on up to 348.
    layer.keys.pos = Array.from({ length: 10 }, (_, k) => ({
      id: `k${i}-${k}`,
      t: layer.start + (k * length) / 10,
      v: [k, k],
    }));
    return layer;
  });
  App.project.replace([{ comp: { ...defaultComp(), id: "C1", duration: 600 }, layers }], "C1");
}

const body = document.createElement("div");
body.className = "panel-body";
body.style.cssText = "position: fixed; inset: 500px 0 0";
document.body.append(body);
open(ROWS);
createTimeline(body, { key: "C1" });
const timeline = App.Timeline!;
const scroll = body.querySelector<HTMLElement>(".tl-scroll")!;

/** Reads a size after the work, because the browser postpones the layout until then. */
const laidOut = (work: () => void) => () => {
  work();
  return scroll.offsetHeight + body.querySelector<HTMLElement>(".tl-bar")!.offsetLeft;
};

let n = 0;

/**
 * Acts on the third bar in the page. The event bubbles, so listeners on the bar's ancestors
 * receive it too.
 */
function pointer(type: string, clientX: number): void {
  const bar = body.querySelectorAll(".tl-bar")[2]!;
  bar.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 1, clientX, clientY: 600 }));
}

/**
 * The press alone doesn't move the pointer; the move by 10 px follows before the timeline is
 * drawn.
 */
function beginDrag(): void {
  pointer("pointerdown", 800);
  pointer("pointermove", 810);
  timeline.render();
}

/** Moves the pointer once and draws the timeline. */
function drag(): void {
  // Runs through 800 to 849 and then jumps back, so the clip stays near its place however many
  // steps are timed.
  pointer("pointermove", 800 + (n++ % 50));
  timeline.render();
}

export default [
  {
    name: "200 rows, 1000 clips, 10,000 keyframes: first render",
    goal: 100,
    prepare() {
      body.hidden = true;
      timeline.render();
      body.hidden = false;
    },
    run: laidOut(() => timeline.render()),
  },
  {
    name: "… a drag of a clip begins",
    goal: 50,
    // Lets go of the clip from the previous run, so that each run starts a new drag.
    prepare: () => pointer("pointerup", 800),
    run: laidOut(beginDrag),
  },
  { name: "… one step of dragging a clip", goal: 8, run: laidOut(drag) },
  { name: "… one step of zooming", goal: 16, run: laidOut(() => timeline.setPps(40 + (n++ % 50), 700)) },
  {
    name: "… the playhead moves",
    goal: 1,
    run: laidOut(() => App.emit("time:changed", { t: (App.state.time += 0.1), playing: false })),
  },
  {
    name: "… one step of scrolling",
    goal: 8,
    run: laidOut(() => {
      // Scrolls down in steps of 60 px, to 2940 at most, then returns to the top.
      scroll.scrollTop = (n++ % 50) * 60;
      scroll.dispatchEvent(new Event("scroll"));
    }),
  },
  {
    name: "1000 clips on one row: one step of dragging a clip",
    goal: 8,
    prepare: () => {
      // The first and last clip share a row only after `open(1)`, so the project is replaced just
      // once and later runs continue the same drag.
      if (App.project.layers[0]!.row === App.project.layers[999]!.row) return;
      pointer("pointerup", 800);
      open(1);
      timeline.render();
      beginDrag();
    },
    run: laidOut(drag),
  },
] satisfies Bench[];
