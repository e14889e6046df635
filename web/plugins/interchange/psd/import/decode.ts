import { util } from "../../../../core/util";
import type { DecodeAnswer, Decoded, DecodeOrder } from "./decode-worker";
import DecodeWorker from "./decode-worker?worker&inline";

/** Each holds several copies of the picture that it works on. */
const MOST_WORKERS = 4;

/** Only what a worker needs. The bytes of each picture are a part of the whole file's, which would go along with them. */
function slim(order: DecodeOrder): DecodeOrder {
  if ("document" in order) {
    const { children: _, rawCompositeData, ...document } = order.document;
    return { document: { ...document, rawCompositeData: rawCompositeData?.slice() } };
  }
  const { left, top, right, bottom, mask, rawData } = order.layer;
  const channels = rawData?.channels.map((channel) => ({ ...channel, data: channel.data?.slice() }));
  return {
    layer: {
      left,
      top,
      right,
      bottom,
      mask,
      ...(rawData && { rawData: { ...rawData, channels: channels! } }),
    },
  };
}

/** Handed over, not copied once more. */
function bytesOf(order: DecodeOrder): Transferable[] {
  const all =
    "document" in order
      ? [order.document.rawCompositeData]
      : (order.layer.rawData?.channels.map(({ data }) => data) ?? []);
  return all.flatMap((data) => (data ? [data.buffer as ArrayBuffer] : []));
}

function ask(worker: Worker, order: DecodeOrder): Promise<Decoded | null> {
  const answer = new Promise<Decoded | null>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<DecodeAnswer>) =>
      "error" in data ? reject(data.error) : resolve(data.decoded);
    worker.onerror = ({ message }) => reject(new Error(message));
  });
  // Heard when its turn comes.
  answer.catch(() => {});
  const own = slim(order);
  worker.postMessage(own, bytesOf(own));
  return answer;
}

/** Decodes several pictures at a time, away from the page, which stays fluid; they come in the order of the orders. */
export async function* decodeAll(orders: readonly DecodeOrder[]): AsyncGenerator<Decoded | null> {
  const most = util.clamp(navigator.hardwareConcurrency - 1, 1, MOST_WORKERS);
  const workers = Array.from({ length: Math.min(most, orders.length) }, () => new DecodeWorker());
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
