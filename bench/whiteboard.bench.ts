/*
 * Times the search for lines in a large photograph and the rendering of a whiteboard animation
 * with 2500 strokes. The pictures are computed, so they are the same in each run. Opening the
 * whiteboard project replaces `trace` with a function that returns fixed curls; the benchmark of
 * the real `trace` therefore has to come before it.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/panels";
import "../web/plugins/effects/drawing-hands";
import "../web/plugins/effects/whiteboard";
import { App } from "../web/core/app";
import { newBitmap, penOf } from "../web/core/bitmap";
import { defaultComp } from "../web/model/comp";
import type { PathPoint } from "../web/model/path/bezier";
import type { Bench } from "./bench";

const [WIDTH, HEIGHT] = [1920, 1080];
const STROKES = 2500;

/** Returns a picture with different detail in every corner, like a photo of a market. */
function photograph(width: number, height: number): OffscreenCanvas {
  const picture = newBitmap(width, height);
  const pen = penOf(picture);
  for (let i = 0; i < 1500; i++) {
    pen.fillStyle = `hsl(${i * 137} 45% ${25 + ((i * 7) % 60)}%)`;
    // Spots grow with the picture: radii run from 40 to 430 px at a width of 4000, and from about
    // 19 to 206 px at 1920.
    const size = (width / 400) * (4 + ((i * 31) % 40));
    pen.beginPath();
    // An end angle of 7 exceeds a full turn of about 6.28, so the ellipse is closed.
    pen.ellipse((i * 7919) % width, (i * 10_473) % height, size, size * 0.6, i, 0, 7);
    pen.fill();
  }
  return picture;
}

const photo = new Image();
photo.src = URL.createObjectURL(
  await photograph(4000, 3000).convertToBlob({ type: "image/jpeg", quality: 0.9 }),
);
// Decodes the picture beforehand, so that the search for lines needn't wait for it.
await photo.decode();

const canvas = document.createElement("canvas");
Object.assign(canvas, { width: WIDTH, height: HEIGHT });
const ctx = canvas.getContext("2d")!;

function curl(i: number): PathPoint[] {
  // The margin of 60 px keeps the curl inside the picture: its points reach 55 px to the right and
  // between 5 and 55 px down.
  const [x, y] = [(i * 7919) % (WIDTH - 60), (i * 104_729) % (HEIGHT - 60)];
  return Array.from({ length: 12 }, (_, k) => [x + 5 * k, y + 30 + 25 * Math.sin(i + k / 2)]);
}

/** Opens a whiteboard drawing near its end, when the most lines are visible. */
function open(): void {
  const comp = { ...defaultComp(), id: "C1" };
  App.project.replace([{ comp, layers: [] }], "C1");
  const layer = App.Project.addLayer("drawing");
  penOf(layer.rt.canvas!).drawImage(photograph(WIDTH, HEIGHT), 0, 0);
  App.Whiteboard!.apply(layer);
  const trace = { w: WIDTH, h: HEIGHT, strokes: Array.from({ length: STROKES }, (_, i) => curl(i)) };
  App.Whiteboard!.trace = async () => trace;
}

let t = 0;

function frame(from: number): void {
  // Moves on by one frame at 30 a second and wraps at 0.5 s, so the times stay in the same phase:
  // from 3.2 up to 3.7 s, for example.
  t = (t + 1 / 30) % 0.5;
  App.Renderer.render(ctx, from + t);
  ctx.getImageData(0, 0, 1, 1);
}

export default [
  { name: "Lines of a 4000 × 3000 photograph", goal: 300, run: () => App.Whiteboard!.trace(photo, 50) },
  {
    name: "A frame of 2500 drawn lines",
    goal: 8,
    async prepare() {
      // Opens the project only once; the last benchmark has no preparation of its own and uses the
      // same project.
      if (!App.project.layers.length) open();
      await App.FrameStep.settle();
    },
    run: () => frame(3.2),
  },
  { name: "A frame of 2500 lines that are coloured", goal: 16, run: () => frame(4.4) },
] satisfies Bench[];
