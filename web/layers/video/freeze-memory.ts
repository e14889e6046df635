import { App } from "../../core/app";
import { canvasBytes, memoryHolders, shareOfMemory } from "../../core/memory";
import type { LayerRuntime } from "../../core/records";
import { Engine } from "../../engine/playback/api";
import { Renderer } from "../../engine/renderer/api";
import { isEditing } from "../../model/history/api";
import { Project } from "../../model/project/api";
import { type ExpectedLayer, expectedLayers } from "../expected";
import { captureAgain } from "./freeze";
import { stored } from "./stored-picture";

/**
 * Share of the device's memory for the pictures of all freeze frames. If they need more, those that aren't visible soon
 * are moved to the disk.
 */
const PICTURE_SHARE = { computer: 1 / 20, tablet: 1 / 32 };
/**
 * Freeze frames become visible together if their times differ by less than this many seconds. The times may have
 * rounding errors.
 */
const TOGETHER_SECONDS = 0.001;
/**
 * During playback, pictures that become visible within `seconds` are read in advance, because a busy computer may need
 * long to read them. Together they may take `excess` times the memory that is allowed otherwise.
 */
const LOOK_AHEAD = { seconds: 2, excess: 2 };
/** After a change of the project or the time, `updatePictures` runs with this delay in milliseconds. */
const DELAY_MS = { playing: 100, paused: 400 };
/** Number of pictures that are read from the disk at the same time. More of them would delay the next one. */
const MAX_DECODERS = 2;
/** Milliseconds after which storing a picture is tried again if it has failed. */
const RETRY_MS = 60_000;

/** Whether the layer is a freeze frame. Only freeze frames have the function `freezeReady`. */
const isFrozen = (rt: LayerRuntime | undefined): boolean => Boolean(rt?.freezeReady);

const usedBytes = ({ freezeCanvas }: LayerRuntime): number => (freezeCanvas ? canvasBytes(freezeCanvas) : 0);

const bytesOf = (rt: LayerRuntime): number => usedBytes(rt) || (rt.freezeStored?.bytes ?? 0);

const isInUse = ({ freezeCapture }: LayerRuntime): boolean =>
  performance.now() < (freezeCapture?.neededUntil ?? 0);

/** Runtime data of deleted freeze frames, which undo can restore. */
const deletedFrames = new Set<LayerRuntime>();
const asNeverVisible = (rt: LayerRuntime): ExpectedLayer => ({ rt, seconds: Number.POSITIVE_INFINITY });
/**
 * Pictures that couldn't be stored on the disk. After a while they are removed from this set, so that the program tries
 * again.
 */
const failed = new WeakSet<ImageBitmap>();

interface Plan {
  /** Freeze frames that are visible now or soon and aren't in memory, the next one first. */
  missing: ExpectedLayer[];
  /** Freeze frames in memory that aren't needed soon. The one needed last comes first. */
  dispensable: ExpectedLayer[];
  /** Whether some pictures stay in memory only because an export or a thumbnail uses them. */
  isAnyInUse: boolean;
}

/**
 * Chooses which pictures should be in memory: those at the playhead, those at the next cut, and as many more as fit.
 */
function planFor(frames: readonly ExpectedLayer[], limit: number): Plan {
  const nextCut = frames.find(({ seconds }) => seconds > 0)?.seconds ?? 0;
  const dueSeconds = Number.isFinite(nextCut) ? nextCut + TOGETHER_SECONDS : 0;
  const roomFor = (seconds: number) =>
    Engine.playing && seconds <= LOOK_AHEAD.seconds ? LOOK_AHEAD.excess * limit : limit;
  const plan: Plan = { missing: [], dispensable: [], isAnyInUse: false };
  let bytes = 0;
  for (const frame of frames) {
    const { rt, seconds } = frame;
    bytes += bytesOf(rt);
    if (bytes <= roomFor(seconds) || seconds <= dueSeconds) {
      if (!rt.freezeCanvas && rt.freezeStored) plan.missing.push(frame);
    } else if (rt.freezeCanvas && isInUse(rt)) plan.isAnyInUse = true;
    else if (rt.freezeCanvas) plan.dispensable.unshift(frame);
  }
  return plan;
}

function release({ rt, layer }: ExpectedLayer): void {
  const { freezeCanvas } = rt;
  delete rt.freezeCanvas;
  deletedFrames.delete(rt);
  // An effect of the layer may still use the picture. Then don't close it: the browser frees it when nothing uses it.
  if (!layer || !Renderer.isHooked(layer)) freezeCanvas?.close();
}

let isStoring = false;

/**
 * Moves a picture to the disk. Then calls `updatePictures`, which moves the next one if pictures still take more than
 * `limit` bytes.
 */
async function moveToDisk(rt: LayerRuntime, limit: number): Promise<void> {
  const picture = rt.freezeCanvas!;
  isStoring = true;
  try {
    const copy = await stored(picture);
    if (rt.freezeCanvas === picture) rt.freezeStored = copy;
  } catch (error) {
    console.warn("Không lưu tạm được khung hình dừng", error);
    failed.add(picture);
    setTimeout(() => failed.delete(picture), RETRY_MS);
  }
  isStoring = false;
  updatePictures(limit);
}

/** Whether all pictures are in memory, and need at most `limit` bytes. */
function hasRoomForAll(limit: number): boolean {
  const frames = Project.allLayers().filter(({ rt }) => isFrozen(rt));
  const bytes = frames.reduce((sum, { rt }) => sum + bytesOf(rt), 0);
  return bytes <= limit && frames.every(({ rt }) => rt.freezeCanvas);
}

/** Whether a freeze frame has been captured. Until then, the layers needn't be searched for freeze frames. */
let isAnyCaptured = false;

/** Frees memory, and reads the pictures that will be visible soon. */
function updatePictures(limit = shareOfMemory(PICTURE_SHARE)): void {
  // Do nothing before the first freeze frame is captured, or if the pictures of all freeze frames fit into memory. But
  // while playback is paused, the pictures of deleted freeze frames are always moved to the disk, where undo finds
  // them.
  if (!isAnyCaptured || ((Engine.playing || !deletedFrames.size) && hasRoomForAll(limit))) return;
  const frames = expectedLayers(isFrozen);
  for (const { rt, layer } of frames) if (layer) deletedFrames.delete(rt);
  const { missing, dispensable, isAnyInUse } = planFor(frames, limit);
  if (isAnyInUse) updatePicturesSoon();
  const unwanted = [...[...deletedFrames].map(asNeverVisible), ...dispensable];
  for (const frame of unwanted) if (frame.rt.freezeStored) release(frame);
  for (const { layer } of missing.slice(0, MAX_DECODERS)) if (layer) captureAgain(layer);
  const next = unwanted.find(({ rt: { freezeCanvas } }) => freezeCanvas && !failed.has(freezeCanvas));
  if (!next || isStoring || Engine.playing) return;
  // Moving a large picture to the disk could make a brush stroke stutter, so wait until the stroke is finished.
  if (isEditing()) updatePicturesSoon();
  else void moveToDisk(next.rt, limit);
}

let isPlanned = false;

function updatePicturesSoon(): void {
  if (isPlanned) return;
  isPlanned = true;
  const work = () => {
    isPlanned = false;
    updatePictures();
  };
  setTimeout(work, Engine.playing ? DELAY_MS.playing : DELAY_MS.paused);
}

App.on("freeze:captured", () => {
  isAnyCaptured = true;
  // Playback may be waiting for the next picture, which `updatePictures` reads from the disk.
  if (Engine.playing) updatePictures();
  else updatePicturesSoon();
});

for (const event of ["project:changed", "time:changed"] as const) App.on(event, updatePicturesSoon);

// Right after playback starts, the next freeze frame may be needed, so read its picture at once.
App.on("play:state", ({ playing }) => playing && updatePictures());

App.on("layer:left", (rt) => {
  if (!rt.freezeCanvas) return;
  deletedFrames.add(rt);
  updatePicturesSoon();
});

// The pictures of deleted freeze frames are kept for undo. Undo can't restore layers of a closed project, so their
// pictures are freed now.
App.on("project:changed", ({ reset }) => {
  if (reset) for (const rt of [...deletedFrames]) release(asNeverVisible(rt));
});

memoryHolders.add({
  id: "freeze-frames",
  kind: "media",
  bytes: () => Project.allLayers().reduce((sum, { rt }) => sum + usedBytes(rt), 0),
  free: () => updatePictures(0),
});
