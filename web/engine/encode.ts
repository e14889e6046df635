import type { EncodeOrder } from "./encode-worker";
import EncodeWorker from "./encode-worker?worker&inline";

/** Encodes one picture after another, away from the page, which stays fluid meanwhile. */
export class EncodeLane {
  #worker = new EncodeWorker();
  #last: Promise<unknown> = Promise.resolve();

  /** Completes when the next picture can be handed over. */
  get free(): Promise<unknown> {
    return this.#last;
  }

  /** Takes the picture over. `done` gets null when it could not be encoded. */
  encode(order: EncodeOrder, done: (data: Blob | null) => void): void {
    this.#last = new Promise<Blob | null>((resolve) => {
      this.#worker.onmessage = ({ data }: MessageEvent<Blob | null>) => resolve(data);
      this.#worker.onerror = () => resolve(null);
      this.#worker.postMessage(order, [order.picture]);
    }).then(done);
  }

  close(): void {
    this.#worker.terminate();
  }
}
