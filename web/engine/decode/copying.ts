import type { CopyAnswer, CopyOrder } from "./copy-worker";
import CopyWorker from "./copy-worker?worker&inline";
import { type Pixels, roomFor } from "./pixels";

const WORKERS = 2;
/** New memory for each picture costs more than the copy: it goes to and fro between page and workers. */
const MOST_SPARE = 8;
/** Milliseconds after the last picture in which the next one may still come. */
const IDLE = 5000;

const workers: Worker[] = [];
const orders = new Map<number, (pixels: Pixels | null) => void>();
const spare: ArrayBuffer[] = [];
let count = 0;
let idle: ReturnType<typeof setTimeout> | undefined;

function end(): void {
  for (const worker of workers.splice(0)) worker.terminate();
  spare.length = 0;
  // Nobody waits any more for what a worker did not answer in this time.
  orders.clear();
}

function workerFor(id: number): Worker {
  const at = id % WORKERS;
  if (!workers[at]) {
    workers[at] = new CopyWorker();
    workers[at].onmessage = ({ data }: MessageEvent<CopyAnswer>) => {
      orders.get(data.id)?.(data.pixels);
      orders.delete(data.id);
    };
  }
  return workers[at];
}

function memory(size: number): ArrayBuffer {
  const fitting = spare.findIndex(({ byteLength }) => byteLength === size);
  return fitting < 0 ? new ArrayBuffer(size) : spare.splice(fitting, 1)[0]!;
}

/** Copies a picture out of the decoder's memory, and makes it small, away from the page. The frame is closed. */
export function copyPixels(frame: VideoFrame, halvings: number): Promise<Pixels | null> {
  clearTimeout(idle);
  idle = setTimeout(end, IDLE);
  const id = count++;
  const { width, height } = frame.visibleRect!;
  const buffer = memory(roomFor(width, height));
  return new Promise((resolve) => {
    orders.set(id, resolve);
    const order: CopyOrder = { id, frame, halvings, buffer };
    workerFor(id).postMessage(order, [frame, buffer]);
  });
}

/** The picture's memory serves another one. */
export function giveBack({ data }: Pixels): void {
  spare.push(data);
  if (spare.length > MOST_SPARE) spare.shift();
}
