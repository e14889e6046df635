import type { Layer as Node } from "ag-psd";
import { util } from "../../../../core/util";
import type { DecodeAnswer, Decoded, DecodeOrder } from "./decode-worker";
import DecodeWorker from "./decode-worker?worker&inline";
import type { Cut, Shape } from "./read";

/** Maximum number of workers that decode pictures. Each worker holds several copies of its picture in memory. */
const MAX_WORKERS = 4;

const ALPHA = -1;
const MASK = -2;

/**
 * Reduces a decoding task to the data that the worker needs. The pixel data are views into the buffer of the whole
 * file. Sending a view would copy the whole buffer, so the views are copied first, and the copies are transferred.
 */
class TransferableOrder {
  readonly bytes: Transferable[] = [];

  pack(order: DecodeOrder): DecodeOrder {
    if ("layer" in order) return { ...order, layer: this.#shape(order.layer) };
    const { children: _, rawCompositeData, ...document } = order.document;
    return { ...order, document: { ...document, rawCompositeData: this.#copy(rawCompositeData) } };
  }

  #copy(data: Uint8Array | undefined): Uint8Array | undefined {
    const own = data?.slice();
    if (own) this.bytes.push(own.buffer);
    return own;
  }

  #node({ left, top, right, bottom, mask, rawData }: Node, channel?: number): Node {
    const frame = { left, top, right, bottom, mask };
    if (!rawData) return frame;
    const wanted = rawData.channels.filter(({ id }) =>
      channel === undefined ? id !== MASK : id === channel,
    );
    const channels = wanted.map((one) => ({ ...one, data: this.#copy(one.data) }));
    return { ...frame, rawData: { ...rawData, channels } };
  }

  #cut = (cut: Cut): Cut =>
    "mask" in cut
      ? { mask: this.#node(cut.mask, MASK) }
      : { shapes: cut.shapes.map((shape) => this.#shape(shape, ALPHA)) };

  #shape({ node, cuts, strength }: Shape, channel?: number): Shape {
    return { node: this.#node(node, channel), cuts: cuts.map(this.#cut), strength };
  }
}

function ask(worker: Worker, order: DecodeOrder): Promise<Decoded | null> {
  const answer = new Promise<Decoded | null>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<DecodeAnswer>) =>
      "error" in data ? reject(data.error) : resolve(data.decoded);
    worker.onerror = ({ message }) => reject(new Error(message));
  });
  // Errors are reported later, when the results are read in order. This handler prevents the browser from reporting
  // them as unhandled.
  answer.catch(() => {});
  const transferable = new TransferableOrder();
  worker.postMessage(transferable.pack(order), transferable.bytes);
  return answer;
}

/**
 * Decodes several pictures at once in workers, so that the page stays responsive. Yields the results in the order of
 * `orders`.
 */
export async function* decodeAll(orders: readonly DecodeOrder[]): AsyncGenerator<Decoded | null> {
  const maxWorkers = util.clamp(navigator.hardwareConcurrency - 1, 1, MAX_WORKERS);
  const workers = Array.from({ length: Math.min(maxWorkers, orders.length) }, () => new DecodeWorker());
  try {
    const results = workers.map((worker, i) => ask(worker, orders[i]!));
    for (const i of orders.keys()) {
      const decoded = await results[i]!;
      const next = orders[i + workers.length];
      if (next) results.push(ask(workers[i % workers.length]!, next));
      yield decoded;
    }
  } finally {
    for (const worker of workers) worker.terminate();
  }
}
