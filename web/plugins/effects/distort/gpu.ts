/*
 * Draws a deformation mesh with WebGL and pastes the result into a 2D canvas. The buffers and
 * their attributes are set up once in `prepare`; each drawing then only refills them with the
 * mesh's points, sets the uniforms for the box and draws the triangles.
 */
import { gpuPainter } from "../../../engine/gpu";
import { type Box, type Mesh, TRIANGLES } from "./mesh";

/**
 * Maps the box to clip space, where y points up, hence the flipped sign: the box's top left corner
 * becomes (-1, 1) and its bottom right one (1, -1).
 */
const VERTEX = `
attribute vec2 place;
attribute vec2 texel;
uniform vec2 corner;
uniform vec2 box;
uniform vec2 picture_size;
varying vec2 at;
void main() {
  at = texel / picture_size;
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

/**
 * Filled by `prepare` in the order place, texel; drawOnGpu relies on that order when it uploads
 * `places` and `texels`.
 */
let buffers: WebGLBuffer[] = [];

export const painter = gpuPainter("DistortWarp", {
  vertex: VERTEX,
  fragment: FRAGMENT,
  textures: ["picture"],
  prepare(gl, program) {
    gl.bindBuffer(gl.ELEMENT_ARRAY_BUFFER, gl.createBuffer());
    gl.bufferData(gl.ELEMENT_ARRAY_BUFFER, TRIANGLES, gl.STATIC_DRAW);
    buffers = ["place", "texel"].map((name) => {
      const buffer = gl.createBuffer()!;
      const attribute = gl.getAttribLocation(program, name);
      gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
      gl.enableVertexAttribArray(attribute);
      // The attribute remembers the buffer bound at this moment, so bindBuffer has to come first.
      // Later uploads replace the contents of the same buffer and need no new pointer.
      gl.vertexAttribPointer(attribute, 2, gl.FLOAT, false, 0, 0);
      return buffer;
    });
  },
});

/** Draws a picture through the mesh on the graphics card; false when that is not possible now. */
export function drawOnGpu(
  ctx: CanvasRenderingContext2D,
  mesh: Mesh,
  picture: HTMLCanvasElement,
  { left, top, width, height }: Box,
): boolean {
  const gpu = painter();
  if (!gpu?.begin(width, height)) return false;
  const { gl } = gpu;
  gpu.upload(0, picture, true);
  gl.uniform2f(gpu.at("corner"), left, top);
  gl.uniform2f(gpu.at("box"), width, height);
  gl.uniform2f(gpu.at("picture_size"), picture.width, picture.height);
  for (const [i, list] of [mesh.places, mesh.texels].entries()) {
    gl.bindBuffer(gl.ARRAY_BUFFER, buffers[i]!);
    gl.bufferData(gl.ARRAY_BUFFER, list, gl.STREAM_DRAW);
  }
  gl.drawElements(gl.TRIANGLES, TRIANGLES.length, gl.UNSIGNED_SHORT, 0);
  return gpu.paste(ctx, left, top);
}
