import { canvasBytes, shareOfMemory } from "../../../core/memory";
import type { LayerRuntime } from "../../../core/records";
import { bitmapInMemory, bitmapSize, packedOf } from "../../../core/resting";
import { Project } from "../../../model/project/api";
import { bytesInMemory, bytesOfRequest } from "./pictures";

/**
 * Share of the device's memory for the bitmaps of all drawings. If they need more, drawings that
 * won't be visible soon are kept only in compressed form.
 */
const BITMAP_SHARE = { computer: 1 / 20, tablet: 1 / 32 };

/** Returns how many bytes the bitmaps of all drawings may need together. */
export const bitmapLimit = (): number => shareOfMemory(BITMAP_SHARE);

/** Returns the bytes that the drawing needs now, besides its compressed pixels. */
export function usedBytes(rt: LayerRuntime): number {
  const [packed, bitmap] = [packedOf(rt), bitmapInMemory(rt)];
  return (packed ? bytesInMemory(packed) : 0) + (bitmap ? canvasBytes(bitmap) : 0);
}

/**
 * Returns the bytes that the drawing needs when it is visible. Of a compressed drawing, only the painted part is
 * unpacked.
 */
export function bytesOf(rt: LayerRuntime): number {
  const packed = packedOf(rt);
  if (packed) return Math.max(usedBytes(rt), bytesOfRequest({ packed, isWhole: false }));
  return canvasBytes(bitmapSize(rt) ?? { width: 0, height: 0 });
}

/**
 * Returns how many bytes the project's drawings need now (`used`), and how many they would need if all were visible
 * (`all`).
 */
function measure(): { used: number; all: number } {
  const sum = { used: 0, all: 0 };
  for (const { type, rt } of Project.allLayers()) {
    // An empty drawing needs no bitmap, unless its picture is still being loaded.
    if (type !== "drawing" || (packedOf(rt)?.box === null && !rt.loading)) continue;
    const bytes = rt.loading ? canvasBytes(bitmapSize(rt) ?? { width: 0, height: 0 }) : bytesOf(rt);
    sum.all += bytes;
    if (usedBytes(rt)) sum.used += bytes;
  }
  return sum;
}

/** Whether all drawings of the project are in memory, and need at most `limit` bytes. */
export function hasRoomForAll(limit: number): boolean {
  const { used, all } = measure();
  return all <= limit && used === all;
}

/**
 * Whether a drawing that has just been loaded gets a bitmap at once, which is faster than compressing it. In projects
 * with too many drawings, only the first ones do: these are visible soon.
 */
export function hasRoomForLoaded(): boolean {
  const { used, all } = measure();
  const limit = bitmapLimit();
  return all <= limit || used < limit / 2;
}
