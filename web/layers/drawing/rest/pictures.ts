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
 * Asks for the picture of a resting drawing, which keeps only its compressed pixels in memory. Usually only the painted
 * part is unpacked and drawn. Effects that bend the drawing need the whole picture (`isWhole`).
 */
export interface PictureRequest {
  readonly packed: PackedBitmap;
  readonly isWhole: boolean;
}

interface ShownPicture {
  picture: Picture;
  isWhole: boolean;
  /** Number of the viewer's last frame in which the picture was drawn. */
  frame: number;
  /** When the picture was last drawn for anything but the viewer, in milliseconds. */
  usedAt: number;
}

const NEVER_USED = { frame: Number.NEGATIVE_INFINITY, usedAt: Number.NEGATIVE_INFINITY };

/**
 * The uncompressed pictures of drawings that are visible now or soon, by their compressed pixels. Compressed pixels
 * never change, so no picture can be outdated, and drawings with the same pixels share one picture.
 */
const pictures = new Map<PackedBitmap, ShownPicture>();

const parts = new WeakMap<PackedBitmap, Part>();

/** Returns the part of a compressed drawing that contains paint; null if nothing is painted. */
export function partOf(packed: PackedBitmap): Part | null {
  if (!packed.box) return null;
  const part = parts.get(packed) ?? new Part(packed, packed.box);
  parts.set(packed, part);
  return part;
}

/**
 * Returns the box that the requested picture covers, in pixels of the drawing: the whole drawing or only its painted
 * part.
 */
export const boxOf = ({ packed, isWhole }: PictureRequest): Box =>
  (!isWhole && partOf(packed)?.box) || { x0: 0, y0: 0, x1: packed.width, y1: packed.height };

export const bytesOfRequest = (request: PictureRequest): number =>
  request.packed.box ? canvasBytes(sizeOf(boxOf(request))) : 0;

function unpackedPicture({ packed, isWhole }: PictureRequest): ShownPicture | undefined {
  const shown = pictures.get(packed);
  return shown?.isWhole || !isWhole ? shown : undefined;
}

/** Whether the picture is unpacked already. An empty drawing needs no picture. */
export const isUnpacked = (request: PictureRequest): boolean =>
  !request.packed.box || unpackedPicture(request) !== undefined;

/** Whether the last frame has drawn the picture. */
export const isInLastFrame = (packed: PackedBitmap): boolean => pictures.get(packed)?.frame === frameNumber();

/** Returns how many milliseconds ago an export or a thumbnail has drawn the picture. */
export const msSinceUse = (packed: PackedBitmap): number =>
  performance.now() - (pictures.get(packed) ?? NEVER_USED).usedAt;

function free({ picture, isWhole }: ShownPicture): void {
  // Effects may still use a picture of the whole drawing, so leave it to the garbage collection.
  if (isWhole) return;
  if (picture instanceof ImageBitmap) picture.close();
  else empty(picture);
}

/** Frees the unpacked picture of a drawing, and its smaller copies. The compressed pixels stay in memory. */
export function forget(packed: PackedBitmap): void {
  const shown = pictures.get(packed);
  if (!shown) return;
  pictures.delete(packed);
  parts.get(packed)?.free();
  free(shown);
}

/** Keeps an unpacked picture in memory, and frees the one that it replaces. */
export function storePicture({ packed, isWhole }: PictureRequest, picture: Picture): ShownPicture {
  const before = pictures.get(packed);
  const shown = { ...(before ?? NEVER_USED), picture, isWhole };
  pictures.set(packed, shown);
  if (before) free(before);
  App.emit("bitmap:unpacked");
  return shown;
}

/** Returns the picture of a compressed drawing. Unpacks it now if that is still necessary. */
export function pictureNow(rt: LayerRuntime, isWhole = false): Picture {
  const request = { packed: packedOf(rt)!, isWhole };
  const shown =
    unpackedPicture(request) ?? storePicture(request, unpackBitmap(request.packed, boxOf(request)));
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
