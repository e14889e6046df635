import { App } from "../../../core/app";
import type { Bitmap } from "../../../core/bitmap";
import { memoryHolders } from "../../../core/memory";
import type { LayerRuntime } from "../../../core/records";
import {
  bitmapInMemory,
  keepPainted,
  msSinceRead,
  packAndRest,
  packedOf,
  prepareBitmap,
  releaseBitmap,
} from "../../../core/resting";
import { Engine } from "../../../engine/playback/api";
import { commitWorks, History } from "../../../model/history/api";
import { Project } from "../../../model/project/api";
import { paintChanged } from "../paint";
import { packCopy, unpackContent } from "./converter";
import { type ExpectedDrawing, expectedDrawings } from "./order";
import { bitmapLimit, bytesOf, hasRoomForAll } from "./room";

/**
 * Milliseconds after its last use in which a bitmap isn't freed. An export or a thumbnail may show drawings that aren't
 * visible in the viewer, and needs them again for its next frame.
 */
const IN_USE_MS = 1000;
/** Drawings that are needed within this time get their bitmaps even if there is hardly any room. */
const SOON_SECONDS = 0.5;
/** Number of drawings that are prepared before the program checks again which ones are needed next. */
const PREPARED_AT_ONCE = 6;
/** Milliseconds between an event and the check of the memory. */
const DELAY_MS = { playing: 100, paused: 400 };

/** Milliseconds until a bitmap that couldn't be compressed is tried again. It may have changed since. */
const RETRY_MS = 60_000;

/** Times of the last failed attempts to compress a bitmap, in milliseconds. */
const failures = new WeakMap<Bitmap, number>();

/** Whether the user is painting or dragging. Converting drawings could make the stroke stutter. */
const isHandBusy = (): boolean =>
  History.open > 0 || Boolean(commitWorks.first((work) => work.isUnderWay?.()));

/** Whether the drawing has a bitmap that can be compressed now. */
function canRest(rt: LayerRuntime): boolean {
  const bitmap = packedOf(rt) ? undefined : bitmapInMemory(rt);
  if (!bitmap?.width || !bitmap.height || rt.loading || rt.settled || (rt.stroke && !rt.stroke.done))
    return false;
  return performance.now() - (failures.get(bitmap) ?? Number.NEGATIVE_INFINITY) > RETRY_MS;
}

function release(rt: LayerRuntime): void {
  // Also free the smaller copies for drawing.
  paintChanged(bitmapInMemory(rt));
  releaseBitmap(rt);
}

interface Plan {
  /** Resting drawings that should get their bitmaps before they are needed, in this order. */
  toPrepare: ExpectedDrawing[];
  /** Whether bitmaps are kept only because they were used a moment ago. */
  isAnyInUse: boolean;
  /** Drawings whose bitmaps aren't needed soon, beginning with the last. */
  dispensable: LayerRuntime[];
}

/** Chooses the drawings that should have a bitmap: those that are needed next, as many as fit into `limit` bytes. */
function planFor(drawings: readonly ExpectedDrawing[], limit: number): Plan {
  // An empty drawing is drawn without a bitmap.
  const isEmpty = ([rt]: ExpectedDrawing) => packedOf(rt)?.box === null;
  const painted = drawings.filter((drawing) => !isEmpty(drawing));
  const inUse = new Set(painted.filter(([rt, seconds]) => !seconds || msSinceRead(rt) <= IN_USE_MS));
  let bytes = [...inUse].reduce((sum, [rt]) => sum + bytesOf(rt), 0);
  const plan: Plan = {
    toPrepare: [],
    isAnyInUse: [...inUse].some(([, seconds]) => seconds > 0),
    dispensable: drawings.filter(isEmpty).map(([rt]) => rt),
  };
  for (const drawing of painted) {
    const [rt] = drawing;
    if (inUse.has(drawing)) continue;
    bytes += bytesOf(rt);
    if (bytes > limit) plan.dispensable.unshift(rt);
    else if (!bitmapInMemory(rt)) plan.toPrepare.push(drawing);
  }
  return plan;
}

/**
 * Frees dispensable bitmaps until all bitmaps together need at most `limit` bytes. Returns whether they still need
 * more.
 */
function makeRoom(drawings: readonly ExpectedDrawing[], { dispensable }: Plan, limit: number): boolean {
  let bytes = drawings.reduce((sum, [rt]) => sum + (bitmapInMemory(rt) ? bytesOf(rt) : 0), 0);
  for (const rt of dispensable) {
    if (bytes <= limit) break;
    if (!packedOf(rt) || !bitmapInMemory(rt)) continue;
    bytes -= bytesOf(rt);
    release(rt);
  }
  return bytes > limit;
}

async function compress(rt: LayerRuntime): Promise<void> {
  const bitmap = bitmapInMemory(rt)!;
  if (!(await packAndRest(rt, packCopy))) failures.set(bitmap, performance.now());
}

async function prepare(drawings: readonly ExpectedDrawing[]): Promise<void> {
  for (const [rt] of drawings) {
    const packed = packedOf(rt);
    const content = packed && !bitmapInMemory(rt) && (await unpackContent(packed));
    if (content) prepareBitmap(rt, packed, content);
  }
}

let isConverting = false;
let isPlanned = false;

/**
 * Frees memory, and prepares drawings that will be visible soon. Converts only one drawing at a time, so that the
 * program stays fluid.
 */
async function tidy(limit = bitmapLimit()): Promise<void> {
  // While paused, also look at deleted drawings, which undo can restore.
  if (Engine.playing && hasRoomForAll(limit)) return;
  const drawings = expectedDrawings();
  const plan = planFor(drawings, limit);
  const isFull = makeRoom(drawings, plan, limit);
  // Some bitmaps can be freed a little later, when they are no longer in use.
  if ((isFull && plan.isAnyInUse) || isHandBusy()) tidySoon();
  if (isConverting || isHandBusy()) return;
  const toCompress = isFull ? plan.dispensable.find(canRest) : undefined;
  const isUrgent = ([, seconds]: ExpectedDrawing) => seconds < SOON_SECONDS;
  const toPrepare = (isFull ? plan.toPrepare.filter(isUrgent) : plan.toPrepare).slice(0, PREPARED_AT_ONCE);
  if (!toCompress && !toPrepare.length) return;
  isConverting = true;
  try {
    await prepare(toPrepare);
    // Meanwhile, the user may have begun to paint on this drawing.
    if (toCompress && canRest(toCompress) && !isHandBusy()) await compress(toCompress);
  } catch (error) {
    console.warn("Không chuyển đổi được hình của lớp vẽ", error);
    return;
  } finally {
    isConverting = false;
  }
  void tidy(limit);
}

function tidySoon(): void {
  if (isPlanned) return;
  isPlanned = true;
  const work = () => {
    isPlanned = false;
    void tidy();
  };
  setTimeout(work, Engine.playing ? DELAY_MS.playing : DELAY_MS.paused);
}

App.on("layer:pixels", ({ id }) => {
  for (const { id: other, rt } of Project.allLayers()) if (other === id) keepPainted(rt);
});

for (const event of ["bitmap:unpacked", "layer:pixels", "project:changed", "time:changed"] as const) {
  App.on(event, tidySoon);
}

memoryHolders.add({
  id: "resting-drawings",
  kind: "drawing",
  // The memory overview counts the drawing of each layer.
  bytes: () => 0,
  free: () => void tidy(0),
});
