import type { Lack } from "../../../core/memory";
import type { Layer, LayerRuntime } from "../../../core/records";
import { stillOf } from "../../../engine/mesh";
import { type LayerDraw, Renderer } from "../../../engine/renderer/api";
import { whenLooksChange } from "../../../engine/renderer/looks";
import type { Grade } from "./formula";

type Ctx = CanvasRenderingContext2D;

/** All that a graded picture depends on. */
interface Look {
  version: unknown;
  rest: string;
}

interface Kept extends Look {
  /** Made when a second frame looks the same. */
  picture?: Ctx;
  lack: Lack;
  at: number;
}

const MOST_BYTES = 1 << 28;
/** What was not drawn for so many milliseconds makes room. */
const IDLE = 1000;

/** Without a graphics card a grade takes long: still layers keep theirs from frame to frame. */
const kept = new Map<LayerRuntime, Kept>();

/** Null for a layer that may look different in the next frame, whatever its values are. */
export function lookOf(ctx: Ctx, { layer, t, state, size, world }: LayerDraw, grade: Grade): Look | null {
  const still = Renderer.isHooked(layer) ? undefined : stillOf(layer, t);
  const looks = still && Renderer.looksOf(layer, t);
  if (!looks) return null;
  const { a, b, c, d, e, f } = ctx.getTransform();
  const target = [ctx.canvas.width, ctx.canvas.height, ctx.imageSmoothingQuality, a, b, c, d, e, f];
  const values = [target, Renderer.purpose === "light", world, state.opacity, size, grade, looks];
  return { version: still.version, rest: JSON.stringify(values) };
}

const isSame = (one: Look, other: Look) => one.version === other.version && one.rest === other.rest;

export function keptPicture({ rt }: Layer, look: Look): Ctx | undefined {
  const known = kept.get(rt);
  if (!known?.picture || !isSame(known, look) || !Renderer.suffices(known.lack)) return undefined;
  known.at = performance.now();
  return known.picture;
}

function hasRoom({ width, height }: HTMLCanvasElement, now: number): boolean {
  let bytes = 4 * width * height;
  for (const [rt, { picture, at }] of kept) {
    if (now - at > IDLE) kept.delete(rt);
    else if (picture) bytes += 4 * picture.canvas.width * picture.canvas.height;
  }
  return bytes <= MOST_BYTES;
}

/** Notes how the layer looks now; its picture is only kept when it looked the same before and nothing is missing. */
export function keepPicture({ rt }: Layer, look: Look, { canvas }: Ctx, lack: Lack): void {
  const now = performance.now();
  const next: Kept = { ...look, lack, at: now };
  const before = kept.get(rt);
  if (lack !== "part" && before && isSame(before, look) && hasRoom(canvas, now)) {
    const copy = document.createElement("canvas");
    copy.width = canvas.width;
    copy.height = canvas.height;
    next.picture = copy.getContext("2d")!;
    next.picture.drawImage(canvas, 0, 0);
  }
  kept.set(rt, next);
}

whenLooksChange(() => kept.clear());
