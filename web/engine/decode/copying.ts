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

/** Whoever waits for a copy gets none, and draws the decoder's picture itself. */
function end(): void {
  for (const worker of workers.splice(0)) worker.terminate();
  spare.length = 0;
  for (const answer of orders.values()) answer(null);
  orders.clear();
}

/** A slow computer may take long for a picture: the time counts from the last answer. */
function endWhenIdle(): void {
  clearTimeout(idle);
  if (!orders.size) idle = setTimeout(end, IDLE);
}

function startWorker(): Worker {
  const worker = new CopyWorker();
  worker.onmessage = ({ data: { id, pixels } }: MessageEvent<CopyAnswer>) => {
    orders.get(id)?.(pixels);
    orders.delete(id);
    endWhenIdle();
  };
  worker.onerror = (event) => {
    event.preventDefault();
    end();
  };
  return worker;
}

function memory(size: number): ArrayBuffer {
  const fitting = spare.findIndex(({ byteLength }) => byteLength === size);
  return fitting < 0 ? new ArrayBuffer(size) : spare.splice(fitting, 1)[0]!;
}

/** Copies a picture out of the decoder's memory, and makes it small, away from the page. The frame is closed. */
export function copyPixels(frame: VideoFrame, halvings: number): Promise<Pixels | null> {
  const id = count++;
  const { width, height } = frame.visibleRect!;
  const buffer = memory(roomFor(width, height));
  const order: CopyOrder = { id, frame, halvings, buffer };
  return new Promise((resolve) => {
    const worker = (workers[id % WORKERS] ??= startWorker());
    worker.postMessage(order, [frame, buffer]);
    orders.set(id, resolve);
    clearTimeout(idle);
  });
}

/** The picture's memory serves another one. */
export function giveBack({ data }: Pixels): void {
  spare.push(data);
  if (spare.length > MOST_SPARE) spare.shift();
  endWhenIdle();
}
