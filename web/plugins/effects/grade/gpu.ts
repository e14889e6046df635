import { canvasBytes, memoryHolders } from "../../../core/memory";
import { clearTexture, gpuPainter } from "../../../engine/gpu";
import type { GradeMatrix } from "./formula";

const VERTEX = `
attribute vec2 corner;
varying vec2 place;
void main() {
  place = vec2(0.5 + corner.x * 0.5, 0.5 - corner.y * 0.5);
  gl_Position = vec4(corner, 0.0, 1.0);
}`;

/**
 * The shader reads colours without premultiplied alpha. It returns them with premultiplied alpha, as the browser's
 * canvases expect.
 */
const FRAGMENT = `
precision highp float;
varying vec2 place;
uniform sampler2D picture;
uniform sampler2D mask;
uniform float masked;
uniform mat3 rows;
uniform vec3 offset;
void main() {
  vec4 color = texture2D(picture, place);
  float weight = masked > 0.5 ? texture2D(mask, place).a : 1.0;
  vec3 graded = clamp(color.rgb * rows + offset, 0.0, 1.0);
  gl_FragColor = vec4(mix(color.rgb, graded, weight) * color.a, color.a);
}`;

const PICTURE = 0;
const MASK = 1;
/** Sizes in bytes of the two textures that stay on the graphics card: the last picture and the last mask. */
const textureBytes = [0, 0];

export const painter = gpuPainter("Chỉnh màu", {
  vertex: VERTEX,
  fragment: FRAGMENT,
  attributes: ["corner"],
  textures: ["picture", "mask"],
  prepare(gl) {
    gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
    gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 1, -1, -1, 1, 1, 1]), gl.STATIC_DRAW);
    gl.vertexAttribPointer(0, 2, gl.FLOAT, false, 0, 0);
  },
});

memoryHolders.add({
  id: "grade-textures",
  kind: "buffers",
  bytes: () => textureBytes[PICTURE]! + textureBytes[MASK]!,
  free() {
    for (const unit of [PICTURE, MASK]) {
      if (textureBytes[unit]) clearTexture(painter()!.gl, unit);
      textureBytes[unit] = 0;
    }
  },
});

function upload(unit: number, canvas: HTMLCanvasElement): void {
  painter()!.upload(unit, canvas);
  textureBytes[unit] = canvasBytes(canvas);
}

/**
 * Corrects the colours of a canvas on the graphics card. Returns false if that isn't possible at the moment; the
 * canvas is unchanged then.
 */
export function gradeOnGpu(
  ctx: CanvasRenderingContext2D,
  { rows, offset }: GradeMatrix,
  mask?: HTMLCanvasElement | null,
): boolean {
  const gpu = painter();
  const { width, height } = ctx.canvas;
  if (!gpu?.begin(width, height)) return false;
  const { gl } = gpu;
  upload(PICTURE, ctx.canvas);
  if (mask) upload(MASK, mask);
  gl.uniform1f(gpu.uniform("masked"), mask ? 1 : 0);
  gl.uniformMatrix3fv(gpu.uniform("rows"), false, rows.flat());
  gl.uniform3fv(gpu.uniform("offset"), offset);
  gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
  return gpu.paste(ctx, 0, 0, true);
}
