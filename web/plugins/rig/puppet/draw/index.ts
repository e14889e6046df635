import { App } from "../../../../core/app";
import type { Layer, LayerSize } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Puppet } from "../api";
import { changes, pictureOf } from "../bending";
import type { Mesh } from "../kernel/mesh";
import { bindMesh, forgetTexture, freeTextures, glInit, glTexture } from "./gpu";
import { drawTriangles } from "./triangles";

type Ctx = CanvasRenderingContext2D;

/** Hidden canvases grow in these steps, so that small movements do not resize them. */
const STEP = 32;
const LEAST_SIDE = 16;
const MOST_SIDE = 4096;
/** How far from the centre, in longer sides of the picture, a pin can pull it. */
const REACH = 1.5;
/** Triangles name their vertices with 16 bits. */
const MOST_VERTICES = 65_000;

interface Bounds {
  x: number;
  y: number;
  w: number;
  h: number;
}

let places = new Float32Array(0);

/** Around the bent picture. Both ways of drawing show what lies inside. */
function boundsOf(out: Float32Array, n: number, { w, h }: LayerSize): Bounds {
  const reach = REACH * Math.max(w, h);
  const least = [reach, reach];
  const most = [-reach, -reach];
  for (let i = 0; i < 2 * n; i++) {
    const axis = i & 1;
    if (out[i]! < least[axis]!) least[axis] = out[i]!;
    if (out[i]! > most[axis]!) most[axis] = out[i]!;
  }
  const [x, y] = least.map((v) => Math.max(-reach, Math.floor(v) - 2)) as [number, number];
  const [right, bottom] = most.map((v) => Math.min(reach, Math.ceil(v) + 2)) as [number, number];
  return { x, y, w: right - x, h: bottom - y };
}

function drawOnGpu(
  ctx: Ctx,
  layer: Layer,
  picture: CanvasImageSource,
  mesh: Mesh,
  out: Float32Array,
  box: Bounds,
) {
  const on = glInit();
  if (!on) return false;
  const { gl, canvas } = on;
  // A picture larger than the canvas is drawn smaller into it, and stretched back.
  const scale = Math.min(1, MOST_SIDE / Math.max(box.w, box.h));
  const side = (length: number) =>
    Math.min(MOST_SIDE, Math.max(LEAST_SIDE, Math.ceil((length * scale) / STEP) * STEP));
  const [width, height] = [side(box.w), side(box.h)];
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
  if (places.length < 2 * mesh.n) places = new Float32Array(2 * mesh.n);
  for (let i = 0; i < mesh.n; i++) {
    places[2 * i] = (2 * scale * (out[2 * i]! - box.x)) / width - 1;
    places[2 * i + 1] = 1 - (2 * scale * (out[2 * i + 1]! - box.y)) / height;
  }
  gl.viewport(0, 0, width, height);
  gl.clear(gl.COLOR_BUFFER_BIT);
  glTexture(on, layer, picture, changes(layer));
  bindMesh(on, mesh);
  gl.bindBuffer(gl.ARRAY_BUFFER, on.places);
  gl.bufferData(gl.ARRAY_BUFFER, places.subarray(0, 2 * mesh.n), gl.DYNAMIC_DRAW);
  gl.vertexAttribPointer(on.place, 2, gl.FLOAT, false, 0, 0);
  gl.drawElements(gl.TRIANGLES, mesh.idx.length, gl.UNSIGNED_SHORT, 0);
  if (gl.isContextLost()) return false;
  ctx.drawImage(canvas, 0, 0, box.w * scale, box.h * scale, box.x, box.y, box.w, box.h);
  return true;
}

/** On a canvas of its own, which then gets the layer's opacity: triangles overlap a little. */
function drawByTriangles(
  ctx: Ctx,
  picture: CanvasImageSource,
  mesh: Mesh,
  out: Float32Array,
  box: Bounds,
): void {
  const pen = Renderer.canvasLike(ctx);
  pen.beginPath();
  pen.rect(box.x, box.y, box.w, box.h);
  pen.clip();
  drawTriangles(pen, picture, mesh, out);
  Renderer.paste(ctx, pen);
}

/** Draws a layer whose pins have moved; every other is left to its type. */
function draw(ctx: Ctx, layer: Layer, t: number, size: LayerSize): boolean {
  if (!layer.puppet?.pins.length || !size.w || !size.h) return false;
  // First the picture: a nested composition may bend layers of its own on the way.
  const picture = pictureOf(layer, t);
  const bent = picture ? Puppet.computeDeform(layer, t, picture, size) : null;
  if (!picture || !bent?.mesh) return false;
  const { mesh, out } = bent;
  if (!mesh.n) return true;
  const box = boundsOf(out, mesh.n, size);
  if (box.w <= 0 || box.h <= 0) return true;
  const gpu = Puppet.useGL && mesh.n < MOST_VERTICES && drawOnGpu(ctx, layer, picture, mesh, out, box);
  if (!gpu) drawByTriangles(ctx, picture, mesh, out, box);
  return true;
}

App.registerDrawHook(draw, { id: "puppet", order: 10 });

App.on("layer:pixels", ({ id }) => {
  for (const layer of App.Project.allLayers()) {
    if (layer.id !== id) continue;
    Puppet.dropMesh(layer);
    forgetTexture(layer.rt);
  }
});
App.on("project:changed", ({ reset }) => {
  if (reset) freeTextures();
});

Puppet.glAvailable = () => glInit() !== null;
