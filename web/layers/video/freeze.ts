import { App } from "../../core/app";
import { type Bitmap, newBitmap, penOf } from "../../core/bitmap";
import type { Layer, LayerRuntime } from "../../core/records";
import { SEEK_OFFSET_SECONDS } from "../../engine/exact-picture";
import { openFilm, pictureSize } from "../../engine/film";
import { Media } from "../../engine/media/api";
import { failedAt } from "../../engine/media/damage";
import { isNeeded, redrawIfNeeded } from "../on-show";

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

/**
 * Number of freeze frames that are captured at the same time. Each one needs a decoder, and many decoders at once would
 * leave a slow computer without memory.
 */
const MAX_PARALLEL = 2;
/** Milliseconds before the first capture. Meanwhile, the viewer finds out which freeze frames are needed first. */
const START_DELAY_MS = 30;
/** Milliseconds before a failed capture is tried again. Each further failure doubles the time. */
const RETRY_DELAY_MS = 2000;

interface Order {
  rt: LayerRuntime;
  capture(): Promise<void>;
  done(): void;
}

const waiting: Order[] = [];
let running = 0;

async function captureWaiting(): Promise<void> {
  running++;
  await new Promise((resolve) => setTimeout(resolve, START_DELAY_MS));
  while (waiting.length) {
    const visible = waiting.findIndex(({ rt }) => isNeeded(rt));
    const [next] = waiting.splice(Math.max(0, visible), 1);
    await next!.capture();
    next!.done();
  }
  running--;
}

const inTurn = (rt: LayerRuntime, capture: () => Promise<void>): Promise<void> =>
  new Promise((done) => {
    waiting.push({ rt, capture, done });
    if (running < MAX_PARALLEL) void captureWaiting();
  });

App.on("media:released", () => {
  for (const { done } of waiting.splice(0)) done();
});

async function capture({ rt, data }: Layer, url: string): Promise<void> {
  const { freezeReady } = rt;
  const film = await openFilm(url);
  const at = Math.max(0, Number(data.freezeAt) || 0);
  const picture = await film.at(at + SEEK_OFFSET_SECONDS).finally(() => film.close());
  if (!picture) throw new Error("Phim không trả hình");
  // The layer may have got another file while the picture was being decoded.
  if (rt.freezeReady === freezeReady) {
    const [width, height] = pictureSize(picture);
    const canvas = newBitmap(width, height);
    penOf(canvas).drawImage(picture, 0, 0, width, height);
    rt.freezeCanvas = canvas;
  }
  picture.close();
}

async function tryCapture(layer: Layer, state: FreezeCapture): Promise<void> {
  const { rt, name, data } = layer;
  // Saving the project gives its media new addresses, so the address is read only now.
  const { url = "" } = Media.get(data.mediaId) ?? {};
  try {
    await capture(layer, url);
    redrawIfNeeded(rt);
  } catch (error) {
    console.warn("Không lấy được khung hình dừng của", name, error);
    const delay = RETRY_DELAY_MS * 2 ** state.failures++;
    state.retryAt = performance.now() + delay;
    // The new frame needs the picture, which starts the next try.
    setTimeout(() => redrawIfNeeded(rt), delay);
    void failedAt(url);
  }
}

async function startCapture(layer: Layer): Promise<void> {
  const { rt } = layer;
  const state: FreezeCapture = (rt.freezeCapture ??= { running: null, failures: 0, retryAt: 0 });
  state.running ??= inTurn(rt, () => tryCapture(layer, state));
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
