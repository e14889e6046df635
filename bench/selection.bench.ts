/*
 * Measures pixel selection on a picture of twelve megapixels: the wand, the outline of its result,
 * the quick brush, and selecting all with undo. One generated drawing is shared by the benchmarks.
 * The selection, the tool options and the quick stroke also live on between them, so the order of
 * the list matters.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/shell/keyboard";
import "../web/plugins/paint/selection";
import { App } from "../web/core/app";
import { penOf } from "../web/core/bitmap";
import type { Layer } from "../web/core/records";
import { buildOutline } from "../web/plugins/paint/selection/outline/outline";
import { QuickStroke } from "../web/plugins/paint/selection/tools/quick-stroke";
import type { Bench } from "./bench";

const [WIDTH, HEIGHT] = [4000, 3000];
// Replaces the overlay drawing, so it adds nothing to the times.
Object.assign(App.Viewer, { drawOverlay() {} });

/**
 * Opens a drawing that looks like a photo: soft colours with noise, and a white band that winds through the picture.
 */
function photo(): Layer {
  const comp = { ...App.Project.defaultComp(), id: "C1", width: WIDTH, height: HEIGHT };
  App.project.replace([{ comp, layers: [] }], "C1");
  const layer = App.Project.addLayer("drawing");
  const pen = penOf(layer.rt.canvas!);
  for (let i = 0; i < 20_000; i++) {
    pen.fillStyle = `hsl(${(i * 7) % 90} 40% ${30 + (i % 20)}%)`;
    // The steps of 331 and 197 wrap at the edges and spread the rectangles over the picture.
    pen.fillRect((i * 331) % WIDTH, (i * 197) % HEIGHT, 90, 70);
  }
  pen.strokeStyle = "white";
  pen.lineWidth = 180;
  pen.beginPath();
  // The band starts at (0, 1500) and swings between 300 and 2700. The first lineTo of an empty
  // path just sets the start point.
  for (let x = 0; x < WIDTH; x += 20) pen.lineTo(x, HEIGHT / 2 + Math.sin(x / 200) * 1200);
  pen.stroke();
  return layer;
}

const layer = photo();
let turn = 0;
let stroke: QuickStroke | null = null;

export default [
  {
    name: "wand on 4000 × 3000 pixels",
    goal: 500,
    // Starts at the left end of the white band.
    run: () => App.PixelSel!.wandAt(0, HEIGHT / 2),
  },
  {
    name: "wand on 4000 × 3000 pixels, with a refined edge",
    prepare: () => void Object.assign(App.state.toolOpts, { selMinSize: 10, selSmooth: 5 }),
    run: () => App.PixelSel!.wandAt(0, HEIGHT / 2),
  },
  {
    name: "outline of that selection",
    goal: 40,
    // Needs the selection that a wand benchmark left behind.
    run: () => buildOutline(App.PixelSel!.get()!.mask, WIDTH, HEIGHT),
  },
  {
    name: "one move of a quick brush of 30 px",
    goal: 16,
    prepare: () => {
      // Begins a stroke just when there is none, so repeated runs lengthen the same stroke.
      stroke ??= QuickStroke.begin({ x: 200, y: 200 }, "add", 30);
    },
    run: () => stroke!.moveTo({ x: 300 + 50 * ++turn, y: 300 + 30 * turn }),
  },
  {
    name: "the same on a picture shown at a quarter of its size",
    goal: 16,
    prepare: () => {
      // A turn of 20 is still used, so the farthest move is turn 21 at (3450, 2400), inside the
      // picture.
      if (turn > 20) turn = 0;
      stroke = QuickStroke.begin({ x: 200, y: 200 }, "add", 120);
    },
    run: () => stroke!.moveTo({ x: 300 + 150 * ++turn, y: 300 + 100 * turn }),
  },
  {
    name: "selecting all and back as steps",
    run() {
      App.PixelSel!.selectAll(layer);
      // Takes the step back, so the undo history doesn't grow with the runs.
      App.History.undo();
    },
  },
] satisfies Bench[];
