import { App } from "../../../core/app";
import { frameNumber } from "../../../core/memory";
import type { PackedBitmap } from "../../../core/packed-bitmap";
import type { Layer } from "../../../core/records";
import { bitmapInMemory, packedOf } from "../../../core/resting";
import { Engine } from "../../../engine/playback/api";
import { drawStages, Renderer } from "../../../engine/renderer/api";
import { isForViewer } from "../../../engine/renderer/missing";
import { MAX_WORKERS, unpackPicture } from "./converter";
import { bytesOfWish, hold, isThere, pictureNow, type Wish } from "./pictures";

/**
 * Bytes of pictures that are unpacked at once for a frame of the viewer. While the user steps through a cartoon, each
 * frame is then complete. If a frame needs more, the other drawings follow as soon as workers have unpacked them.
 */
const MAX_BYTES_AT_ONCE = 16 * 1_048_576;
/**
 * While drawings are missing, the viewer waits this many milliseconds before it shows a part of them. On slow computers,
 * more frames would delay the last drawings.
 */
const REDRAW_MS = 400;

/** Pictures that the viewer's last frame lacked. */
const awaited = new Map<PackedBitmap, Wish>();
/** Pictures that will be needed soon, in this order. */
let expected: readonly Wish[] = [];
const underWay = new Set<PackedBitmap>();
/** Drawings that the workers couldn't unpack. */
const failed = new WeakSet<PackedBitmap>();

/** When the last frame was drawn, in milliseconds. */
let drawnAt = Number.NEGATIVE_INFINITY;

/** Stops waiting for the pictures that are there now, or can't be unpacked, and asks for a frame that shows them. */
function noteArrivals(): void {
  const arrived = [...awaited.values()].filter((wish) => isThere(wish) || failed.has(wish.packed));
  for (const { packed } of arrived) awaited.delete(packed);
  if (!arrived.length) return;
  if (!awaited.size || performance.now() - drawnAt > REDRAW_MS) Renderer.request();
}

// Workers aren't the only ones to unpack drawings: a click on the picture or a tool may need one at once.
App.on("bitmap:unpacked", noteArrivals);

const isOpen = (wish: Wish): boolean =>
  !isThere(wish) && !underWay.has(wish.packed) && !failed.has(wish.packed);

async function wake(wish: Wish): Promise<void> {
  const { packed } = wish;
  underWay.add(packed);
  try {
    const picture = await unpackPicture(wish);
    if (isThere(wish)) picture.close();
    else hold(wish, picture);
  } catch (error) {
    console.warn("Không chuyển đổi được hình của lớp vẽ", error);
    failed.add(packed);
    noteArrivals();
  }
  underWay.delete(packed);
  wakeNext();
}

/** Gives each worker the next drawing. Drawings that aren't wanted any more are left out. */
function wakeNext(): void {
  while (underWay.size < MAX_WORKERS) {
    const next = [...awaited.values()].find(isOpen) ?? expected.find(isOpen);
    if (!next) return;
    void wake(next);
  }
}

/** Unpacks these pictures one after the other, and forgets the ones that were expected before. */
export function expectPictures(wishes: readonly Wish[]): void {
  expected = wishes;
  wakeNext();
}

/** Whether the playhead has jumped during playback, and the drawings at its new place aren't complete yet. */
let isArriving = false;
App.on("time:seek", () => {
  isArriving = true;
});
App.on("frame:rendered", () => {
  drawnAt = performance.now();
  if (!awaited.size) isArriving = false;
});
// The next frame tells what it lacks. Drawings at places that the playhead has left aren't unpacked.
App.on("time:changed", () => awaited.clear());

let atOnce = { frame: 0, bytes: 0 };

/** Unpacks the picture now, unless the frame would take too long. */
function isUnpackedNow(layer: Layer, wish: Wish): boolean {
  if (awaited.has(wish.packed)) return false;
  const frame = frameNumber();
  const bytes = bytesOfWish(wish) + (atOnce.frame === frame ? atOnce.bytes : 0);
  if (bytes > MAX_BYTES_AT_ONCE) return false;
  atOnce = { frame, bytes };
  pictureNow(layer.rt, wish.isWhole);
  return true;
}

/** Returns the picture that must be unpacked before the viewer can draw the layer. */
function lackedBy(layer: Layer): Wish | null {
  const packed = layer.type === "drawing" && isForViewer() ? packedOf(layer.rt) : null;
  if (!packed || failed.has(packed) || bitmapInMemory(layer.rt)) return null;
  const wish = { packed, isWhole: Renderer.isHooked(layer) };
  return isThere(wish) ? null : wish;
}

// After a jump to a scene of many drawings, the viewer shows them as they come. A cut during playback shows the whole
// scene at once.
drawStages.add({
  id: "resting-drawings",
  order: 15,
  needed: ({ layer }) => (!Engine.playing || isArriving) && lackedBy(layer) !== null,
  run(ctx, { layer }, next) {
    const wish = lackedBy(layer)!;
    if (isUnpackedNow(layer, wish)) {
      next(ctx);
      return;
    }
    awaited.set(wish.packed, wish);
    Renderer.reportMissing("part", layer);
    wakeNext();
  },
});
