import { noteStep } from "../../core/movement";
import { mayRead, replacementSignal } from "../exchange";
import { currentFile } from "../media/moved";
import { FileQueue } from "./queue";
import type { IndexedSound, IndexingReports } from "./quick";
import type { IndexingAnswer } from "./worker";

/** Milliseconds without work after which a worker is stopped, to free its memory. */
const IDLE_MS = 5000;

/** A worker that reads whole files. It starts again from the beginning if a save replaces the file meanwhile. */
export class FileWorker<Order extends { file: Blob }> {
  #worker: Worker | undefined;
  #idleTimer: ReturnType<typeof setTimeout> | undefined;
  readonly queue = new FileQueue();

  constructor(private readonly load: () => Promise<{ default: new () => Worker }>) {}

  /**
   * Lets the worker read a file when it is the file's turn. `order` is called only then, and returns the message to the
   * worker.
   */
  run(
    file: Blob,
    order: (file: Blob) => Order,
    reports?: Partial<IndexingReports>,
  ): Promise<IndexedSound | null> {
    return this.queue.add(file, async () => {
      for (;;) {
        await mayRead();
        const sound = await this.#runOnce(order(currentFile(file)), reports);
        if (sound !== undefined) return sound;
      }
    });
  }

  /**
   * Starts the worker in advance. Call this if the worker will soon be needed, so that it can then read a file at once.
   */
  async prepare(): Promise<void> {
    if (this.#worker) return;
    const { default: NewWorker } = await this.load();
    this.#worker ??= new NewWorker();
    this.#stopLater();
  }

  #stopLater(): void {
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => this.#stop(), IDLE_MS);
  }

  #stop(): void {
    clearTimeout(this.#idleTimer);
    this.#worker?.terminate();
    this.#worker = undefined;
  }

  /**
   * Lets the worker carry out an order once. Resolves to undefined if a save is about to replace the file, which must
   * not be read meanwhile.
   */
  async #runOnce(order: Order, reports?: Partial<IndexingReports>): Promise<IndexedSound | null | undefined> {
    const { default: NewWorker } = await this.load();
    clearTimeout(this.#idleTimer);
    this.#worker ??= new NewWorker();
    const worker = this.#worker;
    const listening = new AbortController();
    try {
      return await new Promise((resolve, reject) => {
        const stop = () => {
          this.#stop();
          resolve(undefined);
        };
        replacementSignal().addEventListener("abort", stop, { signal: listening.signal });
        worker.onerror = (event) => {
          event.preventDefault();
          this.#stop();
          reject(new Error(event.message));
        };
        worker.onmessage = ({ data }: MessageEvent<IndexingAnswer>) => {
          noteStep();
          if ("sound" in data) resolve(data.sound);
          else if ("length" in data) reports?.onLength?.(data.length);
          else if ("step" in data) reports?.onStep?.(data.marks ?? []);
          else if ("error" in data) reject(data.error);
        };
        worker.postMessage(order);
      });
    } finally {
      listening.abort();
      this.#stopLater();
    }
  }
}
