import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/shell";
import "../web/layers";
import "../web/panels";
import "../web/tools/brush";
import "../web/plugins/paint/growth";
import "../web/plugins/shapes/masks";
import "../web/plugins/effects/grade";
import { App } from "../web/core/app";
import { penOf } from "../web/core/bitmap";
import type { ToolEvent } from "../web/core/defs";
import type { Layer } from "../web/core/records";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";
import type { Bench } from "./bench";

/** Pen positions between two frames. */
const POSITIONS = 200 / 60;

interface Scene {
  name: string;
  brush: object;
  kind?: "brush" | "eraser";
  layers?: number;
  change?: Partial<Layer>;
}

const pen = { size: 10 };
const ellipse = { id: "m", mode: "add", inverted: false, opacity: 100, feather: 0, expansion: 0 };
const around = (w: number, h: number) =>
  [
    [-w, -h],
    [w, -h],
    [w, h],
    [-w, h],
  ].flatMap(([x, y]) => [x! * 0.4, y! * 0.4, 0, 0, 0, 0]);

const SCENES: Scene[] = [
  { name: "a pen of 10 px", brush: pen },
  { name: "a pen of 300 px", brush: { size: 300 } },
  { name: "a soft brush of 300 px", brush: { size: 300, hardness: 0 } },
  { name: "a shining brush of 300 px", brush: { size: 300, hardness: 0, core: 90, blend: "add" } },
  { name: "an eraser of 300 px", brush: { size: 300 }, kind: "eraser" },
  { name: "a pen among 20 layers", brush: pen, layers: 20 },
  { name: "a pen on a turned and scaled layer", brush: pen, change: { rotation: 30, scale: [60, 60] } },
  { name: "a pen on a masked layer", brush: pen, change: { masks: [ellipse] as never } },
  { name: "a pen on a graded layer", brush: pen, change: { saturation: 40, contrast: 10 } as never },
];

const SIZES = [
  { size: "full HD", width: 1920, height: 1080, goal: 16 },
  { size: "4K", width: 3840, height: 2160, goal: 25 },
];

function drawing(i: number, width: number, height: number): Layer {
  const layer = newLayer(`L${i}`, "drawing", `Vẽ ${i}`, [width / 2, height / 2]);
  layer.data = { w: width, h: height };
  App.Project.ensureRt(layer);
  const ctx = penOf(layer.rt.canvas!);
  for (let k = 0; k < 200; k++) {
    ctx.fillStyle = `hsl(${k * 137 + i * 20} 70% 50% / 0.7)`;
    ctx.fillRect((k * 331 + i * 97) % width, (k * 197) % height, 160, 140);
  }
  ctx.getImageData(0, 0, 1, 1);
  return layer;
}

let positions = 0;
let at = 0;
let open = "";

function event(): ToolEvent {
  const { width, height } = App.project.comp;
  const x = width * (0.5 + 0.3 * Math.sin(at / 60));
  const y = height * (0.5 + 0.3 * Math.sin(at / 41));
  const raw = { timeStamp: at * 5, pointerType: "mouse" };
  return { x, y, sx: x, sy: y, button: 0, pressure: 0.5, raw } as never;
}

const tools = { brush: App.Brush.makeTool("brush"), eraser: App.Brush.makeTool("eraser") };
let tool = tools.brush;

/** What the browser puts off is done when somebody looks. */
const finish = () => void Engine.ctx.getImageData(0, 0, 1, 1);
const { Engine } = App;

function begin({ name, brush, kind = "brush", layers = 1, change }: Scene, width: number, height: number) {
  const id = `${name} ${width}`;
  if (open === id) return;
  if (open) tool.onPointerUp?.(event());
  open = id;
  const comp = { ...defaultComp(), id: "C1", width, height };
  App.project.replace([{ comp, layers: [] }], "C1");
  App.project.layers.push(...Array.from({ length: layers }, (_, i) => drawing(i, width, height)));
  const layer = App.project.layers[layers >> 1]!;
  for (const mask of (change?.masks ?? []) as { path?: number[] }[]) mask.path = around(width, height);
  Object.assign(layer, change);
  App.state.selection = [layer.id];
  App.Brush.apply(kind, brush);
  tool = tools[kind];
  Engine.start();
  Engine.syncSize();
  Engine.render();
  tool.onPointerDown?.(event());
  for (let i = 0; i < 20; i++) frame();
}

function frame(): void {
  for (positions += POSITIONS; positions >= 1; positions--) {
    at++;
    tool.onPointerMove?.(event());
  }
  Engine.render();
  finish();
}

export default SIZES.flatMap(({ size, width, height, goal }) =>
  SCENES.map((scene) => ({
    name: `A frame of a stroke with ${scene.name}, ${size}`,
    goal,
    times: 8,
    prepare: () => begin(scene, width, height),
    run: frame,
  })),
) satisfies Bench[];
