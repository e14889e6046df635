import type { GradeMatrix } from "./formula";

const VERTEX = `
attribute vec2 corner;
varying vec2 place;
void main() {
  place = corner * 0.5 + 0.5;
  gl_Position = vec4(corner, 0.0, 1.0);
}`;

/** Pictures come in without premultiplication, and leave with it: so the page's canvases hold them. */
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

const SETTINGS: WebGLContextAttributes = {
  alpha: true,
  premultipliedAlpha: true,
  preserveDrawingBuffer: true,
  antialias: false,
  depth: false,
  stencil: false,
  failIfMajorPerformanceCaveat: true,
};

/** Where the processor imitates a graphics card, the loop over the pixels is several times faster. */
const IMITATED = /swiftshader|llvmpipe|softpipe|basic render/i;

function isImitated(gl: WebGLRenderingContext): boolean {
  const info = gl.getExtension("WEBGL_debug_renderer_info");
  return Boolean(info && IMITATED.test(gl.getParameter(info.UNMASKED_RENDERER_WEBGL)));
}

const PICTURE = 0;
const MASK = 1;

function compiled(gl: WebGLRenderingContext, type: number, source: string): WebGLShader {
  const shader = gl.createShader(type)!;
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) throw new Error(String(gl.getShaderInfoLog(shader)));
  return shader;
}

function linked(gl: WebGLRenderingContext): WebGLProgram {
  const program = gl.createProgram();
  gl.attachShader(program, compiled(gl, gl.VERTEX_SHADER, VERTEX));
  gl.attachShader(program, compiled(gl, gl.FRAGMENT_SHADER, FRAGMENT));
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS))
    throw new Error(String(gl.getProgramInfoLog(program)));
  return program;
}

function addTexture(gl: WebGLRenderingContext, unit: number): void {
  gl.activeTexture(gl.TEXTURE0 + unit);
  gl.bindTexture(gl.TEXTURE_2D, gl.createTexture());
  for (const name of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER]) {
    gl.texParameteri(gl.TEXTURE_2D, name, gl.NEAREST);
  }
  for (const name of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) {
    gl.texParameteri(gl.TEXTURE_2D, name, gl.CLAMP_TO_EDGE);
  }
  // One without a picture would count as incomplete.
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, 1, 1, 0, gl.RGBA, gl.UNSIGNED_BYTE, null);
}

/** Grades canvases on the graphics card. */
export class GpuGrader {
  readonly canvas = document.createElement("canvas");
  readonly #gl: WebGLRenderingContext;
  #program!: WebGLProgram;
  #ready = false;

  /** Fails where there is no graphics card to use. */
  constructor() {
    const gl = this.canvas.getContext("webgl", SETTINGS);
    if (!gl || isImitated(gl)) throw new Error("không có card đồ họa");
    this.#gl = gl;
    this.#prepare();
    this.canvas.addEventListener("webglcontextlost", (event) => {
      // Otherwise it never comes back.
      event.preventDefault();
      this.#ready = false;
    });
    this.canvas.addEventListener("webglcontextrestored", () => this.#prepare());
  }

  /** False while the card is lost, or when the picture is too large for it. The picture then is as it was. */
  apply(
    ctx: CanvasRenderingContext2D,
    { rows, offset }: GradeMatrix,
    mask?: HTMLCanvasElement | null,
  ): boolean {
    const gl = this.#gl;
    const { width, height } = ctx.canvas;
    if (!this.#ready || gl.isContextLost()) return false;
    if (Math.max(width, height) > gl.getParameter(gl.MAX_TEXTURE_SIZE)) return false;
    if (this.canvas.width !== width) this.canvas.width = width;
    if (this.canvas.height !== height) this.canvas.height = height;
    gl.viewport(0, 0, width, height);
    this.#upload(PICTURE, ctx.canvas);
    if (mask) this.#upload(MASK, mask);
    const at = (name: string) => gl.getUniformLocation(this.#program, name);
    gl.uniform1f(at("masked"), mask ? 1 : 0);
    gl.uniformMatrix3fv(at("rows"), false, rows.flat());
    gl.uniform3fv(at("offset"), offset);
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
    // Asking for errors waits for the card: only then it is known whether it is still there.
    if (gl.getError() !== gl.NO_ERROR || gl.isContextLost()) return false;
    ctx.save();
    ctx.setTransform(1, 0, 0, 1, 0, 0);
    ctx.globalAlpha = 1;
    ctx.globalCompositeOperation = "copy";
    ctx.drawImage(this.canvas, 0, 0);
    ctx.restore();
    return true;
  }

  #prepare(): void {
    const gl = this.#gl;
    this.#program = linked(gl);
    gl.useProgram(this.#program);
    gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
    gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 1, -1, -1, 1, 1, 1]), gl.STATIC_DRAW);
    const corner = gl.getAttribLocation(this.#program, "corner");
    gl.enableVertexAttribArray(corner);
    gl.vertexAttribPointer(corner, 2, gl.FLOAT, false, 0, 0);
    gl.disable(gl.BLEND);
    gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, true);
    gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false);
    for (const unit of [PICTURE, MASK]) addTexture(gl, unit);
    gl.uniform1i(gl.getUniformLocation(this.#program, "picture"), PICTURE);
    gl.uniform1i(gl.getUniformLocation(this.#program, "mask"), MASK);
    this.#ready = true;
  }

  #upload(unit: number, canvas: HTMLCanvasElement): void {
    const gl = this.#gl;
    gl.activeTexture(gl.TEXTURE0 + unit);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, canvas);
  }
}
