/*
 * Paints with the real brush on a drawing and checks what the stroke log holds after growing,
 * undo, redo, loading, clearing and overflowing. `paint` ends an edit that carries its stroke,
 * which is what makes the log's hook record it. The tests share the variable `layer`, which is set
 * up anew before each test and read again from the project after each step that could replace the
 * layer object.
 */
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../tools/brush";
import "../growth";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { UI } from "../../../ui/api";
import { StrokeLog } from "../stroke-log-api";

const { Brush, Draw, History, Project } = App;
UI.toast = vi.fn();
let layer: Layer;

/** Paints a stroke between two points of the composition, as the brush tool does. */
function paint(from: [number, number], to: [number, number], erase = false): void {
  const edit = Draw.begin(layer, { grow: true, late: true });
  const stroke = Brush.stroke(
    edit.canvas,
    { size: 6, opacity: 50, blend: erase ? "erase" : "normal" },
    { room: edit.room, paint: (box, pieces) => Draw.paint(edit, box, pieces) },
  );
  // Converts both points before the stroke begins, so they refer to the drawing as it was when the
  // edit started.
  const [a, b] = [from, to].map(([x, y]) => Draw.toLocal(layer, x, y)) as [{ x: number; y: number }, never];
  stroke.down(a.x, a.y, 0, { ctrl: true });
  const { x, y } = b as typeof a;
  stroke.up(x, y, 20, { ctrl: true });
  edit.erase = erase;
  // Has to be set before `Draw.end`, where the hook reads it, and after `up`, so that the end
  // point is among the points.
  edit.stroke = { erase, color: "#ff0000", sizePx: 6, opacity: 50, points: stroke.pts };
  Draw.end(edit, "Nét cọ");
  layer = App.project.layers.at(-1)!;
}

/**
 * Returns the first and last point of each logged stroke in composition coordinates, which don't depend on the
 * bitmap's size.
 */
function places(): number[][] {
  const { width, height } = layer.rt.canvas!;
  return StrokeLog.list(layer).map(({ p }) => {
    // Logged points count from the bitmap's corner, `toComp` from its centre. In a bitmap of 100
    // by 60, (80, 30) lies 30 to the right of the centre; mirrored around [150, 100], that is
    // (120, 100).
    const at = (i: number) => App.Renderer.toComp(layer, 0, p[i]! - width / 2, p[i + 1]! - height / 2);
    // `p` is a flat list, so index 2 is the x of the second point, which is the last one here:
    // `paint` only presses and releases.
    return [at(0), at(2)].flatMap((point) => [Math.round(point.x), Math.round(point.y)]);
  });
}

const undo = (times = 1) => {
  for (let i = 0; i < times; i++) History.undo();
  layer = App.project.layers.at(-1)!;
};
const redo = (times = 1) => {
  for (let i = 0; i < times; i++) History.redo();
  layer = App.project.layers.at(-1)!;
};

beforeEach(() => {
  Project.newProject();
  Project.setComp({ width: 400, height: 200 });
  layer = Project.addLayer("drawing");
  // Off-centre and mirrored, so that a mistake in converting coordinates shows. With the size set
  // below, the drawing covers x from 100 to 200 and y from 70 to 130.
  Object.assign(layer, { pos: [150, 100], flipH: true });
  const canvas = layer.rt.canvas!;
  [canvas.width, canvas.height] = [100, 60];
  Object.assign(layer.data, { w: 100, h: 60 });
});

test("strokes keep their place while the drawing grows around them, through undo and redo", () => {
  // The first stroke fits into the drawing. The second leaves it at the right and the top, the
  // third lies beyond its left side, so the bitmap has to grow in several directions.
  const [inside, outside, again] = [
    [120, 100, 160, 110],
    [150, 100, 350, 40],
    [20, 20, 30, 180],
  ];
  paint([120, 100], [160, 110]);
  expect(StrokeLog.list(layer)).toMatchObject([{ e: 0, c: "#ff0000", w: 6, a: 0.5 }]);
  paint([150, 100], [350, 40]);
  paint([20, 20], [30, 180]);
  expect(places()).toEqual([inside, outside, again]);
  undo();
  expect(places()).toEqual([inside, outside]);
  undo(2);
  expect(places()).toEqual([]);
  redo(3);
  expect(places()).toEqual([inside, outside, again]);
  // Passing through text leaves only what a saved file could contain.
  const saved = JSON.parse(JSON.stringify(Project.toJSON()));
  Project.loadJSON(saved);
  layer = App.project.layers.at(-1)!;
  expect(places()).toEqual([inside, outside, again]);
});

test("emptying the drawing empties its log within the same step; erasing strokes count as none", () => {
  paint([120, 100], [160, 110]);
  paint([120, 100], [160, 110], true);
  // The eraser stroke is in the list but not in the count.
  expect([StrokeLog.count(layer), StrokeLog.list(layer).length]).toEqual([1, 2]);
  App.setSelection([layer.id]);
  App.runCommand("drawing.clear");
  expect([StrokeLog.list(layer), StrokeLog.has(layer)]).toEqual([[], false]);
  undo();
  expect([StrokeLog.list(layer).length, StrokeLog.has(layer)]).toEqual([2, true]);
  redo();
  expect(StrokeLog.list(layer)).toEqual([]);
});

test("a full log takes no more until the drawing is emptied, and painting goes on", () => {
  // One point below the maximum: the next stroke has two, and 59,999 + 2 exceeds 60,000.
  layer.rt.strokeLog = [
    { id: "s", e: 0, c: "#000000", w: 1, a: 1, p: Array(2 * (StrokeLog.MAX - 1)).fill(0) },
  ];
  paint([120, 100], [160, 110]);
  // Empties the log without resetting the flag, so the next stroke is refused although there is
  // room. Both strokes still make their undo steps.
  layer.rt.strokeLog = [];
  paint([120, 100], [160, 110]);
  expect([StrokeLog.list(layer).length, History.undoStack.length]).toEqual([0, 2]);
  App.setSelection([layer.id]);
  // The command resets the flag too, so recording starts again.
  App.runCommand("drawing.clear");
  paint([120, 100], [160, 110]);
  expect(StrokeLog.count(layer)).toBe(1);
});
