import type { FitOrder } from "./fit-worker";
import FitWorker from "./fit-worker?worker&inline";
import type { Size } from "./geometry";

/** The worker is closed when there was no frame to scale for this many milliseconds. */
const IDLE_TIMEOUT_MS = 5000;

/**
 * Scales frames in a worker, because scaling would block the page. While one frame is scaled, only the newest of the
 * other frames waits, and older ones are dropped. So a slow computer records fewer frames, but none of them late.
 */
export class FrameFitter {
  #worker: Worker | null = null;
  #isBusy = false;
  #waiting: VideoFrame | null = null;
  #idleTimer: ReturnType<typeof setTimeout> | undefined;

  /** `done` gets the scaled frames. */
  constructor(
    private readonly size: Size,
    private readonly done: (frame: VideoFrame) => void,
  ) {}

  /** Scales a frame and passes the result to `done`. The given frame is closed. */
  fit(frame: VideoFrame): void {
    if (this.#isBusy) {
      this.#waiting?.close();
      this.#waiting = frame;
      return;
    }
    this.#isBusy = true;
    clearTimeout(this.#idleTimer);
    this.#worker ??= this.#start();
    this.#worker.postMessage({ frame, size: this.size } satisfies FitOrder, [frame]);
  }

  #start(): Worker {
    const worker = new FitWorker();
    worker.onmessage = ({ data }: MessageEvent<VideoFrame | null>) => this.#goOn(data);
    worker.onerror = () => this.#goOn(null);
    return worker;
  }

  #goOn(fitted: VideoFrame | null): void {
    if (fitted) this.done(fitted);
    this.#isBusy = false;
    const next = this.#waiting;
    this.#waiting = null;
    if (next) this.fit(next);
    else this.#idleTimer = setTimeout(() => this.#close(), IDLE_TIMEOUT_MS);
  }

  #close(): void {
    this.#worker?.terminate();
    this.#worker = null;
  }
}
