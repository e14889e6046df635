import { App } from "../../core/app";
import { penOf, safeBitmap } from "../../core/bitmap";
import type { Layer, LayerRuntime } from "../../core/records";
import { pictureSize } from "../../engine/film";
import { Media } from "../../engine/media/api";
import { failedAt } from "../../engine/media/damage";
import { redrawIfNeeded } from "../on-show";
import { singlePicture } from "./single-pictures";
import type { StoredPicture } from "./stored-picture";

declare module "../../core/records" {
  interface LayerRuntime {
    /** Picture of a freeze frame, as long as it is in memory. */
    freezeCanvas?: ImageBitmap;
    /**
     * A copy of the freeze frame's picture on the disk. The picture is read from there after it was removed from
     * memory.
     */
    freezeStored?: StoredPicture;
    /** Whether the picture of the freeze frame is in memory. */
    freezeReady?(): boolean;
    freezeCapture?: FreezeCapture;
  }
}

declare module "../../core/events" {
  interface Events {
    /** Emitted when the picture of a freeze frame was loaded into memory. */
    "freeze:captured": undefined;
  }
}

/** State of reading the picture of a freeze frame from its film. */
interface FreezeCapture {
  /** Resolves when the film has been read, or reading it has failed; null if it isn't being read. */
  running: Promise<void> | null;
  failures: number;
  /** After a failure, the viewer doesn't try again before this time of `performance.now()`. */
  retryTime: number;
  /** The picture stays in memory until this time of `performance.now()`, because an export or a thumbnail needs it. */
  neededUntil?: number;
}

/** Milliseconds before a failed attempt is repeated. The time doubles with each further failure. */
const RETRY_DELAY_MS = 2000;

/**
 * Milliseconds for which a picture stays in memory after an export or a thumbnail has requested it. The frame is drawn
 * only when its other layers have loaded too.
 */
const MAX_WAIT_MS = 20_000;
/**
 * Milliseconds for which a picture stays in memory after it was drawn, because the next frame probably shows it too.
 */
const AFTER_USE_MS = 1000;

/** Copies a decoded picture and closes it. Returns null if there is no memory for the copy. */
function copyOf(picture: Awaited<ReturnType<typeof singlePicture>> & {}): ImageBitmap | null {
  try {
    const [width, height] = pictureSize(picture);
    const canvas = safeBitmap(width, height);
    penOf(canvas).drawImage(picture, 0, 0, width, height);
    return canvas.transferToImageBitmap();
  } catch {
    return null;
  } finally {
    picture.close();
  }
}

async function fromDisk({ freezeStored }: LayerRuntime): Promise<ImageBitmap | null> {
  return freezeStored ? createImageBitmap(freezeStored.file).catch(() => null) : null;
}

async function fromFilm({ rt, data }: Layer): Promise<ImageBitmap | null> {
  const picture = await singlePicture(rt, String(data.mediaId), Math.max(0, Number(data.freezeAt) || 0));
  return picture && copyOf(picture);
}

async function capture(layer: Layer, state: FreezeCapture): Promise<void> {
  const { rt, name, data } = layer;
  const { freezeReady } = rt;
  const picture = (await fromDisk(rt)) ?? (await fromFilm(layer));
  if (!picture) {
    console.warn("Không lấy được khung hình dừng của", name);
    const delay = RETRY_DELAY_MS * 2 ** state.failures++;
    state.retryTime = performance.now() + delay;
    // Drawing the frame again starts the next attempt to get the picture.
    setTimeout(() => redrawIfNeeded(rt), delay);
    void failedAt(Media.get(data.mediaId)?.url ?? "");
    return;
  }
  // The layer may have got another file while the picture was being decoded.
  if (rt.freezeReady === freezeReady) rt.freezeCanvas = picture;
  redrawIfNeeded(rt);
  App.emit("freeze:captured");
}

async function startCapture(layer: Layer): Promise<void> {
  const { rt } = layer;
  const state: FreezeCapture = (rt.freezeCapture ??= { running: null, failures: 0, retryTime: 0 });
  state.running ??= capture(layer, state).catch((error) => console.error("[Dừng hình]", error));
  await state.running;
  state.running = null;
}

/** Captures the single picture that a frozen clip shows. */
export function initFreeze(layer: Layer): void {
  const { rt } = layer;
  rt.freezeReady = () => Boolean(rt.freezeCanvas);
  delete rt.freezeCapture;
  void startCapture(layer);
}

/**
 * Reads the missing picture of a freeze frame again, from the disk or from the film. After a failure, does nothing for
 * a while.
 */
export function captureAgain(layer: Layer): void {
  const { freezeReady, freezeCapture } = layer.rt;
  if (freezeReady && !freezeCapture?.running && performance.now() >= (freezeCapture?.retryTime ?? 0))
    void startCapture(layer);
}

/** Reads the picture of a freeze frame if it isn't in memory yet. Also resolves if reading fails. */
export async function whenFrozen(layer: Layer): Promise<void> {
  const { rt } = layer;
  if (!rt.freezeReady?.()) await startCapture(layer);
  keepFor(rt, MAX_WAIT_MS);
}

function keepFor({ freezeCapture }: LayerRuntime, ms: number): void {
  if (freezeCapture) freezeCapture.neededUntil = performance.now() + ms;
}

/** Keeps the picture of a freeze frame in memory for a while. Call this when an export or a thumbnail draws it. */
export const noteUse = (rt: LayerRuntime): void => keepFor(rt, AFTER_USE_MS);
