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
    /** A drawing that was compressed to save memory was decompressed, so it takes up memory again. */
    "bitmap:unpacked": undefined;
  }
}

/**
 * A drawing whose bitmap was compressed to save memory. Its owner still has the field `canvas`. Reading this field
 * decompresses the bitmap for good: the reader may paint on it, and the compressed pixels would then be outdated.
 */
interface CompressedDrawing {
  /** The compressed pixels; null while the bitmap is still being compressed. */
  packed: PackedBitmap | null;
  /** The uncompressed bitmap, if it is in memory: while it is being compressed, and later while other code reads it. */
  bitmap?: Bitmap;
  /**
   * The bitmap that was last decompressed for reading. Other code may still use it after `bitmap` was cleared. The next
   * reader then gets the same bitmap, so that a drawing never has two.
   */
  lastBitmap?: WeakRef<Bitmap>;
  /** When the bitmap was last read, in milliseconds of `performance.now()`. */
  lastReadAt: number;
}

/** All compressed drawings, by the object that owns the bitmap. */
const compressedDrawings = new WeakMap<BitmapOwner, CompressedDrawing>();

function bitmapOf(drawing: CompressedDrawing): Bitmap {
  if (drawing.bitmap) return drawing.bitmap;
  drawing.bitmap = drawing.lastBitmap?.deref() ?? unpackBitmap(drawing.packed!);
  App.emit("bitmap:unpacked");
  return drawing.bitmap;
}

/**
 * While a drawing is compressed, its field `canvas` is a getter that decompresses the drawing. Makes `canvas` a normal
 * field again.
 */
function setCanvas(owner: BitmapOwner, value: Bitmap | undefined): void {
  compressedDrawings.delete(owner);
  Object.defineProperty(owner, "canvas", { value, writable: true, enumerable: true, configurable: true });
}

function restoreBitmap(owner: BitmapOwner, drawing: CompressedDrawing): Bitmap {
  const bitmap = bitmapOf(drawing);
  setCanvas(owner, bitmap);
  return bitmap;
}

function replaceBitmap(owner: BitmapOwner, drawing: CompressedDrawing): void {
  compressedDrawings.set(owner, drawing);
  Object.defineProperty(owner, "canvas", {
    get: () => restoreBitmap(owner, drawing),
    set: (value: Bitmap | undefined) => setCanvas(owner, value),
    enumerable: true,
    configurable: true,
  });
}

/**
 * Call this when the pixels of a drawing may have changed. If the drawing was compressed but its bitmap is still in
 * memory, the bitmap may be newer than the compressed pixels. The bitmap then replaces them.
 */
export function keepPainted(owner: BitmapOwner): void {
  const drawing = compressedDrawings.get(owner);
  if (drawing?.bitmap ?? drawing?.lastBitmap?.deref()) restoreBitmap(owner, drawing!);
}

/**
 * Replaces the owner's bitmap by compressed pixels. They are decompressed automatically as soon as other code needs the
 * bitmap.
 */
export const layToRest = (owner: BitmapOwner, packed: PackedBitmap): void =>
  replaceBitmap(owner, { packed, lastReadAt: Number.NEGATIVE_INFINITY });

/**
 * Compresses the bitmap of a drawing (`owner`), and then keeps only the compressed pixels in memory. `pack` compresses
 * the bitmap, or returns null if that isn't possible. If other code asks for the bitmap meanwhile, the bitmap stays in
 * memory. Returns false only if the bitmap can't be compressed.
 *
 * Don't call this while the user is painting on the bitmap.
 */
export async function packAndRest(
  owner: BitmapOwner,
  pack: (bitmap: Bitmap) => Promise<PackedBitmap | null>,
): Promise<boolean> {
  const bitmap = owner.canvas!;
  const drawing: CompressedDrawing = { packed: null, bitmap, lastReadAt: Number.NEGATIVE_INFINITY };
  replaceBitmap(owner, drawing);
  const packed = await pack(bitmap).catch(() => null);
  if (compressedDrawings.get(owner) !== drawing) return true;
  drawing.packed = packed;
  if (!packed) restoreBitmap(owner, drawing);
  return packed !== null;
}

/**
 * Returns the owner's bitmap for reading. It must not be changed; for painting, use the field `canvas`. If the drawing
 * is compressed to save memory, its bitmap is decompressed only for a while. It needn't be compressed again afterwards.
 */
export function readBitmap(owner: BitmapOwner): Bitmap | undefined {
  const drawing = compressedDrawings.get(owner);
  if (!drawing) return owner.canvas;
  drawing.lastReadAt = performance.now();
  return bitmapOf(drawing);
}

/** Lets the browser free a bitmap that was decompressed only for reading, as soon as no other code uses it. */
export function releaseBitmap(owner: BitmapOwner): void {
  const drawing = compressedDrawings.get(owner);
  if (!drawing?.packed || !drawing.bitmap) return;
  drawing.lastBitmap = new WeakRef(drawing.bitmap);
  drawing.bitmap = undefined;
}

/** If the bitmap of a drawing was compressed to save memory, returns the compressed pixels; otherwise null. */
export const packedOf = (owner: BitmapOwner): PackedBitmap | null =>
  compressedDrawings.get(owner)?.packed ?? null;

/** Returns the bitmap if it is in memory and not compressed. The caller may read the bitmap, but not paint on it. */
export function bitmapInMemory(owner: BitmapOwner): Bitmap | undefined {
  const drawing = compressedDrawings.get(owner);
  return drawing ? drawing.bitmap : owner.canvas;
}

/** Returns the size of the owner's bitmap, without decompressing the bitmap. */
export const bitmapSize = (owner: BitmapOwner): { width: number; height: number } | undefined =>
  packedOf(owner) ?? bitmapInMemory(owner);

/** Returns how many bytes of memory a drawing takes up now, including its compressed pixels. */
export function bitmapBytes(owner: BitmapOwner): number {
  const bitmap = bitmapInMemory(owner);
  return (bitmap ? canvasBytes(bitmap) : 0) + (packedOf(owner)?.bytes.length ?? 0);
}

/** Returns how many milliseconds ago the bitmap of a compressed drawing was last used. */
export const msSinceRead = (owner: BitmapOwner): number =>
  performance.now() - (compressedDrawings.get(owner)?.lastReadAt ?? Number.NEGATIVE_INFINITY);
