import { IMITATED_CARD } from "../core/imitated-card";
import { canvasBytes, memoryHolders } from "../core/memory";

const SETTINGS: WebGLContextAttributes = {
  alpha: true,
  premultipliedAlpha: true,
  preserveDrawingBuffer: true,
  antialias: false,
  depth: false,
  stencil: false,
  failIfMajorPerformanceCaveat: true,
};

/**
 * Whether the processor emulates the graphics card. In that case, computing pixels in JavaScript is several times
 * faster than WebGL.
 */
function isImitated(gl: WebGLRenderingContext): boolean {
  const info = gl.getExtension("WEBGL_debug_renderer_info");
  return Boolean(info && IMITATED_CARD.test(gl.getParameter(info.UNMASKED_RENDERER_WEBGL)));
}

/**
 * Pictures of changing sizes share one canvas. The canvas grows in steps of this many pixels, so that it is rarely
 * resized.
 */
const CANVAS_STEP = 256;
const roundUpToStep = (length: number) => Math.ceil(length / CANVAS_STEP) * CANVAS_STEP;

let card: boolean | undefined;

/** Whether the page is drawn by a real graphics card. */
export function hasCard(): boolean {
  if (card === undefined) {
    const gl = document.createElement("canvas").getContext("webgl", SETTINGS);
    card = Boolean(gl && !isImitated(gl));
    gl?.getExtension("WEBGL_lose_context")?.loseContext();
  }
  return card;
}

interface Shaders {
  vertex: string;
  fragment: string;
  /**
   * Attributes of each vertex, with two numbers each. An attribute's index in this list is its location in the
   * program.
   */
  attributes: readonly string[];
  /** Names of the samplers in the shaders. A sampler's index in this list is its texture unit. */
  textures: readonly string[];
  /**
   * Creates the buffers, and sets all values that don't change from picture to picture. Called once before the first
   * picture, and again after the browser has restored a lost WebGL context.
   */
  prepare(gl: WebGLRenderingContext): void;
}

/** Draws pictures with one WebGL program. A picture is in the top left corner of the canvas, which may be larger. */
class GpuPainter {
  readonly #canvas: HTMLCanvasElement;
  #program!: WebGLProgram;
  #ready = false;
  #size = { width: 0, height: 0 };

  /** Throws if the graphics card rejects the shaders. */
  constructor(
    readonly gl: WebGLRenderingContext,
    private readonly shaders: Shaders,
  ) {
    this.#canvas = gl.canvas as HTMLCanvasElement;
    this.#prepare();
    this.#canvas.addEventListener("webglcontextlost", (event) => {
      // Without `preventDefault`, the browser never restores the context.
      event.preventDefault();
      this.#ready = false;
    });
    this.#canvas.addEventListener("webglcontextrestored", () => {
      // The browser has restored the lost WebGL context. The canvas stays blank until its size is set again.
      const { width } = this.#canvas;
      this.#canvas.width = width;
      if (!gl.isContextLost()) this.#prepare();
    });
  }

  /** Memory of the canvas, in bytes. */
  get bytes(): number {
    return canvasBytes(this.#canvas);
  }

  /** Frees the canvas's memory. The canvas grows again with the next picture. */
  release(): void {
    this.#canvas.width = this.#canvas.height = 1;
  }

  /** Returns false while the WebGL context is lost. */
  isReady(): boolean {
    return this.#ready && !this.gl.isContextLost();
  }

  /**
   * Clears the canvas for a picture of this size. Returns false while the WebGL context is lost, or if the picture is
   * too large for the graphics card.
   */
  begin(width: number, height: number): boolean {
    const { gl } = this;
    if (!this.isReady()) return false;
    if (Math.max(width, height) > gl.getParameter(gl.MAX_TEXTURE_SIZE) - CANVAS_STEP) return false;
    const canvas = this.#canvas;
    if (canvas.width < width) canvas.width = roundUpToStep(width);
    if (canvas.height < height) canvas.height = roundUpToStep(height);
    this.#size = { width, height };
    gl.viewport(0, canvas.height - height, width, height);
    gl.clear(gl.COLOR_BUFFER_BIT);
    return true;
  }

  /** Sets the picture of a texture unit. The picture's top line has the texture coordinate 0. */
  upload(unit: number, picture: HTMLCanvasElement, premultiplied = false): void {
    const { gl } = this;
    gl.activeTexture(gl.TEXTURE0 + unit);
    gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, premultiplied);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, picture);
  }

  uniform(name: string): WebGLUniformLocation | null {
    return this.gl.getUniformLocation(this.#program, name);
  }

  /**
   * Draws the picture onto `target`, with its top left corner at device pixel x, y. Returns false if the context was
   * lost meanwhile; `target` is unchanged then.
   */
  paste(target: CanvasRenderingContext2D, x: number, y: number, replace = false): boolean {
    const { gl } = this;
    // `getError` waits until the graphics card has finished, so a context lost during the drawing is noticed here.
    if (gl.getError() !== gl.NO_ERROR || gl.isContextLost()) return false;
    const { width, height } = this.#size;
    target.save();
    target.setTransform(1, 0, 0, 1, 0, 0);
    if (replace) {
      target.globalAlpha = 1;
      target.globalCompositeOperation = "copy";
    }
    target.drawImage(this.#canvas, 0, 0, width, height, x, y, width, height);
    target.restore();
    return true;
  }

  #prepare(): void {
    const { gl, shaders } = this;
    this.#program = linked(gl, shaders);
    gl.useProgram(this.#program);
    gl.disable(gl.BLEND);
    gl.clearColor(0, 0, 0, 0);
    shaders.textures.forEach((name, unit) => {
      addTexture(gl, unit);
      gl.uniform1i(this.uniform(name), unit);
    });
    shaders.attributes.forEach((_, i) => {
      gl.enableVertexAttribArray(i);
    });
    shaders.prepare(gl);
    this.#ready = true;
  }
}

function compiled(gl: WebGLRenderingContext, type: number, source: string): WebGLShader {
  const shader = gl.createShader(type)!;
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) throw new Error(String(gl.getShaderInfoLog(shader)));
  return shader;
}

function linked(gl: WebGLRenderingContext, { vertex, fragment, attributes }: Shaders): WebGLProgram {
  const program = gl.createProgram();
  gl.attachShader(program, compiled(gl, gl.VERTEX_SHADER, vertex));
  gl.attachShader(program, compiled(gl, gl.FRAGMENT_SHADER, fragment));
  attributes.forEach((name, i) => {
    gl.bindAttribLocation(program, i, name);
  });
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS))
    throw new Error(String(gl.getProgramInfoLog(program)));
  return program;
}

/** Replaces the picture of a texture unit by one empty pixel, because WebGL can't read a texture without a picture. */
export function clearTexture(gl: WebGLRenderingContext, unit: number): void {
  gl.activeTexture(gl.TEXTURE0 + unit);
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, 1, 1, 0, gl.RGBA, gl.UNSIGNED_BYTE, null);
}

/** Creates a texture and binds it to a texture unit. */
export function addTexture(gl: WebGLRenderingContext, unit: number): WebGLTexture {
  const texture = gl.createTexture()!;
  gl.activeTexture(gl.TEXTURE0 + unit);
  gl.bindTexture(gl.TEXTURE_2D, texture);
  for (const name of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER]) {
    gl.texParameteri(gl.TEXTURE_2D, name, gl.LINEAR);
  }
  for (const name of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) {
    gl.texParameteri(gl.TEXTURE_2D, name, gl.CLAMP_TO_EDGE);
  }
  clearTexture(gl, unit);
  return texture;
}

/**
 * Returns a function that returns the WebGL painter for these shaders. The first call creates the painter. If the
 * graphics card can't be used, this call and all later ones return null.
 */
export function gpuPainter(tag: string, shaders: Shaders): () => GpuPainter | null {
  let painter: GpuPainter | null | undefined;
  return () => {
    if (painter !== undefined) return painter;
    painter = null;
    const gl = hasCard() && document.createElement("canvas").getContext("webgl", SETTINGS);
    if (!gl) return painter;
    try {
      const made = new GpuPainter(gl, shaders);
      memoryHolders.add({
        id: `gpu:${tag}`,
        kind: "buffers",
        bytes: () => made.bytes,
        free: () => made.release(),
      });
      painter = made;
    } catch (error) {
      console.error(`[${tag}]`, error);
    }
    return painter;
  };
}
