import { App } from "../../../core/app";
import type { Layer, LayerSize, Matrix } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { reportOnce } from "../../../engine/renderer/report";
import { Anim } from "../../../model/anim/api";
import { isVisual } from "../../../model/layer";
import type { DistortWarpApi } from "./api";
import { DistortWarp, type PropId } from "./api";
import { distortCorners, ident8, ident18, mapping, nearZero } from "./geometry";
import { drawOnGpu, painter } from "./gpu";
import { BORDER, boxOf, meshOf, stretchOf } from "./mesh";
import { drawMesh } from "./raster";

type Ctx = CanvasRenderingContext2D;

/** No side of the picture that is bent is longer. */
const LONGEST = 2048;
/** Layers that change their size slowly keep the same picture size for a while. */
const SIZES = 8;

const ZERO = { distort: ident8(), warp: ident18() };
const IDS = ["distort", "warp"] as const;

const isUsed = (layer: Layer, id: PropId): boolean => Boolean(layer.keys[id]?.length) || !nearZero(layer[id]);

/** A layer that never was deformed is asked in every frame. */
const touched = (layer: Layer): boolean => IDS.some((id) => isUsed(layer, id) || layer.expr?.[id]);

for (const [i, id] of IDS.entries()) {
  Anim.PROPS[id] = {
    label: ["Biến dạng", "Uốn lưới"][i]!,
    dim: ZERO[id].length,
    def: ZERO[id],
    reset: true,
    show: (layer) => isUsed(layer, id),
  };
}

/** The layer's picture with an empty border, `scale` times as large as the layer. */
function pictureOf(size: LayerSize, scale: number, layer: Layer, content: (ctx: Ctx) => void): Ctx {
  const { w, h, cx = 0, cy = 0, bleed = 0 } = size;
  const [width, height] = [w + 2 * bleed, h + 2 * bleed];
  const pixels = (side: number) => Math.ceil(side * scale) + 2 * BORDER;
  const picture = Renderer.canvas(pixels(width), pixels(height), { read: !painter() });
  picture.translate(BORDER, BORDER);
  picture.scale(scale, scale);
  picture.beginPath();
  picture.rect(0, 0, width, height);
  picture.clip();
  picture.translate(width / 2 - cx, height / 2 - cy);
  try {
    content(picture);
  } catch (error) {
    reportOnce(`distort:${layer.id}`, "[DistortWarp] raster", error);
  }
  return picture;
}

/** Deformed layers: their values and their picture. */
export const deforming = {
  isVisual,
  ident8,
  ident18,
  nearZero,
  distortCorners,
  mapUV: (distort, warp, u, v) => mapping(distort, warp)([u, v]),

  value(layer, id, t = App.state.time) {
    const value = Anim.value(layer, id, t);
    return Array.isArray(value) && value.length ? value : ZERO[id];
  },

  needed(layer, t, size) {
    if (!layer || !touched(layer) || !isVisual(layer)) return false;
    if (IDS.every((id) => nearZero(DistortWarp.value(layer, id, t)))) return false;
    const { w, h } = size ?? Renderer.layerSize(layer, t);
    return Boolean(w && h);
  },

  isIdentity: (layer, t) => !DistortWarp.needed(layer, t),

  draw(ctx, layer, t, size, content) {
    const map = mapping(DistortWarp.value(layer, "distort", t), DistortWarp.value(layer, "warp", t));
    const { a, b, c, d, e, f } = ctx.getTransform();
    const toTarget: Matrix = [a, b, c, d, e, f];
    const full = Math.min(1, LONGEST / Math.max(size.w, size.h));
    // A picture much larger than what is seen of it would flicker.
    const seen = stretchOf(meshOf(map, size, toTarget, 1));
    const scale = Math.min(full, Math.max(1, Math.ceil(seen * SIZES)) / SIZES);
    const picture = pictureOf(size, scale, layer, content);
    const { width, height } = picture.canvas;
    const mesh = meshOf(map, size, toTarget, scale);
    const box = boxOf(mesh, ctx.canvas);
    if (!box || drawOnGpu(ctx, mesh, picture.canvas, box)) return;
    const own = Renderer.canvas(box.width, box.height, { read: true, larger: true });
    own.putImageData(drawMesh(mesh, picture.getImageData(0, 0, width, height), box), 0, 0);
    Renderer.paste(ctx, own, box.left, box.top);
  },
} satisfies Partial<DistortWarpApi>;

Renderer.stages.add({
  id: "distort",
  order: 50,
  needed: ({ layer, t, size }) => DistortWarp.needed(layer, t, size),
  run: (ctx, { layer, t, size }, next) => DistortWarp.draw(ctx, layer, t, size, next),
});
