import { memoryHolders } from "../../core/memory";
import { noteStep } from "../../core/movement";
import type { CopyAnswer, CopyOrder } from "./copy-worker";
import CopyWorker from "./copy-worker?worker&inline";
import { bytesFor, type Pixels } from "./pixels";

const WORKERS = 2;
/**
 * Number of buffers that are kept for reuse. New memory for each picture would cost more than copying the picture, so
 * the buffers go back and forth between page and workers.
 */
const MAX_SPARE_BUFFERS = 8;
/**
 * The workers copy the pixels of video pictures. They are closed when there was no picture to copy for this many
 * milliseconds.
 */
const IDLE_TIMEOUT_MS = 5000;

const workers: Worker[] = [];
const pendingCopies = new Map<number, (pixels: Pixels | null) => void>();
const spareBuffers: ArrayBuffer[] = [];
let nextId = 0;
let idleTimer: ReturnType<typeof setTimeout> | undefined;

memoryHolders.add({
  id: "copied-frames",
  kind: "buffers",
  bytes: () => spareBuffers.reduce((sum, { byteLength }) => sum + byteLength, 0),
  free() {
    spareBuffers.length = 0;
  },
});

/**
 * Stops the workers that copy the pixels of video frames. Unfinished copies resolve to null, and their callers draw
 * the original video frame instead.
 */
function stopWorkers(): void {
  for (const worker of workers.splice(0)) worker.terminate();
  spareBuffers.length = 0;
  for (const answer of pendingCopies.values()) answer(null);
  pendingCopies.clear();
}

/**
 * Starts the idle timeout, unless a copy is pending. A slow computer may need longer than the timeout for one
 * picture, and the workers must not be stopped meanwhile.
 */
function startIdleTimeout(): void {
  clearTimeout(idleTimer);
  if (!pendingCopies.size) idleTimer = setTimeout(stopWorkers, IDLE_TIMEOUT_MS);
}

function startWorker(): Worker {
  const worker = new CopyWorker();
  worker.onmessage = ({ data: { id, pixels } }: MessageEvent<CopyAnswer>) => {
    pendingCopies.get(id)?.(pixels);
    pendingCopies.delete(id);
    noteStep();
    startIdleTimeout();
  };
  worker.onerror = (event) => {
    event.preventDefault();
    stopWorkers();
  };
  return worker;
}

function takeBuffer(size: number): ArrayBuffer {
  const fitting = spareBuffers.findIndex(({ byteLength }) => byteLength === size);
  return fitting < 0 ? new ArrayBuffer(size) : spareBuffers.splice(fitting, 1)[0]!;
}

/**
 * Copies a frame's pixels in a worker, and adds a reduced version. The frame is closed. Resolves to null if the
 * browser can't convert the frame.
 */
export function copyPixels(frame: VideoFrame, halvings: number): Promise<Pixels | null> {
  const id = nextId++;
  const { width, height } = frame.visibleRect!;
  const buffer = takeBuffer(bytesFor(width, height));
  const order: CopyOrder = { id, frame, halvings, buffer };
  return new Promise((resolve) => {
    const worker = (workers[id % WORKERS] ??= startWorker());
    worker.postMessage(order, [frame, buffer]);
    pendingCopies.set(id, resolve);
    clearTimeout(idleTimer);
  });
}

/** Makes the picture's buffer available for the next copy. The picture can't be used afterwards. */
export function recycle({ data }: Pixels): void {
  spareBuffers.push(data);
  if (spareBuffers.length > MAX_SPARE_BUFFERS) spareBuffers.shift();
  startIdleTimeout();
}
