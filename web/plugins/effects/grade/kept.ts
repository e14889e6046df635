import { canvasBytes, MemoryCache, type Missing, makeRoom } from "../../../core/memory";
import type { Layer, LayerRuntime } from "../../../core/records";
import { stillOf } from "../../../engine/mesh";
import { type LayerDraw, Renderer } from "../../../engine/renderer/api";
import { whenLooksChange } from "../../../engine/renderer/looks";
import type { Grade } from "./formula";

type Ctx = CanvasRenderingContext2D;

/** All values on which a colour-corrected picture depends. */
type LookValues = readonly unknown[];

/**
 * Caches colour-corrected pictures of layers that don't change, because colour correction is slow without a graphics
 * card. Null means that the layer was drawn only once so far, and its picture isn't cached yet.
 */
const gradedPictures = new MemoryCache<LayerRuntime, Ctx | null>({
  id: "graded-layers",
  kind: "buffers",
  bytes: (picture) => (picture ? canvasBytes(picture.canvas) : 0),
  until: whenLooksChange,
});

/**
 * Returns all values on which the layer's colour-corrected picture depends, as the key for caching it. Returns null
 * if the picture can't be cached, because it may change in every frame or because another module draws it.
 */
export function lookValuesOf(
  ctx: Ctx,
  { layer, t, state, size, world }: LayerDraw,
  grade: Grade,
): LookValues | null {
  const still = Renderer.isHooked(layer) ? undefined : stillOf(layer, t);
  const looks = still && Renderer.looksOf(layer, t);
  if (!looks) return null;
  const { a, b, c, d, e, f } = ctx.getTransform();
  const target = [ctx.canvas.width, ctx.canvas.height, ctx.imageSmoothingQuality, a, b, c, d, e, f];
  const values = [target, Renderer.purpose === "light", world, state.opacity, size, grade, looks];
  return [still.version, JSON.stringify(values)];
}

export const keptPicture = ({ rt }: Layer, look: LookValues): Ctx | null =>
  gradedPictures.get(rt, ...look) ?? null;

function copyOf(canvas: HTMLCanvasElement): Ctx {
  const copy = document.createElement("canvas");
  copy.width = canvas.width;
  copy.height = canvas.height;
  const picture = copy.getContext("2d")!;
  picture.drawImage(canvas, 0, 0);
  return picture;
}

/**
 * Called after a layer's colours were corrected. `look` contains the values on which the picture depends. If they are
 * the same as in the last frame, the picture is cached, unless parts of it are `missing`, as they are still loading.
 * If they have changed, only the new values are remembered, for comparison in the next frame.
 */
export function keepPicture({ rt }: Layer, look: LookValues, { canvas }: Ctx, missing: Missing): void {
  const isSame = gradedPictures.get(rt, ...look) !== undefined;
  if (isSame && missing !== "part" && makeRoom(canvasBytes(canvas)))
    gradedPictures.keep(rt, copyOf(canvas), missing, ...look);
  else if (!isSame) gradedPictures.keep(rt, null, "nothing", ...look);
}
