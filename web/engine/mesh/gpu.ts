import { addTexture, gpuPainter } from "../gpu";
import { BORDER, type Box, type Mesh } from "./mesh";
import { type MeshPicture, Pictures } from "./pictures";

const VERTEX = `
attribute vec2 place;
attribute vec2 rest;
uniform vec2 corner;
uniform vec2 box;
uniform vec2 size;
uniform float scale;
varying vec2 at;
void main() {
  at = (rest * scale + ${BORDER.toFixed(1)}) / size;
  vec2 inside = (place - corner) / box;
  gl_Position = vec4(inside.x * 2.0 - 1.0, 1.0 - inside.y * 2.0, 0.0, 1.0);
}`;

const FRAGMENT = `
precision highp float;
uniform sampler2D picture;
varying vec2 at;
void main() {
  gl_FragColor = texture2D(picture, at);
}`;

interface Texture {
  texture: WebGLTexture;
  width: number;
  height: number;
}

/** Data on the graphics card. It is lost when the card is reset. */
interface Stored {
  places: WebGLBuffer;
  /**
   * For each mesh, the buffers that are filled only once: the original positions of its corners, and its triangles.
   */
  meshes: WeakMap<Mesh, { rest: WebGLBuffer; triangles: WebGLBuffer }>;
}
let stored: Stored | null = null;

const PLACE_ATTRIBUTE = 0;
const REST_ATTRIBUTE = 1;

const painter = gpuPainter("Lưới ảnh", {
  vertex: VERTEX,
  fragment: FRAGMENT,
  attributes: ["place", "rest"],
  textures: ["picture"],
  prepare(gl) {
    // Blend, so that empty parts of a folded picture don't hide what is behind them.
    gl.enable(gl.BLEND);
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
    stored = { places: gl.createBuffer()!, meshes: new WeakMap() };
    textures.clear();
    // After a reset of the graphics card, `textures.clear()` tries to delete textures that no longer exist. WebGL
    // reports this as an error. Reading the error with `getError` clears it.
    gl.getError();
  },
});

const textures = new Pictures<Texture>(
  "mesh-textures",
  ({ canvas }, old) => {
    const { gl } = painter()!;
    const texture = old?.texture ?? addTexture(gl, 0);
    gl.bindTexture(gl.TEXTURE_2D, texture);
    painter()!.upload(0, canvas, true);
    return { texture, width: canvas.width, height: canvas.height };
  },
  ({ texture }) => painter()?.gl.deleteTexture(texture),
);

export const drawsOnCard = () => painter() !== null;
export const forgetTexture = (owner: object) => textures.forget(owner);

function bindMesh(gl: WebGLRenderingContext, { meshes }: Stored, mesh: Mesh): void {
  let buffers = meshes.get(mesh);
  if (!buffers) {
    buffers = { rest: gl.createBuffer()!, triangles: gl.createBuffer()! };
    meshes.set(mesh, buffers);
    gl.bindBuffer(gl.ARRAY_BUFFER, buffers.rest);
    gl.bufferData(gl.ARRAY_BUFFER, mesh.rest, gl.STATIC_DRAW);
    gl.bindBuffer(gl.ELEMENT_ARRAY_BUFFER, buffers.triangles);
    gl.bufferData(gl.ELEMENT_ARRAY_BUFFER, mesh.triangles, gl.STATIC_DRAW);
  }
  gl.bindBuffer(gl.ARRAY_BUFFER, buffers.rest);
  gl.vertexAttribPointer(REST_ATTRIBUTE, 2, gl.FLOAT, false, 0, 0);
  gl.bindBuffer(gl.ELEMENT_ARRAY_BUFFER, buffers.triangles);
}

/** Draws a mesh on the graphics card. Returns false if that isn't possible at the moment. */
export function drawOnGpu(
  ctx: CanvasRenderingContext2D,
  mesh: Mesh,
  places: Float32Array,
  picture: MeshPicture,
  pixelsPerUnit: number,
  { left, top, width, height }: Box,
): boolean {
  const gpu = painter();
  if (!gpu?.isReady() || !stored) return false;
  const { gl } = gpu;
  // Create the texture first. Drawing the picture for the texture may use this same WebGL context for other meshes.
  const { made, scale } = textures.of(picture, pixelsPerUnit);
  if (!gpu.begin(width, height)) return false;
  gl.bindTexture(gl.TEXTURE_2D, made.texture);
  gl.uniform2f(gpu.uniform("corner"), left, top);
  gl.uniform2f(gpu.uniform("box"), width, height);
  gl.uniform2f(gpu.uniform("size"), made.width, made.height);
  gl.uniform1f(gpu.uniform("scale"), scale);
  bindMesh(gl, stored, mesh);
  gl.bindBuffer(gl.ARRAY_BUFFER, stored.places);
  gl.bufferData(gl.ARRAY_BUFFER, places, gl.STREAM_DRAW);
  gl.vertexAttribPointer(PLACE_ATTRIBUTE, 2, gl.FLOAT, false, 0, 0);
  gl.drawElements(gl.TRIANGLES, mesh.triangles.length, gl.UNSIGNED_SHORT, 0);
  return gpu.paste(ctx, left, top);
}
