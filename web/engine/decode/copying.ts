import type { CopyAnswer, CopyOrder } from "./copy-worker";
import CopyWorker from "./copy-worker?worker&inline";

const WORKERS = 2;
/** New memory for each picture costs more than the copy: it goes to and fro between page and workers. */
const MOST_SPARE = 8;
/** Milliseconds after the last picture in which the next one may still come. */
const IDLE = 5000;

const workers: Worker[] = [];
const orders = new Map<number, (pixels: ArrayBuffer | null) => void>();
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

/** Copies a picture out of the decoder's memory, away from the page. The frame is closed. */
export function copyPixels(frame: VideoFrame): Promise<ArrayBuffer | null> {
  clearTimeout(idle);
  idle = setTimeout(end, IDLE);
  const id = count++;
  const buffer = spare.pop();
  const order: CopyOrder = buffer ? { id, frame, buffer } : { id, frame };
  return new Promise((resolve) => {
    orders.set(id, resolve);
    workerFor(id).postMessage(order, buffer ? [frame, buffer] : [frame]);
  });
}

/** The picture's memory serves another one. */
export function giveBack(pixels: ArrayBuffer): void {
  if (spare.length < MOST_SPARE) spare.push(pixels);
}
