import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { pictureVersion } from "../../model/layer";
import { Project } from "../../model/project/api";
import { Renderer } from "../renderer/api";
import { drawOnGpu, forgetTexture } from "./gpu";
import { BORDER, type Box, boxOf, type Mesh, stretchOf } from "./mesh";
import { type MeshPicture, Pictures } from "./pictures";
import { drawTriangles, type Texels, texelsOf } from "./raster";

export { drawsOnCard } from "./gpu";
export { Mesh } from "./mesh";
export type { MeshPicture } from "./pictures";

type Ctx = CanvasRenderingContext2D;

const texels = new Pictures<Texels>(
  "mesh-texels",
  (pen) => texelsOf(pen.getImageData(0, 0, pen.canvas.width, pen.canvas.height)),
  undefined,
  true,
);

function drawOnProcessor(
  ctx: Ctx,
  mesh: Mesh,
  places: Float32Array,
  picture: MeshPicture,
  pixelsPerUnit: number,
  box: Box,
) {
  const { made, scale } = texels.of(picture, pixelsPerUnit);
  const texelPlaces = mesh.rest.map((place) => BORDER + place * scale);
  const own = Renderer.canvas(box.width, box.height, { read: true, larger: true });
  const isRough = Renderer.purpose === "light";
  own.putImageData(drawTriangles(mesh.triangles, places, texelPlaces, made, box, isRough), 0, 0);
  Renderer.paste(ctx, own, box.left, box.top);
}

/**
 * Draws a picture that is deformed by a mesh of triangles. `corners`: x and y of each corner of the triangles, in the
 * coordinates of `ctx`. `useCard`: whether the graphics card may be used.
 *
 * Each pixel is drawn once, with the alpha of `ctx`. Where the picture is folded over itself, later triangles cover
 * earlier ones.
 */
export function drawMesh(
  ctx: Ctx,
  mesh: Mesh,
  corners: ArrayLike<number>,
  picture: MeshPicture,
  useCard = true,
): void {
  const { a, b, c, d, e, f } = ctx.getTransform();
  const places = mesh.placesOf(corners, [a, b, c, d, e, f]);
  const box = boxOf(places, ctx.canvas);
  if (!box) return;
  const pixelsPerUnit = stretchOf(mesh, places);
  const drawn = useCard && drawOnGpu(ctx, mesh, places, picture, pixelsPerUnit, box);
  if (!drawn) drawOnProcessor(ctx, mesh, places, picture, pixelsPerUnit, box);
}

/** Returns the key for caching the layer's picture; undefined if the picture may change with each frame. */
export function stillOf(layer: Layer, t: number): MeshPicture["still"] {
  const version = App.layerType(layer)?.isStill?.(layer) && pictureVersion(layer, t);
  return version ? { owner: layer.rt, version } : undefined;
}

/**
 * Deletes the cached copies of a picture that is drawn through a mesh. Call this when the picture has changed.
 * `owner`: the object under which the copies are cached, such as the runtime data of the layer.
 */
export function forgetPicture(owner: object): void {
  texels.forget(owner);
  forgetTexture(owner);
}

App.on("layer:pixels", ({ id }) => {
  for (const layer of Project.allLayers()) if (layer.id === id) forgetPicture(layer.rt);
});
