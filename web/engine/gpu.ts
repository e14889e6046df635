import { IMITATED_CARD } from "../core/imitated-card";

const SETTINGS: WebGLContextAttributes = {
  alpha: true,
  premultipliedAlpha: true,
  preserveDrawingBuffer: true,
  antialias: false,
  depth: false,
  stencil: false,
  failIfMajorPerformanceCaveat: true,
};

/** Where the processor imitates a graphics card, working on the pixels directly is several times faster. */
function isImitated(gl: WebGLRenderingContext): boolean {
  const info = gl.getExtension("WEBGL_debug_renderer_info");
  return Boolean(info && IMITATED_CARD.test(gl.getParameter(info.UNMASKED_RENDERER_WEBGL)));
}

/** Pictures of changing sizes share one canvas: it grows in steps. */
const STEP = 256;
const stepped = (length: number) => Math.ceil(length / STEP) * STEP;

let card: boolean | undefined;

/** A graphics card draws this page. */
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
  /** What each corner has, two numbers each; their places in this list are their numbers on the card. */
  attributes: readonly string[];
  /** The texture of each unit, by its name in the shaders. */
  textures: readonly string[];
  /** Buffers and what else is set once; also called when a lost card is back. */
  prepare(gl: WebGLRenderingContext): void;
}

/** Draws with a program of the graphics card. Its picture stands in the top left corner of its canvas. */
class GpuPainter {
  readonly #canvas: HTMLCanvasElement;
  #program!: WebGLProgram;
  #ready = false;
  #size = { width: 0, height: 0 };

  /** Fails with shaders that the card does not take. */
  constructor(
    readonly gl: WebGLRenderingContext,
    private readonly shaders: Shaders,
  ) {
    this.#canvas = gl.canvas as HTMLCanvasElement;
    this.#prepare();
    this.#canvas.addEventListener("webglcontextlost", (event) => {
      // Otherwise it never comes back.
      event.preventDefault();
      this.#ready = false;
    });
    this.#canvas.addEventListener("webglcontextrestored", () => {
      // The card draws again, but nothing of it would be seen before the canvas gets a size anew.
      const { width } = this.#canvas;
      this.#canvas.width = width;
      if (!gl.isContextLost()) this.#prepare();
    });
  }

  /** False while the card is lost. */
  isReady(): boolean {
    return this.#ready && !this.gl.isContextLost();
  }

  /** Begins an empty picture. False while the card is lost, or when it can't draw one so large. */
  begin(width: number, height: number): boolean {
    const { gl } = this;
    if (!this.isReady()) return false;
    if (Math.max(width, height) > gl.getParameter(gl.MAX_TEXTURE_SIZE) - STEP) return false;
    const canvas = this.#canvas;
    if (canvas.width < width) canvas.width = stepped(width);
    if (canvas.height < height) canvas.height = stepped(height);
    this.#size = { width, height };
    gl.viewport(0, canvas.height - height, width, height);
    gl.clear(gl.COLOR_BUFFER_BIT);
    return true;
  }

  /** Gives a texture its picture, whose first line has the coordinate 0. */
  upload(unit: number, picture: HTMLCanvasElement, premultiplied = false): void {
    const { gl } = this;
    gl.activeTexture(gl.TEXTURE0 + unit);
    gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, premultiplied);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, picture);
  }

  at(name: string): WebGLUniformLocation | null {
    return this.gl.getUniformLocation(this.#program, name);
  }

  /** Takes the picture over, pixel on pixel; false when the card was lost meanwhile: the target is as it was. */
  paste(target: CanvasRenderingContext2D, x: number, y: number, replace = false): boolean {
    const { gl } = this;
    // Asking for errors waits for the card: only then it is known whether it is still there.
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
      gl.uniform1i(this.at(name), unit);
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

/** A new texture, in its unit at once. */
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
  // One without a picture would count as incomplete.
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, 1, 1, 0, gl.RGBA, gl.UNSIGNED_BYTE, null);
  return texture;
}

/** Makes a painter when it is first asked for; null where there is no card to use, until the page is loaded anew. */
export function gpuPainter(tag: string, shaders: Shaders): () => GpuPainter | null {
  let painter: GpuPainter | null | undefined;
  return () => {
    if (painter !== undefined) return painter;
    painter = null;
    const gl = hasCard() && document.createElement("canvas").getContext("webgl", SETTINGS);
    if (!gl) return painter;
    try {
      painter = new GpuPainter(gl, shaders);
    } catch (error) {
      console.error(`[${tag}]`, error);
    }
    return painter;
  };
}
