import type {
  ChecksumOrder,
  FileCheckAnswer,
  FileCheckOrder,
  PictureOrder,
  ReadabilityOrder,
} from "./file-checks-worker";
import FileCheckWorker from "./file-checks-worker?worker&inline";

/**
 * Reads files in a worker to check them. In the page, each `slice` of a file blocks for up to a millisecond, because
 * the browser's main process has to answer. With hundreds of files, the user would notice.
 */
let worker: Worker | undefined;
let idleTimer: ReturnType<typeof setTimeout> | undefined;
let lastId = 0;
const openOrders = new Map<number, (answer?: FileCheckAnswer) => void>();

/** Milliseconds without orders after which the worker is stopped, to free its memory. */
const IDLE_MS = 5000;

/** Stops the worker. Orders without an answer resolve to undefined. */
function stopWorker(): void {
  worker?.terminate();
  worker = undefined;
  for (const resolve of openOrders.values()) resolve();
  openOrders.clear();
}

function startWorker(): Worker {
  const started = new FileCheckWorker();
  started.onmessage = ({ data }: MessageEvent<FileCheckAnswer>) => {
    openOrders.get(data.id)?.(data);
    openOrders.delete(data.id);
    if (!openOrders.size) idleTimer = setTimeout(stopWorker, IDLE_MS);
  };
  started.onerror = (event) => {
    event.preventDefault();
    stopWorker();
  };
  return started;
}

async function ask(
  order: ChecksumOrder | ReadabilityOrder | PictureOrder,
): Promise<FileCheckAnswer | undefined> {
  clearTimeout(idleTimer);
  const id = ++lastId;
  const answer = await new Promise<FileCheckAnswer | undefined>((resolve) => {
    openOrders.set(id, resolve);
    worker ??= startWorker();
    worker.postMessage({ ...order, id } satisfies FileCheckOrder);
  });
  if (answer?.error) throw answer.error;
  return answer;
}

/** Returns for each file whether it can be read, or undefined if the worker can't be started. */
export const areReadableInWorker = async (files: Blob[]): Promise<boolean[] | undefined> =>
  (await ask({ files }))?.readable;

/** Returns whether a browser would take very long to show an SVG file; undefined if the worker can't be started. */
export const isEndlessInWorker = async (svg: Blob): Promise<boolean | undefined> =>
  (await ask({ svg }))?.isEndless;

/** Returns the CRC-32 of a part of the file, or undefined if the worker can't be started. */
export const checksumInWorker = async (order: ChecksumOrder): Promise<number | undefined> =>
  (await ask(order))?.crc;
