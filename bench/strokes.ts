/*
 * Simulates a pen that paints on a project, for the benchmarks of strokes. `prepare` opens a
 * scene, `press`, `frame` and `release` make up a stroke, and `draw` joins the first steps. They
 * share module state: the open scene, the current tool, whether the pen is down and how far it has
 * moved. Each step ends with a rendered frame whose pixels are read, so that its drawing is really
 * done.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/shell";
import "../web/layers";
import "../web/panels";
import "../web/tools/brush";
import "../web/plugins/paint/growth";
import "../web/plugins/paint/stroke-log";
import "../web/plugins/shapes/masks";
import "../web/plugins/effects/grade";
import { App } from "../web/core/app";
import { penOf } from "../web/core/bitmap";
import type { ToolEvent } from "../web/core/defs";
import type { Layer } from "../web/core/records";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";
import type { BrushParams } from "../web/tools/brush/api";

const { Brush, Engine } = App;

/** Pen positions that arrive between two frames: 200 a second at 60 frames a second. */
const POSITIONS_PER_FRAME = 200 / 60;

export interface Scene {
  name: string;
  brush: Partial<BrushParams>;
  kind?: "brush" | "eraser";
  ctrl?: boolean;
  layers?: number;
  change?: Partial<Layer>;
  masked?: boolean;
}

function texture(): string {
  const canvas = document.createElement("canvas");
  canvas.width = canvas.height = 400;
  const ctx = canvas.getContext("2d")!;
  // Positions follow from `i` instead of chance, so the texture is the same in each run.
  for (let i = 0; i < 900; i++) ctx.fillRect((i * 331) % 400, (i * 197) % 400, 5, 5);
  return canvas.toDataURL();
}
export const textured: Partial<BrushParams> = { size: 500, tip: { type: "image", data: texture() } };

export const pen = { size: 10 };
export const soft = { size: 300, hardness: 0 };
export const shining: Partial<BrushParams> = { ...soft, core: 90, blend: "add" };

const HD = { size: "full HD", width: 1920, height: 1080, goal: 16 };
const UHD = { size: "4K", width: 3840, height: 2160, goal: 25 };
export const SIZES = [HD, UHD];

function drawing(i: number, width: number, height: number): Layer {
  const layer = newLayer(`L${i}`, "drawing", `Vẽ ${i}`, [width / 2, height / 2]);
  layer.data = { w: width, h: height };
  App.Project.ensureRt(layer);
  const ctx = penOf(layer.rt.canvas!);
  for (let k = 0; k < 200; k++) {
    ctx.fillStyle = `hsl(${k * 137 + i * 20} 70% 50% / 0.7)`;
    ctx.fillRect((k * 331 + i * 97) % width, (k * 197) % height, 160, 140);
  }
  // Reading a pixel carries out the 200 rectangles now; otherwise their cost could fall into the
  // first timed frame.
  ctx.getImageData(0, 0, 1, 1);
  return layer;
}

/**
 * Counts pen positions and is not reset between scenes or strokes, so the pen continues along its
 * path.
 */
let at = 0;
let ctrl = false;
let open = "";

/**
 * The pen swings around the centre by 30% of the picture's size: in full HD, x stays within 384 to
 * 1536 and y within 216 to 864. Time stamps are 5 ms apart, which matches 200 positions a second.
 */
export function event(): ToolEvent {
  const { width, height } = App.project.comp;
  const x = width * (0.5 + 0.3 * Math.sin(at / 60));
  const y = height * (0.5 + 0.3 * Math.sin(at / 41));
  const raw = { timeStamp: at * 5, pointerType: "mouse" };
  return { x, y, sx: x, sy: y, button: 0, pressure: 0.5, ctrl, raw } as never;
}

const tools = { brush: Brush.makeTool("brush"), eraser: Brush.makeTool("eraser") };
/**
 * Importers see the new tool when `prepare` changes this variable, because imports are live
 * bindings.
 */
export let tool = tools.brush;
let isDown = false;

export function show(): void {
  Engine.render();
  // The browser postpones drawing commands until a pixel is read.
  Engine.ctx.getImageData(0, 0, 1, 1);
}

let positions = 0;
export function frame(): void {
  // The remainder is carried over to the next frame: starting from 0, three frames send 3, 3 and 4
  // positions.
  for (positions += POSITIONS_PER_FRAME; positions >= 1; positions--) {
    at++;
    tool.onPointerMove?.(event());
  }
  show();
}

export function press(): void {
  tool.onPointerDown?.(event());
  isDown = true;
  frame();
}

export function release(): void {
  // Without a pressed pen, no pointer-up is sent, so a second release only renders.
  if (isDown) tool.onPointerUp?.(event());
  isDown = false;
  show();
}

export async function prepare(scene: Scene, width: number, height: number): Promise<void> {
  const id = `${scene.name} ${width}`;
  // The same scene stays as it is, with its painted strokes and even a stroke in progress.
  if (open === id) return;
  // Ends the old stroke while its project and tool are still in place.
  if (open) release();
  open = id;
  const { brush, kind = "brush", layers = 1, change, masked } = scene;
  const comp = { ...defaultComp(), id: "C1", width, height };
  App.project.replace([{ comp, layers: [] }], "C1");
  App.project.layers.push(...Array.from({ length: layers }, (_, i) => drawing(i, width, height)));
  // Paints on the middle layer, so that others lie below and above it: index 10 of 20, or 0 if
  // there is only one.
  const layer = App.project.layers[layers >> 1]!;
  Object.assign(layer, change);
  if (masked) App.Masks!.addEllipse(layer, 0, 0, width * 0.4, height * 0.4);
  App.state.selection = [layer.id];
  Brush.apply(kind, brush);
  const data = brush.tip?.data;
  // An image tip loads asynchronously. Waiting here keeps the loading out of the timed frames;
  // brushes without an image skip the loop.
  while (data && !Brush.tipReady(data)) {
    Brush.tipImage(data);
    await new Promise((resolve) => setTimeout(resolve, 9));
  }
  tool = tools[kind];
  ctrl = Boolean(scene.ctrl);
  Engine.start();
  Engine.syncSize();
  show();
}

export async function draw(scene: Scene, width: number, height: number, frames: number): Promise<void> {
  await prepare(scene, width, height);
  if (isDown) return;
  // `press` already includes one frame, so 10 `frames` give 11.
  press();
  for (let i = 0; i < frames; i++) frame();
}
