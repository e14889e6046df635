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
  releaseBitmap,
} from "../../../core/resting";
import { Engine } from "../../../engine/playback/api";
import { Renderer } from "../../../engine/renderer/api";
import { isEditing } from "../../../model/history/api";
import { Project } from "../../../model/project/api";
import { type ExpectedLayer, expectedDrawings } from "../../expected";
import { paintChanged } from "../paint";
import { packCopy } from "./converter";
import {
  forget,
  isInLastFrame,
  isUnpacked,
  msSinceUse,
  type PictureRequest,
  picturesInMemory,
} from "./pictures";
import { bitmapLimit, bytesOf, hasRoomForAll, usedBytes } from "./room";
import { expectPictures } from "./waking";

/**
 * Before a cut, the drawings of the next scene are prepared: those that become visible at the cut or at most this many
 * seconds later. This happens even if there is hardly any free memory, because the picture would otherwise stand still
 * at the cut.
 */
const SCENE_SECONDS = 0.5;
/**
 * A drawing isn't freed until this many milliseconds after its last use. An export or a thumbnail may show drawings
 * that aren't visible in the viewer, and needs them again for its next frame.
 */
const IN_USE_MS = 1000;
/**
 * Drawings that become visible shortly after the next cut are only prepared as long as all together need at most this
 * many times the memory limit. In a cartoon with a new drawing in each frame, they could otherwise need gigabytes.
 */
const MAX_EXCESS = 2;
/**
 * Drawings become visible together if their times differ by less than this many seconds, since times may have rounding
 * errors.
 */
const TOGETHER_SECONDS = 0.001;
/**
 * Milliseconds between a change, for example of the time, and the call of `tidy`, which compresses and decompresses
 * drawings.
 */
const DELAY_MS = { playing: 100, paused: 400 };

/** Milliseconds until a bitmap is tried again if there was no memory for compressing it. */
const RETRY_MS = 60_000;

/** Bitmaps that can't be compressed, such as photos. They are tried again after they have changed. */
const incompressible = new WeakSet<Bitmap>();

/** Whether the drawing has a bitmap that can be compressed now. */
function canBeCompressed(rt: LayerRuntime): boolean {
  const bitmap = packedOf(rt) ? undefined : bitmapInMemory(rt);
  if (!bitmap?.width || !bitmap.height || rt.loading || rt.settled || (rt.stroke && !rt.stroke.done))
    return false;
  return !incompressible.has(bitmap);
}

interface Plan {
  /** Drawings that must be in memory: those that are visible now, in the next scene, or were used a moment ago. */
  required: ExpectedLayer[];
  /** Drawings that are needed later, as many as there is room for. */
  later: ExpectedLayer[];
  /** Drawings that may be freed. The one that becomes visible last comes first. */
  unneeded: LayerRuntime[];
  /** Whether some drawings stay in memory only because they were used a moment ago. */
  isAnyInUse: boolean;
}

/**
 * Whether the drawing was drawn or read a moment ago, for example by an export. It is probably needed again for the
 * next frame.
 */
function wasJustUsed(rt: LayerRuntime): boolean {
  const packed = packedOf(rt);
  return Math.min(msSinceRead(rt), packed ? msSinceUse(packed) : Number.POSITIVE_INFINITY) <= IN_USE_MS;
}

function isInUse(rt: LayerRuntime): boolean {
  const packed = packedOf(rt);
  return wasJustUsed(rt) || (packed !== null && isInLastFrame(packed));
}

/**
 * The next scene consists of the drawings that become visible at the next cut or shortly after it. Returns in how many
 * seconds all of them will be visible. `painted` contains the drawings in the order in which they become visible.
 *
 * `limit`: bytes that all bitmaps may use. If the drawings need more than `MAX_EXCESS` times as many, the scene ends
 * earlier.
 */
function secondsOfScene(painted: readonly ExpectedLayer[], limit: number): number {
  const nextCut = painted.find(({ seconds }) => seconds > 0)?.seconds ?? 0;
  if (!limit || !Number.isFinite(nextCut)) return 0;
  let last = nextCut + TOGETHER_SECONDS;
  let bytes = 0;
  for (const { rt, seconds } of painted) {
    bytes += bytesOf(rt);
    if (seconds <= last) continue;
    if (seconds > nextCut + SCENE_SECONDS || bytes > MAX_EXCESS * limit) break;
    last = seconds;
  }
  return last;
}

/**
 * Chooses the drawings that should be in memory: those that will be visible soonest, as many as fit into `limit`
 * bytes.
 */
function planFor(drawings: readonly ExpectedLayer[], limit: number): Plan {
  // An empty drawing is drawn without a bitmap.
  const isEmpty = ({ rt }: ExpectedLayer) => packedOf(rt)?.box === null;
  const painted = drawings.filter((drawing) => !isEmpty(drawing));
  const requiredSeconds = secondsOfScene(painted, limit);
  const required = painted.filter(({ rt, seconds }) => seconds <= requiredSeconds || isInUse(rt));
  const plan: Plan = {
    required,
    later: [],
    unneeded: drawings.filter(isEmpty).map(({ rt }) => rt),
    isAnyInUse: required.some(({ rt, seconds }) => seconds > requiredSeconds && wasJustUsed(rt)),
  };
  const requiredSet = new Set(required);
  let bytes = required.reduce((sum, { rt }) => sum + bytesOf(rt), 0);
  for (const drawing of painted) {
    if (requiredSet.has(drawing)) continue;
    bytes += bytesOf(drawing.rt);
    if (bytes > limit) plan.unneeded.unshift(drawing.rt);
    else plan.later.push(drawing);
  }
  return plan;
}

/**
 * Frees the pictures of drawings that no longer exist, and outdated pictures of drawings that the user has changed.
 * Returns whether some of these pictures stay for now, because they were used a moment ago.
 */
function forgetOutdated(drawings: readonly ExpectedLayer[]): boolean {
  const currentPictures = new Set(drawings.map(({ rt }) => packedOf(rt)));
  const outdated = picturesInMemory().filter((packed) => !currentPictures.has(packed));
  const unused = outdated.filter((packed) => msSinceUse(packed) > IN_USE_MS);
  for (const packed of unused) forget(packed);
  return unused.length < outdated.length;
}

/**
 * Frees unneeded drawings until all drawings together use at most `limit` bytes. Returns whether the drawings still use
 * more than that after all unneeded ones were freed.
 */
function makeRoom(drawings: readonly ExpectedLayer[], plan: Plan, limit: number): boolean {
  // Copies of a drawing share one picture, so don't free a picture that another copy needs.
  const needed = new Set([...plan.required, ...plan.later].map(({ rt }) => packedOf(rt)));
  let bytes = drawings.reduce((sum, { rt }) => sum + usedBytes(rt), 0);
  for (const rt of plan.unneeded) {
    if (bytes <= limit) break;
    const packed = packedOf(rt);
    if (!packed || !usedBytes(rt)) continue;
    const before = usedBytes(rt);
    // This call also frees the smaller copies of the bitmap, which are made for drawing it at a reduced size.
    paintChanged(bitmapInMemory(rt));
    releaseBitmap(rt);
    if (!needed.has(packed)) forget(packed);
    bytes -= before - usedBytes(rt);
  }
  return bytes > limit;
}

function requestFor({ rt, layer }: ExpectedLayer): PictureRequest | null {
  const packed = bitmapInMemory(rt) ? null : packedOf(rt);
  const request = packed && { packed, isWhole: Boolean(layer && Renderer.isHooked(layer)) };
  return request && !isUnpacked(request) ? request : null;
}

async function pack(bitmap: Bitmap): ReturnType<typeof packCopy> {
  try {
    return await packCopy(bitmap);
  } catch (error) {
    console.warn("Không chuyển đổi được hình của lớp vẽ", error);
    setTimeout(() => incompressible.delete(bitmap), RETRY_MS);
    return null;
  }
}

let isPacking = false;

/**
 * Compresses a drawing to free memory. Then calls `tidy`, which compresses the next one if the drawings still need
 * more than `limit` bytes.
 */
async function compress(rt: LayerRuntime, limit: number): Promise<void> {
  const bitmap = bitmapInMemory(rt)!;
  isPacking = true;
  if (!(await packAndRest(rt, pack))) incompressible.add(bitmap);
  isPacking = false;
  tidy(limit);
}

let isPlanned = false;

/** Frees memory, and prepares drawings that will be visible soon. */
function tidy(limit = bitmapLimit()): void {
  // During playback, nothing needs to be freed if all drawings fit into memory. While paused, memory is freed in any
  // case, because deleted drawings, which undo can restore, may take up memory too.
  if (Engine.playing && hasRoomForAll(limit)) return;
  const drawings = expectedDrawings();
  const plan = planFor(drawings, limit);
  const isAnyOutdated = forgetOutdated(drawings);
  const isMemoryFull = makeRoom(drawings, plan, limit);
  // While the user paints, wait: compressing and unpacking drawings could make the stroke stutter.
  const isWaiting = isEditing() && !Engine.playing;
  // Check again soon if drawings can't be freed yet because they were used a moment ago, or if the user is painting.
  if (isAnyOutdated || (isMemoryFull && plan.isAnyInUse) || isWaiting) tidySoon();
  const wanted = isMemoryFull ? plan.required : [...plan.required, ...plan.later];
  expectPictures(isWaiting ? [] : wanted.flatMap((drawing) => requestFor(drawing) ?? []));
  // Don't compress bitmaps during playback, which would become slower. Playback creates no bitmaps that would have to
  // be compressed.
  if (!isMemoryFull || isPacking || isWaiting || Engine.playing) return;
  const next = plan.unneeded.find(canBeCompressed);
  if (next) void compress(next, limit);
}

function tidySoon(): void {
  if (isPlanned) return;
  isPlanned = true;
  const work = () => {
    isPlanned = false;
    tidy();
  };
  setTimeout(work, Engine.playing ? DELAY_MS.playing : DELAY_MS.paused);
}

function changed(layerId: string): void {
  for (const { id, rt } of Project.allLayers()) {
    if (id !== layerId) continue;
    keepPainted(rt);
    const bitmap = bitmapInMemory(rt);
    if (bitmap) incompressible.delete(bitmap);
  }
}

App.on("layer:pixels", ({ id }) => changed(id));

for (const event of ["bitmap:unpacked", "layer:pixels", "project:changed", "time:changed"] as const) {
  App.on(event, tidySoon);
}

// When playback starts, call `tidy` without a delay. It also prepares the drawings of the next scene, which may begin
// in a moment.
App.on("play:state", ({ playing }) => playing && tidy());

memoryHolders.add({
  id: "resting-drawings",
  kind: "drawing",
  // The memory overview already counts each layer's drawing, so return 0 here.
  bytes: () => 0,
  free: () => tidy(0),
});
