/*
 * Draws the pins of the selected layer, and its mesh if the user wants to see it, over the picture
 * in the viewer. Positions go from the layer through the composition to the screen. The sizes of
 * pins, lines and labels are set after that conversion, so they don't grow with the layer.
 */
import { App } from "../../../core/app";
import { mulMat, type Point } from "../../../core/geometry";
import type { ViewerApi } from "../../../core/ports";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { Puppet, type PuppetPin } from "../puppet-api";
import { getMesh, pictureOf } from "./bending";
import { currentLayer } from "./edits";
import { propOf } from "./pins";

type Ctx = CanvasRenderingContext2D;

const OUTLINE = "#222";

/** Returns a pin's position in the viewer. */
export function pinScreen(layer: Layer, pin: PuppetPin, viewer: ViewerApi): Point {
  const t = App.state.time;
  const [x, y] = Puppet.pinNow(layer, pin, t);
  const point = Renderer.toComp(layer, t, x, y);
  return viewer.compToScreen(point.x, point.y);
}

function drawMesh(ctx: Ctx, viewer: ViewerApi, layer: Layer): void {
  const t = App.state.time;
  const size = Renderer.layerSize(layer, t);
  const picture = size.w && size.h ? pictureOf(layer, t) : null;
  if (!picture) return;
  const bent = Puppet.computeDeform(layer, t, picture, size);
  const mesh = bent?.mesh ?? getMesh(layer, picture, size);
  // Without a deformation, the mesh at rest is drawn from `rx` and `ry`.
  const out = bent?.mesh ? bent.out : null;
  const [a, b, c, d, e, f] = mulMat(viewer.viewMatrix(), Renderer.worldMatrix(layer, t));
  const xs = new Float32Array(mesh.n);
  const ys = new Float32Array(mesh.n);
  // Each vertex is converted once, although several triangles use it.
  for (let i = 0; i < mesh.n; i++) {
    const x = out ? out[2 * i]! : mesh.rx[i]!;
    const y = out ? out[2 * i + 1]! : mesh.ry[i]!;
    xs[i] = a * x + c * y + e;
    ys[i] = b * x + d * y + f;
  }
  // All triangles form one path with a single stroke. Stroked one by one, shared edges would look
  // darker, as the colour is half transparent.
  ctx.beginPath();
  for (let i = 0; i < mesh.idx.length; i += 3) {
    const [p, q, r] = [mesh.idx[i]!, mesh.idx[i + 1]!, mesh.idx[i + 2]!];
    ctx.moveTo(xs[p]!, ys[p]!);
    ctx.lineTo(xs[q]!, ys[q]!);
    ctx.lineTo(xs[r]!, ys[r]!);
    ctx.closePath();
  }
  ctx.lineWidth = 1;
  ctx.strokeStyle = "rgba(255, 220, 80, 0.55)";
  ctx.stroke();
}

function drawPin(ctx: Ctx, layer: Layer, pin: PuppetPin, { x, y }: Point): void {
  ctx.beginPath();
  if (pin.joint) {
    ctx.moveTo(x, y - 8);
    ctx.lineTo(x + 8, y);
    ctx.lineTo(x, y + 8);
    ctx.lineTo(x - 8, y);
    ctx.closePath();
  } else ctx.arc(x, y, 6.5, 0, 2 * Math.PI);
  // Selection comes before the pin's type, so a selected joint is white and only its diamond shape
  // marks it.
  ctx.fillStyle = layer.rt.pinSel === pin.id ? "#fff" : pin.joint ? "#5ad1ff" : "#ffd24a";
  ctx.fill();
  ctx.lineWidth = 2;
  ctx.strokeStyle = OUTLINE;
  ctx.stroke();
  // A red dot marks a pin with keyframes.
  if (Anim.hasKeys(layer, propOf(pin.id))) {
    ctx.beginPath();
    ctx.arc(x, y, 2.5, 0, 2 * Math.PI);
    ctx.fillStyle = "#e8453c";
    ctx.fill();
  }
  ctx.font = "11px sans-serif";
  ctx.lineWidth = 3;
  // The dark outline comes first, so that the white number stays readable on top of it.
  ctx.strokeText(String(pin.n), x + 9, y - 8);
  ctx.fillStyle = "#fff";
  ctx.fillText(String(pin.n), x + 9, y - 8);
}

/** Draws the mesh and the pins of the selected layer. */
export function drawPins(ctx: Ctx, viewer: ViewerApi): void {
  const layer = currentLayer();
  const data = layer?.puppet;
  if (!layer || !data?.pins.length || !layer.visible || !Renderer.isActive(layer, App.state.time)) return;
  ctx.save();
  // The mesh is drawn first, so it doesn't cover the pins.
  if (data.showMesh) drawMesh(ctx, viewer, layer);
  for (const pin of data.pins) drawPin(ctx, layer, pin, pinScreen(layer, pin, viewer));
  ctx.restore();
}
