import { type Bitmap, penOf, safeBitmap } from "../../core/bitmap";
import type { Layer } from "../../core/records";
import { pictureSize } from "../../engine/film";
import { Media } from "../../engine/media/api";
import { failedAt } from "../../engine/media/damage";
import { redrawIfNeeded } from "../on-show";
import { singlePicture } from "./single-pictures";

declare module "../../core/records" {
  interface LayerRuntime {
    /** Picture of a freeze frame. */
    freezeCanvas?: Bitmap;
    /** Whether the picture of the freeze frame was captured. */
    freezeReady?(): boolean;
    freezeCapture?: FreezeCapture;
  }
}

/** Tells how far the capture of a freeze frame is. */
interface FreezeCapture {
  /** Resolves when the present try has ended; null if there is none. */
  running: Promise<void> | null;
  failures: number;
  /** The viewer doesn't try again before this time, which `performance.now()` tells. */
  retryAt: number;
}

/** Milliseconds before a failed capture is tried again. Each further failure doubles the time. */
const RETRY_DELAY_MS = 2000;

/** Copies a decoded picture and closes it. Returns null if there is no memory for the copy. */
function copyOf(picture: Awaited<ReturnType<typeof singlePicture>> & {}): Bitmap | null {
  try {
    const [width, height] = pictureSize(picture);
    const canvas = safeBitmap(width, height);
    penOf(canvas).drawImage(picture, 0, 0, width, height);
    return canvas;
  } catch {
    return null;
  } finally {
    picture.close();
  }
}

async function capture({ rt, name, data }: Layer, state: FreezeCapture): Promise<void> {
  const { freezeReady } = rt;
  const picture = await singlePicture(rt, String(data.mediaId), Math.max(0, Number(data.freezeAt) || 0));
  const canvas = picture && copyOf(picture);
  if (!canvas) {
    console.warn("Không lấy được khung hình dừng của", name);
    const delay = RETRY_DELAY_MS * 2 ** state.failures++;
    state.retryAt = performance.now() + delay;
    // The new frame needs the picture, which starts the next try.
    setTimeout(() => redrawIfNeeded(rt), delay);
    void failedAt(Media.get(data.mediaId)?.url ?? "");
    return;
  }
  // The layer may have got another file while the picture was being decoded.
  if (rt.freezeReady === freezeReady) rt.freezeCanvas = canvas;
  redrawIfNeeded(rt);
}

async function startCapture(layer: Layer): Promise<void> {
  const { rt } = layer;
  const state: FreezeCapture = (rt.freezeCapture ??= { running: null, failures: 0, retryAt: 0 });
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

/** Call this when the viewer lacks the picture of a freeze frame. After a failure, the picture is captured again. */
export function captureAgain(layer: Layer): void {
  const { freezeReady, freezeCapture } = layer.rt;
  if (freezeReady && !freezeCapture?.running && performance.now() >= (freezeCapture?.retryAt ?? 0))
    void startCapture(layer);
}

/** Resolves when the picture of a freeze frame was captured, or when that has failed once more. */
export async function whenFrozen(layer: Layer): Promise<void> {
  if (!layer.rt.freezeReady?.()) await startCapture(layer);
}
