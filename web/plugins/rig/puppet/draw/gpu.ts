/*
 * Keeps one WebGL context with its shader program, and the textures and buffers from which
 * deformed pictures are drawn as triangles. A caller gets the context from `glInit`, binds a
 * layer's texture and a mesh's fixed data, then uploads the moved vertex positions to `places`
 * itself before drawing. Textures and buffers remember the context that made them, so those of a
 * lost context are replaced instead of reused. Texture memory is limited by deleting the textures
 * used longest ago.
 */
import { App } from "../../../../core/app";
import type { Layer, LayerRuntime } from "../../../../core/records";
import type { Mesh } from "../kernel/mesh";

const VERTEX = `attribute vec2 place; attribute vec2 uv; varying vec2 at;
void main() { at = uv; gl_Position = vec4(place, 0.0, 1.0); }`;
const FRAGMENT = `precision mediump float; uniform sampler2D picture; varying vec2 at;
void main() { gl_FragColor = texture2D(picture, at); }`;

/** Textures held beyond this are those of layers that were not drawn for the longest time. */
const MOST_BYTES = 1 << 29;

interface Texture {
  gl: WebGLRenderingContext;
  tex: WebGLTexture;
  src: CanvasImageSource | null;
  dirty: boolean;
  bytes: number;
}

interface MeshBuffers {
  gl: WebGLRenderingContext;
  uv: WebGLBuffer;
  indices: WebGLBuffer;
}

interface Gpu {
  gl: WebGLRenderingContext;
  canvas: HTMLCanvasElement;
  places: WebGLBuffer;
  place: number;
  uv: number;
  /** Pictures with longer sides have to be made smaller first. */
  maxSide: number;
}

let gpu: Gpu | null = null;
/**
 * Set once creating the context has thrown. `glInit` then returns null without trying again.
 * Losing a context doesn't set it.
 */
let failed = false;
/** By their last use, the oldest first. */
const textures = new Map<LayerRuntime, Texture>();
const buffers = new WeakMap<Mesh, MeshBuffers>();

function shader(gl: WebGLRenderingContext, type: number, text: string): WebGLShader {
  const made = gl.createShader(type)!;
  gl.shaderSource(made, text);
  gl.compileShader(made);
  if (!gl.getShaderParameter(made, gl.COMPILE_STATUS)) throw new Error(gl.getShaderInfoLog(made) ?? "shader");
  return made;
}

function create(): Gpu {
  const canvas = document.createElement("canvas");
  canvas.width = canvas.height = 64;
  const gl = canvas.getContext("webgl", {
    alpha: true,
    premultipliedAlpha: true,
    antialias: false,
    depth: false,
    stencil: false,
    preserveDrawingBuffer: false,
  });
  if (!gl) throw new Error("webgl");
  const program = gl.createProgram()!;
  gl.attachShader(program, shader(gl, gl.VERTEX_SHADER, VERTEX));
  gl.attachShader(program, shader(gl, gl.FRAGMENT_SHADER, FRAGMENT));
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS))
    throw new Error(gl.getProgramInfoLog(program) ?? "link");
  gl.useProgram(program);
  // Without blending, a triangle's pixels replace what lies below them, including the alpha.
  gl.disable(gl.BLEND);
  gl.disable(gl.DEPTH_TEST);
  gl.clearColor(0, 0, 0, 0);
  canvas.addEventListener("webglcontextlost", (event) => {
    event.preventDefault();
    // The event can arrive after `glInit` has noticed the loss and made a new context. In that
    // case, the new context and its textures must stay.
    if (gpu?.gl !== gl) return;
    gpu = null;
    textures.clear();
    App.Renderer.request();
  });
  const [place, uv] = [gl.getAttribLocation(program, "place"), gl.getAttribLocation(program, "uv")];
  gl.enableVertexAttribArray(place);
  gl.enableVertexAttribArray(uv);
  return { gl, canvas, places: gl.createBuffer()!, place, uv, maxSide: gl.getParameter(gl.MAX_TEXTURE_SIZE) };
}

/** The page's one context for bent layers; made anew after it was lost, null where there can be none. */
export function glInit(): Gpu | null {
  if (gpu?.gl.isContextLost()) {
    gpu = null;
    textures.clear();
  }
  if (!gpu && !failed) {
    try {
      gpu = create();
    } catch (error) {
      failed = true;
      console.info("[Puppet] WebGL không dùng được, dùng canvas 2D:", (error as Error).message);
    }
  }
  return gpu;
}

/**
 * The `width` of an image or video element can differ from its real pixel size, so it comes last.
 * Zero or missing values fall through to the next one.
 */
function sizeOf(picture: CanvasImageSource): [number, number] {
  const { naturalWidth, videoWidth, displayWidth, width } = picture as HTMLImageElement &
    HTMLVideoElement &
    VideoFrame;
  const { naturalHeight, videoHeight, displayHeight, height } = picture as HTMLImageElement &
    HTMLVideoElement &
    VideoFrame;
  return [
    naturalWidth || videoWidth || displayWidth || width,
    naturalHeight || videoHeight || displayHeight || height,
  ];
}

/**
 * Sends the picture to the bound texture and returns its approximate size at four bytes per pixel.
 * If `maxSide` is 4096, a picture of 8192 × 2048 gets the scale 0.5, is sent as 4096 × 1024 and
 * counts as 16,777,216 bytes.
 */
function upload({ gl, maxSide }: Gpu, picture: CanvasImageSource): number {
  const [width, height] = sizeOf(picture);
  const send = (source: TexImageSource) =>
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, source);
  const scale = Math.min(1, maxSide / Math.max(width, height));
  if (scale === 1) send(picture as TexImageSource);
  else {
    App.Renderer.borrowing(() => {
      const smaller = App.Renderer.canvas(Math.floor(width * scale), Math.floor(height * scale));
      smaller.drawImage(picture, 0, 0, smaller.canvas.width, smaller.canvas.height);
      send(smaller.canvas);
    });
  }
  return width * height * scale * scale * 4;
}

/**
 * Deletes textures from the front of the map until the sum fits. The last one stays even if it is
 * too large on its own, since `glTexture` has just bound it for drawing.
 */
function freeOldest(): void {
  let bytes = 0;
  for (const { bytes: own } of textures.values()) bytes += own;
  for (const [rt, { gl, tex, bytes: own }] of textures) {
    if (bytes <= MOST_BYTES || textures.size === 1) return;
    gl.deleteTexture(tex);
    textures.delete(rt);
    bytes -= own;
  }
}

/** Binds the layer's texture with the picture in it. `moving`: it may show something else each time. */
export function glTexture(on: Gpu, { rt }: Layer, picture: CanvasImageSource, moving: boolean): void {
  const { gl } = on;
  let texture = textures.get(rt);
  // Deleting the entry and setting it again moves it to the end of the map, which keeps the order
  // that `freeOldest` relies on.
  textures.delete(rt);
  if (texture?.gl !== gl) {
    texture = { gl, tex: gl.createTexture()!, src: null, dirty: true, bytes: 0 };
    gl.bindTexture(gl.TEXTURE_2D, texture.tex);
    // WebGL 1 can sample textures whose sides aren't powers of two only with clamped edges and
    // without mipmaps.
    for (const side of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T])
      gl.texParameteri(gl.TEXTURE_2D, side, gl.CLAMP_TO_EDGE);
    for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER])
      gl.texParameteri(gl.TEXTURE_2D, filter, gl.LINEAR);
  } else gl.bindTexture(gl.TEXTURE_2D, texture.tex);
  textures.set(rt, texture);
  if (!moving && !texture.dirty && texture.src === picture) return;
  // The canvas expects premultiplied colours and the fragment shader passes them on unchanged, so
  // the upload has to multiply them by alpha.
  gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, 1);
  texture.bytes = upload(on, picture);
  texture.src = moving ? null : picture;
  texture.dirty = false;
  freeOldest();
}

/** The layer's picture has changed, or is no longer needed. */
export function forgetTexture(rt: LayerRuntime): void {
  const texture = textures.get(rt);
  if (texture) texture.dirty = true;
}

export function freeTextures(): void {
  for (const { gl, tex } of textures.values()) gl.deleteTexture(tex);
  textures.clear();
}

/** Binds what never changes of a mesh: its places in the picture and its triangles. */
export function bindMesh({ gl, uv }: Gpu, mesh: Mesh): void {
  let own = buffers.get(mesh);
  if (own?.gl !== gl) {
    own = { gl, uv: gl.createBuffer()!, indices: gl.createBuffer()! };
    buffers.set(mesh, own);
    const places = new Float32Array(2 * mesh.n);
    // Texture coordinates run from 0 to 1: u = 50 in a picture 200 pixels wide becomes 0.25. The
    // top row is uploaded first and lies at 0, so v isn't flipped.
    for (let i = 0; i < mesh.n; i++) places.set([mesh.u[i]! / mesh.w, mesh.v[i]! / mesh.h], 2 * i);
    gl.bindBuffer(gl.ARRAY_BUFFER, own.uv);
    gl.bufferData(gl.ARRAY_BUFFER, places, gl.STATIC_DRAW);
    gl.bindBuffer(gl.ELEMENT_ARRAY_BUFFER, own.indices);
    // Vertex indexes must fit into 16 bits. A larger one would wrap around and name another
    // vertex.
    gl.bufferData(gl.ELEMENT_ARRAY_BUFFER, Uint16Array.from(mesh.idx), gl.STATIC_DRAW);
  }
  // `vertexAttribPointer` uses the buffer that is bound at this moment. The index buffer must stay
  // bound until the triangles are drawn.
  gl.bindBuffer(gl.ARRAY_BUFFER, own.uv);
  gl.vertexAttribPointer(uv, 2, gl.FLOAT, false, 0, 0);
  gl.bindBuffer(gl.ELEMENT_ARRAY_BUFFER, own.indices);
}
