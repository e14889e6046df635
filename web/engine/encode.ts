import { noteStep } from "../core/movement";
import type { EncodeOrder } from "./encode-worker";
import EncodeWorker from "./encode-worker?worker&inline";

/** Encodes pictures one after another in a worker, so the page stays fluid. */
export class PictureEncoder {
  #worker = new EncodeWorker();
  #last: Promise<unknown> = Promise.resolve();

  /** Resolves when the last picture is encoded. Wait for this before the next call of `encode`. */
  get lastDone(): Promise<unknown> {
    return this.#last;
  }

  /** Encodes a picture, which is transferred to the worker. `done` gets null if encoding fails. */
  encode(order: EncodeOrder, done: (data: Blob | null) => void): void {
    this.#last = new Promise<Blob | null>((resolve) => {
      this.#worker.onmessage = ({ data }: MessageEvent<Blob | null>) => resolve(data);
      this.#worker.onerror = () => resolve(null);
      this.#worker.postMessage(order, [order.picture]);
    }).then((data) => {
      noteStep();
      done(data);
    });
  }

  close(): void {
    this.#worker.terminate();
  }
}
