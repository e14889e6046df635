import type { Layer as Node } from "ag-psd";
import { util } from "../../../../core/util";
import type { DecodeAnswer, Decoded, DecodeRequest } from "./decode-worker";
import DecodeWorker from "./decode-worker?worker&inline";
import type { Cut, MaskedLayer } from "./read";

/** Maximum number of workers that decode pictures. Each worker holds several copies of its picture in memory. */
const MAX_WORKERS = 4;

/** Ids of the channels in a PSD file that contain a layer's opacity (`ALPHA`) and its mask (`MASK`). */
const ALPHA = -1;
const MASK = -2;

/**
 * Reduces a decoding task to the data that the worker needs. The pixel data are views into the buffer of the whole
 * file. Sending a view would copy the whole buffer, so the views are copied first, and the copies are transferred.
 */
class TransferableRequest {
  readonly bytes: Transferable[] = [];

  pack(request: DecodeRequest): DecodeRequest {
    if ("layer" in request) return { ...request, layer: this.#shape(request.layer) };
    const { children: _, rawCompositeData, ...document } = request.document;
    return { ...request, document: { ...document, rawCompositeData: this.#copy(rawCompositeData) } };
  }

  #copy(data: Uint8Array | undefined): Uint8Array | undefined {
    const copy = data?.slice();
    if (copy) this.bytes.push(copy.buffer);
    return copy;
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

  #shape({ node, cuts, strength }: MaskedLayer, channel?: number): MaskedLayer {
    return { node: this.#node(node, channel), cuts: cuts.map(this.#cut), strength };
  }
}

function ask(worker: Worker, request: DecodeRequest): Promise<Decoded | null> {
  const answer = new Promise<Decoded | null>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<DecodeAnswer>) =>
      "error" in data ? reject(data.error) : resolve(data.decoded);
    worker.onerror = ({ message }) => reject(new Error(message));
  });
  // Errors are reported later, when the results are read in order. This handler prevents the browser from reporting
  // them as unhandled.
  answer.catch(() => {});
  const transferable = new TransferableRequest();
  worker.postMessage(transferable.pack(request), transferable.bytes);
  return answer;
}

/**
 * Decodes several pictures at once in workers, so that the page stays responsive. Yields one result for each request,
 * in the same sequence.
 */
export async function* decodeAll(requests: readonly DecodeRequest[]): AsyncGenerator<Decoded | null> {
  const maxWorkers = util.clamp(navigator.hardwareConcurrency - 1, 1, MAX_WORKERS);
  const workers = Array.from({ length: Math.min(maxWorkers, requests.length) }, () => new DecodeWorker());
  try {
    const results = workers.map((worker, i) => ask(worker, requests[i]!));
    for (const i of requests.keys()) {
      const decoded = await results[i]!;
      const next = requests[i + workers.length];
      if (next) results.push(ask(workers[i % workers.length]!, next));
      yield decoded;
    }
  } finally {
    for (const worker of workers) worker.terminate();
  }
}
