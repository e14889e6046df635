import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import { Renderer, type RendererApi } from "./api";
import { guarded } from "./report";

type Ctx = CanvasRenderingContext2D;

/** How many mattes that have mattes of their own are followed. */
const MAX_LEVELS = 4;

/**
 * Canvases of each level: the layer, its matte, and a matte whose pixels are read. Only the last one is kept in
 * main memory; the others stay on the graphics processor, where videos and other canvases come from.
 */
const SLOTS = 3;
const READ_SLOT = 2;

const readsPixels = (mode: string) => mode !== "alpha" && mode !== "alphaInv";

function sourceOf(comp: Composition, layers: Layer[], layer: Layer, t: number): Layer | undefined {
  const rows = comp.rows ? comp : Renderer.curComp();
  const clip = layer.row && App.Tracks.rowMatteAt(layer, t, layers, rows);
  return clip || layers.find((one) => one.id === layer.matte?.src);
}

/** Leaves the alpha that takes away what the picture's brightness over black doesn't let through. */
function lumaToHole(image: ImageData, inverted: boolean): void {
  const pixels = new Uint32Array(image.data.buffer);
  for (let i = 0; i < pixels.length; i++) {
    const color = pixels[i]!;
    const alpha = color >>> 24;
    const sum = 0.2126 * (color & 255) + 0.7152 * ((color >>> 8) & 255) + 0.0722 * ((color >>> 16) & 255);
    const luma = alpha && Math.floor((sum * alpha + 127.5) / 255);
    pixels[i] = (inverted ? luma : 255 - luma) << 24;
  }
}

/**
 * Leaves of the picture what the matte lets through. The picture is cut by taking away: to keep what another
 * canvas covers takes browsers many times longer.
 */
function cut(picture: Ctx, matte: Ctx, mode: string): void {
  const { width, height } = matte.canvas;
  matte.setTransform(1, 0, 0, 1, 0, 0);
  if (readsPixels(mode)) {
    const image = matte.getImageData(0, 0, width, height);
    lumaToHole(image, mode === "lumaInv");
    matte.putImageData(image, 0, 0);
  } else if (mode === "alpha") {
    matte.globalCompositeOperation = "xor";
    matte.fillStyle = "#000";
    matte.fillRect(0, 0, width, height);
  }
  picture.setTransform(1, 0, 0, 1, 0, 0);
  picture.globalCompositeOperation = "destination-out";
  picture.drawImage(matte.canvas, 0, 0);
}

function drawThrough(ctx: Ctx, comp: Composition, layers: Layer[], layer: Layer, source: Layer, t: number) {
  const width = ctx.canvas?.width || comp.width;
  const height = ctx.canvas?.height || comp.height;
  const base = ctx.getTransform();
  const mode = layer.matte?.mode ?? "alpha";
  // A pool for each nesting depth: compositions of different sizes then don't resize each other's canvases.
  const k = SLOTS * (Renderer._depth * MAX_LEVELS + Renderer._mdepth);
  const picture = Renderer._mcanvas(k, width, height);
  const matte = Renderer._mcanvas(k + (readsPixels(mode) ? READ_SLOT : 1), width, height);
  for (const one of [picture, matte]) {
    one.setTransform(base);
    one.imageSmoothingQuality = ctx.imageSmoothingQuality;
  }
  Renderer.within({ _mdepth: Renderer._mdepth + 1 }, () => {
    Renderer.drawLayer(picture, layer, t);
    if (!Renderer.isActive(source, t)) return;
    if (source.matte?.src) Renderer.drawMatted(matte, comp, layers, source, t);
    else Renderer.drawLayer(matte, source, t);
  });
  cut(picture, matte, mode);
  ctx.save();
  ctx.setTransform(1, 0, 0, 1, 0, 0);
  ctx.globalAlpha = 1;
  ctx.drawImage(picture.canvas, 0, 0);
  ctx.restore();
}

/** Track mattes and the offscreen canvases they need. */
export const mattes = {
  _mpool: [],

  _mcanvas(k: number, w: number, h: number): Ctx {
    Renderer._mpool[k] ??= document.createElement("canvas");
    const canvas = Renderer._mpool[k];
    const ctx = canvas.getContext("2d", { willReadFrequently: k % SLOTS === READ_SLOT })!;
    if (canvas.width !== w) canvas.width = w;
    if (canvas.height !== h) canvas.height = h;
    ctx.reset();
    return ctx;
  },

  drawMatted(ctx: Ctx, comp: Composition, layers: Layer[], layer: Layer, t: number): void {
    const source = sourceOf(comp, layers, layer, t);
    if (!source || source === layer || Renderer._mdepth >= MAX_LEVELS) Renderer.drawLayer(ctx, layer, t);
    else guarded(ctx, layer, () => drawThrough(ctx, comp, layers, layer, source, t));
  },

  memory(): number {
    return Renderer._mpool.reduce((sum, canvas) => sum + canvas.width * canvas.height * 4, 0);
  },

  release(): void {
    Renderer._mpool.forEach((canvas) => {
      canvas.width = canvas.height = 1;
    });
  },
} satisfies Partial<RendererApi>;
