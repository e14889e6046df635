import { canvasBytes, shareOfMemory } from "../../../core/memory";
import type { LayerRuntime } from "../../../core/records";
import { bitmapInMemory, bitmapSize, packedOf } from "../../../core/resting";
import { Project } from "../../../model/project/api";

/**
 * Share of the device's memory for the bitmaps of all drawings. If they need more, drawings that aren't visible soon
 * rest: only their compressed pixels are kept.
 */
const BITMAP_SHARE = { computer: 1 / 20, tablet: 1 / 32 };

/** Returns how many bytes the bitmaps of all drawings may need together. */
export const bitmapLimit = (): number => shareOfMemory(BITMAP_SHARE);

/** Returns the bytes that the drawing's bitmap needs when it is in memory. */
export const bytesOf = (rt: LayerRuntime): number => canvasBytes(bitmapSize(rt) ?? { width: 0, height: 0 });

/** Returns how many bytes the bitmaps of the project's drawings need now, and how many they would need all together. */
function measure(): { used: number; all: number } {
  const sum = { used: 0, all: 0 };
  for (const { type, rt } of Project.allLayers()) {
    // An empty drawing needs no bitmap, unless its picture is still being loaded.
    if (type !== "drawing" || (packedOf(rt)?.box === null && !rt.loading)) continue;
    const bytes = bytesOf(rt);
    sum.all += bytes;
    if (bitmapInMemory(rt)) sum.used += bytes;
  }
  return sum;
}

/** Whether all drawings of the project have their bitmaps, and these need at most `limit` bytes. */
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
