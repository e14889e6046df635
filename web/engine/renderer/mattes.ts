import type { Composition, Layer } from "../../core/records";
import { pieceAt } from "../../model/pieces";
import { Tracks } from "../../model/tracks/api";
import type { Box } from "../mesh/mesh";
import { Renderer, type RendererApi } from "./api";
import { guarded } from "./report";

type Ctx = CanvasRenderingContext2D;

/** A matte can have a matte too, and so on. Mattes beyond this many levels are ignored. */
const MAX_LEVELS = 4;

const usesBrightness = (mode: string) => mode !== "alpha" && mode !== "alphaInv";

/** Converts a matte's brightness to an alpha that erases where the matte is dark (or bright, if `inverted`). */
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
 * Keeps only the part of the picture that the matte lets through. Erases all other pixels, because the browser's
 * operation for keeping a part is many times slower.
 */
function cut(picture: Ctx, matte: Ctx, mode: string, { left, top, width, height }: Box): void {
  matte.setTransform(1, 0, 0, 1, 0, 0);
  if (usesBrightness(mode)) {
    const image = matte.getImageData(left, top, width, height);
    lumaToHole(image, mode === "lumaInv");
    matte.putImageData(image, left, top);
  } else if (mode === "alpha") {
    matte.globalCompositeOperation = "xor";
    matte.fillStyle = "#000";
    matte.fillRect(left, top, width, height);
  }
  picture.setTransform(1, 0, 0, 1, 0, 0);
  picture.globalCompositeOperation = "destination-out";
  picture.drawImage(matte.canvas, left, top, width, height, left, top, width, height);
}

function drawThrough(
  ctx: Ctx,
  comp: Composition,
  layers: Layer[],
  layer: Layer,
  source: Layer,
  t: number,
  draw: RendererApi["drawLayer"],
): void {
  const { width, height } = ctx.canvas;
  const box = Renderer.boxOn(ctx, layer, t);
  if (box === null) return;
  const mode = layer.matte?.mode ?? "alpha";
  const picture = Renderer.canvasLike(ctx);
  const matte = Renderer.canvasLike(ctx, { read: usesBrightness(mode) });
  Renderer.within({ _mdepth: Renderer._mdepth + 1 }, () => {
    draw(picture, layer, t);
    if (!Renderer.isActive(source, t)) return;
    if (source.matte?.src) Renderer.drawMatted(matte, comp, layers, source, t);
    else Renderer.drawLayer(matte, source, t);
  });
  cut(picture, matte, mode, box ?? { left: 0, top: 0, width, height });
  Renderer.paste(ctx, picture);
}

/** Draws layers with mattes. */
export const mattes = {
  matteSource(comp: Composition, layers: Layer[], layer: Layer, t: number): Layer | undefined {
    const rows = comp.rows ? comp : Renderer.curComp();
    const clip = layer.row && Tracks.rowMatteAt(layer, t, layers, rows);
    const source = clip || layers.find((one) => one.id === layer.matte?.src);
    return source && pieceAt(source, t, layers);
  },

  drawMatted(
    ctx: Ctx,
    comp: Composition,
    layers: Layer[],
    layer: Layer,
    t: number,
    draw = Renderer.drawLayer,
  ): void {
    const source = Renderer.matteSource(comp, layers, layer, t);
    if (!source || source === layer || Renderer._mdepth >= MAX_LEVELS) draw(ctx, layer, t);
    else guarded(ctx, layer, () => drawThrough(ctx, comp, layers, layer, source, t, draw));
  },
} satisfies Partial<RendererApi>;
