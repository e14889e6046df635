import { App } from "./app";
import type { Bitmap } from "./bitmap";
import { canvasBytes } from "./memory";
import { type PackedBitmap, unpackBitmap } from "./packed-bitmap";

/** An object with a bitmap that belongs to the user's work: the runtime data (`rt`) of a drawing layer. */
export interface BitmapOwner {
  canvas?: Bitmap;
}

declare module "./events" {
  interface Events {
    /** The bitmap of a resting drawing, which was compressed to save memory, was unpacked and takes up memory again. */
    "bitmap:unpacked": undefined;
  }
}

/**
 * State of a resting drawing, whose bitmap was compressed to save memory. The owner still has the field `canvas`.
 * Reading this field ends the rest: the reader may paint on the bitmap, and the compressed pixels would then be
 * outdated.
 */
interface RestingState {
  /** Null while the pixels are still being compressed. `bitmap` is set then. */
  packed: PackedBitmap | null;
  /** The decompressed bitmap, while it is kept only for reading. */
  bitmap?: Bitmap;
  /**
   * The bitmap that was last decompressed for reading, while other code still uses it. The next reader gets the same
   * bitmap, so that a drawing never has two.
   */
  last?: WeakRef<Bitmap>;
  /** When the bitmap was last read, in milliseconds of `performance.now()`. */
  lastReadAt: number;
}

/** The states of all resting drawings. */
const restingStates = new WeakMap<BitmapOwner, RestingState>();

function bitmapOf(rest: RestingState): Bitmap {
  if (rest.bitmap) return rest.bitmap;
  rest.bitmap = rest.last?.deref() ?? unpackBitmap(rest.packed!);
  App.emit("bitmap:unpacked");
  return rest.bitmap;
}

/**
 * While a drawing is compressed, its field `canvas` is a getter that decompresses the drawing. Makes `canvas` a normal
 * field again.
 */
function setCanvas(owner: BitmapOwner, value: Bitmap | undefined): void {
  restingStates.delete(owner);
  Object.defineProperty(owner, "canvas", { value, writable: true, enumerable: true, configurable: true });
}

function endRest(owner: BitmapOwner, rest: RestingState): Bitmap {
  const bitmap = bitmapOf(rest);
  setCanvas(owner, bitmap);
  return bitmap;
}

function startRest(owner: BitmapOwner, rest: RestingState): void {
  restingStates.set(owner, rest);
  Object.defineProperty(owner, "canvas", {
    get: () => endRest(owner, rest),
    set: (value: Bitmap | undefined) => setCanvas(owner, value),
    enumerable: true,
    configurable: true,
  });
}

/**
 * Call this when the owner's pixels may have changed. If other code has painted on a bitmap that was only meant for
 * reading, or that was freed but is still in use, the compressed pixels are outdated. The bitmap then stays in memory.
 */
export function keepPainted(owner: BitmapOwner): void {
  const rest = restingStates.get(owner);
  if (rest?.bitmap ?? rest?.last?.deref()) endRest(owner, rest!);
}

/**
 * Replaces the owner's bitmap by compressed pixels. They are decompressed automatically as soon as other code needs the
 * bitmap.
 */
export const layToRest = (owner: BitmapOwner, packed: PackedBitmap): void =>
  startRest(owner, { packed, lastReadAt: Number.NEGATIVE_INFINITY });

/**
 * Compresses the owner's bitmap with the function `pack`, which returns null if that isn't possible. If other code asks
 * for the bitmap meanwhile, the bitmap stays in memory. Returns false only if the bitmap can't be compressed.
 *
 * Don't call this while the user is painting on the bitmap.
 */
export async function packAndRest(
  owner: BitmapOwner,
  pack: (bitmap: Bitmap) => Promise<PackedBitmap | null>,
): Promise<boolean> {
  const bitmap = owner.canvas!;
  const rest: RestingState = { packed: null, bitmap, lastReadAt: Number.NEGATIVE_INFINITY };
  startRest(owner, rest);
  const packed = await pack(bitmap).catch(() => null);
  if (restingStates.get(owner) !== rest) return true;
  rest.packed = packed;
  if (!packed) endRest(owner, rest);
  return packed !== null;
}

/**
 * Returns the owner's bitmap for reading. It must not be changed; for painting, use the field `canvas`. If the drawing
 * is compressed to save memory, its bitmap is decompressed only for a while. It needn't be compressed again afterwards.
 */
export function readBitmap(owner: BitmapOwner): Bitmap | undefined {
  const rest = restingStates.get(owner);
  if (!rest) return owner.canvas;
  rest.lastReadAt = performance.now();
  return bitmapOf(rest);
}

/** Lets the browser free a bitmap that was decompressed only for reading, as soon as no other code uses it. */
export function releaseBitmap(owner: BitmapOwner): void {
  const rest = restingStates.get(owner);
  if (!rest?.packed || !rest.bitmap) return;
  rest.last = new WeakRef(rest.bitmap);
  rest.bitmap = undefined;
}

/** If the bitmap of a drawing was compressed to save memory, returns the compressed pixels; otherwise null. */
export const packedOf = (owner: BitmapOwner): PackedBitmap | null => restingStates.get(owner)?.packed ?? null;

/** Returns the bitmap if it is in memory and not compressed. The caller may read the bitmap, but not paint on it. */
export function bitmapInMemory(owner: BitmapOwner): Bitmap | undefined {
  const rest = restingStates.get(owner);
  return rest ? rest.bitmap : owner.canvas;
}

/** Returns the size of the owner's bitmap, without decompressing the bitmap. */
export const bitmapSize = (owner: BitmapOwner): { width: number; height: number } | undefined =>
  packedOf(owner) ?? bitmapInMemory(owner);

/** Returns the memory that the owner's picture takes up now, in bytes. */
export function bitmapBytes(owner: BitmapOwner): number {
  const bitmap = bitmapInMemory(owner);
  return (bitmap ? canvasBytes(bitmap) : 0) + (packedOf(owner)?.bytes.length ?? 0);
}

/** Returns how many milliseconds ago the bitmap of a compressed drawing was last used. */
export const msSinceRead = (owner: BitmapOwner): number =>
  performance.now() - (restingStates.get(owner)?.lastReadAt ?? Number.NEGATIVE_INFINITY);
