import { canvasBytes, type Lack, MemoryCache, makeRoom } from "../../../core/memory";
import type { Layer, LayerRuntime } from "../../../core/records";
import { stillOf } from "../../../engine/mesh";
import { type LayerDraw, Renderer } from "../../../engine/renderer/api";
import { whenLooksChange } from "../../../engine/renderer/looks";
import type { Grade } from "./formula";

type Ctx = CanvasRenderingContext2D;

/** All that a graded picture depends on. */
type Look = readonly unknown[];

/**
 * Without a graphics card a grade takes long: still layers keep theirs from frame to frame. Null stands for a picture
 * that is made when a second frame looks the same.
 */
const kept = new MemoryCache<LayerRuntime, Ctx | null>({
  id: "graded-layers",
  kind: "buffers",
  bytes: (picture) => (picture ? canvasBytes(picture.canvas) : 0),
  until: whenLooksChange,
});

/** Null for a layer that may look different in the next frame, whatever its values are. */
export function lookOf(ctx: Ctx, { layer, t, state, size, world }: LayerDraw, grade: Grade): Look | null {
  const still = Renderer.isHooked(layer) ? undefined : stillOf(layer, t);
  const looks = still && Renderer.looksOf(layer, t);
  if (!looks) return null;
  const { a, b, c, d, e, f } = ctx.getTransform();
  const target = [ctx.canvas.width, ctx.canvas.height, ctx.imageSmoothingQuality, a, b, c, d, e, f];
  const values = [target, Renderer.purpose === "light", world, state.opacity, size, grade, looks];
  return [still.version, JSON.stringify(values)];
}

export const keptPicture = ({ rt }: Layer, look: Look): Ctx | null => kept.get(rt, ...look) ?? null;

function copyOf(canvas: HTMLCanvasElement): Ctx {
  const copy = document.createElement("canvas");
  copy.width = canvas.width;
  copy.height = canvas.height;
  const picture = copy.getContext("2d")!;
  picture.drawImage(canvas, 0, 0);
  return picture;
}

/** Notes how the layer looks now; its picture is only kept when it looked the same before and nothing is missing. */
export function keepPicture({ rt }: Layer, look: Look, { canvas }: Ctx, lack: Lack): void {
  const isSame = kept.get(rt, ...look) !== undefined;
  if (isSame && lack !== "part" && makeRoom(canvasBytes(canvas)))
    kept.keep(rt, copyOf(canvas), lack, ...look);
  else if (!isSame) kept.keep(rt, null, "nothing", ...look);
}
