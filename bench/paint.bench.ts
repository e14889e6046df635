/*
 * Measures the paint tools on real bitmaps: the phases of a brush stroke on a large drawing, a
 * stroke that enlarges a drawing, a smudge and a flood fill. The brush benchmarks share one layer,
 * one edit and one stroke, and their preparations bring that stroke to the phase to be measured. A
 * stroke may stay open after a run, so it has to be released before the next press. Pixels are
 * read back at the end of most steps to include postponed drawing in the time.
 */
import "../web/core/util";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/tools/brush";
import "../web/plugins/paint/smudge";
import "../web/plugins/paint/growth";
import { App } from "../web/core/app";
import { newBitmap, penOf } from "../web/core/bitmap";
import type { ToolEvent } from "../web/core/defs";
import type { Layer } from "../web/core/records";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";
import type { Bench } from "./bench";

const SIDE = 4096;
const screen = document.createElement("canvas");
screen.width = 1920;
screen.height = 1080;
const ctx = screen.getContext("2d")!;

/** Reads a pixel, because the browser postpones drawing commands until then. */
const finish = (canvas: OffscreenCanvas | HTMLCanvasElement) =>
  (canvas.getContext("2d") as CanvasRenderingContext2D).getImageData(0, 0, 1, 1);

function drawing(): Layer {
  const layer = newLayer("D", "drawing", "Vẽ", [960, 540]);
  layer.data = { w: SIDE, h: SIDE };
  App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers: [layer] }], "C1");
  App.Project.ensureRt(layer);
  const pen = penOf(layer.rt.canvas!);
  pen.fillRect(900, 900, 2000, 2000);
  // Forces the large square to be drawn now, so that its cost doesn't fall into the first
  // benchmark.
  pen.getImageData(0, 0, 1, 1);
  return layer;
}

const layer = drawing();
const { canvas } = layer.rt;
/**
 * The edit and the stroke have values from the start, because finishLast looks at them before the
 * first press.
 */
let edit = App.Draw.begin(layer);
let stroke = App.Brush.stroke(canvas!, { size: 100 });
let x = 0;

function press(): void {
  edit = App.Draw.begin(layer, { late: true });
  stroke = App.Brush.stroke(
    canvas!,
    { size: 100, opacity: 80 },
    {
      color: "#ff5522",
      // Reads the shared edit when the brush paints, so the edit has to be opened before the
      // stroke goes down.
      paint: (box, pieces) => App.Draw.paint(edit, box, pieces),
    },
  );
  // Attached to the layer before the frame is drawn, so that the renderer can find the unfinished
  // stroke there.
  layer.rt.stroke = stroke;
  x = 1000;
  stroke.down(x, 1000, 0);
  frame();
}

/**
 * The first argument moves x on before the others are evaluated, so all three use the new value:
 * after a press, the first sample is at 1020.
 */
const sample = () => stroke.move((x += 20), 1000 + 300 * Math.sin(x / 200), x);

function frame(): void {
  App.Renderer.render(ctx, 0);
  finish(screen);
}

function release(): void {
  // The stroke ends before its edit does, because lifting the brush may still paint into that
  // edit.
  stroke.up(x, 1000, x);
  App.Draw.end(edit, "Nét cọ");
  finish(canvas!);
}

/** Ends the last stroke if it is still being drawn, because a pen can't be pressed twice in a row. */
function finishLast(): void {
  if (!stroke.done) release();
}

function draw(samples: number): void {
  finishLast();
  press();
  for (let i = 0; i < samples; i++) sample();
  frame();
}

/** The picture in which the fill tool is measured. `outline` draws an ellipse with soft edges around most of it. */
const fillPicture = newBitmap(1920, 1080);
function outline(): void {
  const pen = penOf(fillPicture);
  // Empties the bitmap and resets the pen, so nothing of an earlier fill is left. The line width
  // has to be set after it.
  pen.reset();
  pen.lineWidth = 8;
  // An end angle of 7 is more than a full turn, so the ellipse is closed. It spans 60 to 1860
  // across and 40 to 1040 down, with the fill's start point at its centre.
  pen.ellipse(960, 540, 900, 500, 0, 0, 7);
  pen.stroke();
  pen.getImageData(0, 0, 1, 1);
}

/**
 * A drawing as large as the composition, but moved to the right. Painting at the composition's left edge enlarges the
 * drawing's bitmap.
 */
let movedDrawing = layer;
function createMovedDrawing(): void {
  movedDrawing = newLayer("A", "drawing", "Vẽ", [1400, 540]);
  movedDrawing.data = { w: 1920, h: 1080 };
  App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers: [movedDrawing] }], "C1");
  App.Project.ensureRt(movedDrawing);
  finish(movedDrawing.rt.canvas!);
}

function growMovedDrawing(): void {
  const growing = App.Draw.begin(movedDrawing, { grow: true, late: true });
  const at = App.Draw.toLocal(movedDrawing, 100, 500);
  const [px, py] = [Math.round(at.x), Math.round(at.y)];
  const [before, after] = [new ImageData(50, 50), new ImageData(50, 50)];
  // Sets the four channels of each pixel to 255, so a transparent square becomes opaque white.
  after.data.fill(255);
  App.Draw.paint(growing, { x0: px, y0: py, x1: px + 50, y1: py + 50 }, [{ x: px, y: py, before, after }]);
  App.Draw.end(growing, "Nét cọ");
  finish(movedDrawing.rt.canvas!);
}

const finger = App.reg.tools.get("smudge")!;
const touch = (x: number) => ({ button: 0, x, y: 600 + 50 * Math.sin(x / 40) }) as ToolEvent;

function smudge(): void {
  finger.onPointerDown!(touch(500));
  // The press and 19 moves, from 520 to 880, make the 20 samples. The frame is drawn before the
  // finger is lifted.
  for (let x = 520; x < 900; x += 20) finger.onPointerMove!(touch(x));
  frame();
  finger.onPointerUp!(touch(900));
}

export default [
  {
    name: "A press of the brush on a bitmap of 4096 pixels, and what it shows",
    goal: 30,
    prepare: finishLast,
    run: press,
  },
  { name: "A sample of a 100 px brush on it", goal: 4, prepare: () => draw(20), run: sample },
  {
    name: "A frame of the preview of that stroke",
    goal: 16,
    prepare() {
      draw(30);
      // These samples are added after the last frame, so the measured frame has new parts of the
      // stroke to show.
      for (let i = 0; i < 8; i++) sample();
    },
    run: frame,
  },
  { name: "Its release after 60 samples", goal: 30, prepare: () => draw(60), run: release },
  {
    name: "A small stroke that makes a full HD drawing grow",
    goal: 40,
    prepare: createMovedDrawing,
    run: growMovedDrawing,
  },
  {
    name: "20 samples of a finger of 100 pixels",
    goal: 100,
    prepare() {
      finishLast();
      App.state.toolOpts.smudgeSize = 100;
      App.setSelection([layer.id]);
    },
    run: smudge,
  },
  {
    name: "A fill of a full HD picture",
    goal: 150,
    prepare: outline,
    run: () => App.Draw.floodFill(fillPicture, 960, 540, "#30b0ff", 24, 1),
  },
] satisfies Bench[];
