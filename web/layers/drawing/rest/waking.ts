import { App } from "../../../core/app";
import { frameNumber } from "../../../core/memory";
import type { PackedBitmap } from "../../../core/packed-bitmap";
import type { Layer } from "../../../core/records";
import { bitmapInMemory, packedOf } from "../../../core/resting";
import { Engine } from "../../../engine/playback/api";
import { drawStages, Renderer } from "../../../engine/renderer/api";
import { isForViewer } from "../../../engine/renderer/missing";
import { MAX_WORKERS, unpackPicture } from "./converter";
import { bytesOfRequest, isUnpacked, type PictureRequest, pictureNow, storePicture } from "./pictures";

/**
 * Unused drawings are compressed, and must be decompressed before they can be shown. For each frame of the viewer, the
 * page itself decompresses up to this many bytes, so that each frame is complete while the user steps through a
 * cartoon. Workers decompress all other drawings, which then appear a little later.
 */
const MAX_BYTES_AT_ONCE = 16 * 1_048_576;
/**
 * While workers decompress the drawings of a frame, the viewer already shows those that are ready. It draws at most one
 * such frame in this many milliseconds: on slow computers, more frames would delay the last drawings.
 */
const REDRAW_MS = 400;

/** Pictures that the viewer's last frame lacked. */
const awaited = new Map<PackedBitmap, PictureRequest>();
/** Pictures that will be needed soon, in this order. */
let expected: readonly PictureRequest[] = [];
const underWay = new Set<PackedBitmap>();
/** Drawings that the workers couldn't decompress. */
const failed = new WeakSet<PackedBitmap>();

/** When the last frame was drawn, in milliseconds. */
let drawnAt = Number.NEGATIVE_INFINITY;

/**
 * Removes pictures from `awaited` as soon as they are unpacked, or if they can't be unpacked. Then requests a new
 * frame.
 */
function noteArrivals(): void {
  const arrived = [...awaited.values()].filter(
    (request) => isUnpacked(request) || failed.has(request.packed),
  );
  for (const { packed } of arrived) awaited.delete(packed);
  if (!arrived.length) return;
  if (!awaited.size || performance.now() - drawnAt > REDRAW_MS) Renderer.request();
}

// Workers unpack most pictures, but the page itself unpacks some, for example if the user clicks on a drawing. The
// viewer may be waiting for any of them.
App.on("bitmap:unpacked", noteArrivals);

const mustBeUnpacked = (request: PictureRequest): boolean =>
  !isUnpacked(request) && !underWay.has(request.packed) && !failed.has(request.packed);

async function unpackInWorker(request: PictureRequest): Promise<void> {
  const { packed } = request;
  underWay.add(packed);
  try {
    const picture = await unpackPicture(request);
    if (isUnpacked(request)) picture.close();
    else storePicture(request, picture);
  } catch (error) {
    console.warn("Không chuyển đổi được hình của lớp vẽ", error);
    failed.add(packed);
    noteArrivals();
  }
  underWay.delete(packed);
  unpackNext();
}

/**
 * Gives each free worker a picture to unpack: first those that the last frame lacked, then those that will be needed
 * soon.
 */
function unpackNext(): void {
  while (underWay.size < MAX_WORKERS) {
    const next = [...awaited.values()].find(mustBeUnpacked) ?? expected.find(mustBeUnpacked);
    if (!next) return;
    void unpackInWorker(next);
  }
}

/**
 * Lets workers unpack the pictures that will be needed soon, in the order of `requests`. This list replaces that of
 * the previous call.
 */
export function expectPictures(requests: readonly PictureRequest[]): void {
  expected = requests;
  unpackNext();
}

/** Whether the playhead has jumped during playback, and the viewer can't show all drawings of the new time yet. */
let isArriving = false;
App.on("time:seek", () => {
  isArriving = true;
});
App.on("frame:rendered", () => {
  drawnAt = performance.now();
  if (!awaited.size) isArriving = false;
});
// When the playhead moves, forget which pictures the last frame lacked. While the next frame is drawn, the pictures
// that it lacks are added to `awaited`.
App.on("time:changed", () => awaited.clear());

/**
 * How many bytes of pictures the page itself has unpacked, without the workers, to draw the frame with the number
 * `frame`.
 */
let unpackedByPage = { frame: 0, bytes: 0 };

/**
 * Unpacks the picture at once, while the viewer draws a frame. Returns false without unpacking it if the viewer would
 * then need too long for this frame.
 */
function tryToUnpack(layer: Layer, request: PictureRequest): boolean {
  if (awaited.has(request.packed)) return false;
  const frame = frameNumber();
  const bytes = bytesOfRequest(request) + (unpackedByPage.frame === frame ? unpackedByPage.bytes : 0);
  if (bytes > MAX_BYTES_AT_ONCE) return false;
  unpackedByPage = { frame, bytes };
  pictureNow(layer.rt, request.isWhole);
  return true;
}

/** Returns the picture that must be unpacked before the viewer can draw the layer; null if none is missing. */
function missingPicture(layer: Layer): PictureRequest | null {
  const packed = layer.type === "drawing" && isForViewer() ? packedOf(layer.rt) : null;
  if (!packed || failed.has(packed) || bitmapInMemory(layer.rt)) return null;
  const request = { packed, isWhole: Renderer.isHooked(layer) };
  return isUnpacked(request) ? null : request;
}

// Drawings that aren't shown are kept compressed ("resting"), and must be unpacked before they can be drawn. After a
// jump to a scene of many drawings (`isArriving`), the viewer shows each one as soon as it is unpacked. At a cut during
// playback, it shows the whole scene at once.
drawStages.add({
  id: "resting-drawings",
  order: 15,
  needed: ({ layer }) => (!Engine.playing || isArriving) && missingPicture(layer) !== null,
  run(ctx, { layer }, next) {
    const request = missingPicture(layer)!;
    if (tryToUnpack(layer, request)) {
      next(ctx);
      return;
    }
    awaited.set(request.packed, request);
    Renderer.reportMissing("part", layer);
    unpackNext();
  },
});
