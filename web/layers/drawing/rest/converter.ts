import type { Bitmap } from "../../../core/bitmap";
import { isLossless, type PackedBitmap, unpackBitmap } from "../../../core/packed-bitmap";
import { encodePicture } from "../encode";
import { boxOf, type PictureRequest } from "./pictures";
import type { Answer, Order } from "./worker";
import DrawingWorker from "./worker?worker&inline";

/** Milliseconds without orders after which the workers are stopped, to free their memory. */
const IDLE_MS = 5000;
/** Opening a project converts all its drawings. Leave processor cores to the page and the browser. */
export const MAX_WORKERS = Math.max(1, Math.min(3, (globalThis.navigator?.hardwareConcurrency ?? 2) - 2));

interface OpenOrder {
  resolve(result: Answer): void;
  reject(reason: unknown): void;
}

/** A worker that compresses drawings, unpacks them, or converts them to PNG files, one after the other. */
class DrawingConverter {
  readonly #worker = new DrawingWorker();
  readonly #orders = new Map<number, OpenOrder>();
  #lastId = 0;

  constructor() {
    this.#worker.onmessage = ({ data: { id, result, error } }) => {
      const order = this.#orders.get(id);
      this.#orders.delete(id);
      if (error) order?.reject(new Error(error));
      else order?.resolve(result);
    };
    this.#worker.onerror = (event) => {
      event.preventDefault();
      helpers = helpers.filter((one) => one !== this);
      this.stop();
    };
  }

  get load(): number {
    return this.#orders.size;
  }

  ask(order: Order): Promise<Answer> {
    const id = ++this.#lastId;
    const source = "pack" in order && order.pack instanceof ImageBitmap ? [order.pack] : [];
    return new Promise((resolve, reject) => {
      this.#worker.postMessage({ id, order }, source);
      this.#orders.set(id, { resolve, reject });
    });
  }

  stop(): void {
    this.#worker.terminate();
    for (const { reject } of this.#orders.values())
      reject(new Error("Không chuyển đổi được hình của lớp vẽ"));
    this.#orders.clear();
  }
}

let helpers: DrawingConverter[] = [];
let idleTimer: ReturnType<typeof setTimeout> | undefined;

function stopIdle(): void {
  if (helpers.some(({ load }) => load)) return;
  for (const helper of helpers) helper.stop();
  helpers = [];
}

async function ask(order: Order): Promise<Answer> {
  clearTimeout(idleTimer);
  let helper = helpers.find(({ load }) => !load);
  if (!helper && helpers.length < MAX_WORKERS) helpers.push((helper = new DrawingConverter()));
  helper ??= helpers.reduce((least, one) => (one.load < least.load ? one : least));
  try {
    return await helper.ask(order);
  } finally {
    clearTimeout(idleTimer);
    idleTimer = setTimeout(stopIdle, IDLE_MS);
  }
}

/**
 * Compresses a copy of the bitmap as it is now. Returns null if that isn't possible without loss. Throws an error if
 * there is too little memory.
 */
export async function packCopy(bitmap: Bitmap): Promise<PackedBitmap | null> {
  const { width, height } = bitmap;
  const packed = (await ask({ pack: await createImageBitmap(bitmap), width, height })) as PackedBitmap | null;
  // If there is too little memory, the browser may give the worker an empty copy. The worker can't notice this.
  if (packed?.box === null && !isLossless(packed, bitmap))
    throw new Error("Không đủ bộ nhớ để nén hình của lớp vẽ");
  return packed;
}

/**
 * Reads a picture file into compressed pixels for a bitmap of the given size. Returns null if that isn't possible
 * without loss.
 */
export const packFile = (file: Blob, width: number, height: number): Promise<PackedBitmap | null> =>
  ask({ pack: file, width, height }) as Promise<PackedBitmap | null>;

/** Unpacks the picture of a compressed drawing in a worker. */
export const unpackPicture = (request: PictureRequest): Promise<ImageBitmap> =>
  ask({ unpack: request.packed, part: boxOf(request) }) as Promise<ImageBitmap>;

/** Converts the compressed pixels to a PNG file. If the worker fails, the drawing must be saved all the same. */
export const encodePacked = (packed: PackedBitmap): Promise<Blob> =>
  (ask({ encode: packed }) as Promise<Blob>).catch(() => encodePicture(unpackBitmap(packed)));
