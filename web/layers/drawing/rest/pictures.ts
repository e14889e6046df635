import { App } from "../../../core/app";
import { empty } from "../../../core/bitmap";
import type { Box } from "../../../core/box";
import { canvasBytes, frameNumber, memoryHolders } from "../../../core/memory";
import { type PackedBitmap, unpackBitmap } from "../../../core/packed-bitmap";
import type { LayerRuntime } from "../../../core/records";
import { packedOf } from "../../../core/resting";
import { isForViewer } from "../../../engine/renderer/missing";
import { Part, type Picture, sizeOf } from "../part";

/**
 * A picture that a resting drawing needs. Usually only the painted part is drawn. Effects that bend the drawing need
 * the whole one (`isWhole`).
 */
export interface Wish {
  readonly packed: PackedBitmap;
  readonly isWhole: boolean;
}

interface ShownPicture {
  picture: Picture;
  isWhole: boolean;
  /** Number of the last frame that has drawn the picture. */
  frame: number;
  /** When the picture was last drawn for anything but the viewer, in milliseconds. */
  usedAt: number;
}

const NEVER_USED = { frame: Number.NEGATIVE_INFINITY, usedAt: Number.NEGATIVE_INFINITY };

/**
 * The pictures of resting drawings that are visible now or soon. Compressed pixels never change, so no picture can be
 * outdated, and equal drawings share theirs.
 */
const pictures = new Map<PackedBitmap, ShownPicture>();

const parts = new WeakMap<PackedBitmap, Part>();

/** Returns the painted part of a resting drawing; null if nothing is painted. */
export function partOf(packed: PackedBitmap): Part | null {
  if (!packed.box) return null;
  const part = parts.get(packed) ?? new Part(packed, packed.box);
  parts.set(packed, part);
  return part;
}

/** Returns the box that the wished picture covers, in pixels of the drawing. */
export const boxOf = ({ packed, isWhole }: Wish): Box =>
  (!isWhole && partOf(packed)?.box) || { x0: 0, y0: 0, x1: packed.width, y1: packed.height };

export const bytesOfWish = (wish: Wish): number => (wish.packed.box ? canvasBytes(sizeOf(boxOf(wish))) : 0);

function known({ packed, isWhole }: Wish): ShownPicture | undefined {
  const shown = pictures.get(packed);
  return shown?.isWhole || !isWhole ? shown : undefined;
}

/** Whether the drawing can be drawn at once. */
export const isThere = (wish: Wish): boolean => !wish.packed.box || known(wish) !== undefined;

/** Whether the last frame has drawn the picture. */
export const isInLastFrame = (packed: PackedBitmap): boolean => pictures.get(packed)?.frame === frameNumber();

/** Returns how many milliseconds ago an export or a thumbnail has drawn the picture. */
export const msSinceUse = (packed: PackedBitmap): number =>
  performance.now() - (pictures.get(packed) ?? NEVER_USED).usedAt;

function free({ picture, isWhole }: ShownPicture): void {
  // Effects may keep the whole picture for a while. It is left to the garbage collection.
  if (isWhole) return;
  if (picture instanceof ImageBitmap) picture.close();
  else empty(picture);
}

/** Frees the picture of a resting drawing, and its smaller copies. */
export function forget(packed: PackedBitmap): void {
  const shown = pictures.get(packed);
  if (!shown) return;
  pictures.delete(packed);
  parts.get(packed)?.free();
  free(shown);
}

/** Stores the picture for a wish. */
export function hold({ packed, isWhole }: Wish, picture: Picture): ShownPicture {
  const before = pictures.get(packed);
  const shown = { ...(before ?? NEVER_USED), picture, isWhole };
  pictures.set(packed, shown);
  if (before) free(before);
  App.emit("bitmap:unpacked");
  return shown;
}

/** Returns the picture of a resting drawing, to be drawn at once. If it isn't there, it is unpacked now. */
export function pictureNow(rt: LayerRuntime, isWhole = false): Picture {
  const wish = { packed: packedOf(rt)!, isWhole };
  const shown = known(wish) ?? hold(wish, unpackBitmap(wish.packed, boxOf(wish)));
  shown.frame = frameNumber();
  if (!isForViewer()) shown.usedAt = performance.now();
  return shown.picture;
}

export const picturesInMemory = (): PackedBitmap[] => [...pictures.keys()];

export const bytesInMemory = (packed: PackedBitmap): number => {
  const shown = pictures.get(packed);
  return shown ? canvasBytes(shown.picture) : 0;
};

memoryHolders.add({
  id: "resting-pictures",
  kind: "drawing",
  bytes: () => picturesInMemory().reduce((sum, packed) => sum + bytesInMemory(packed), 0),
});
