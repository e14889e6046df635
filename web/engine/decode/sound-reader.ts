import { noteStep } from "../../core/movement";
import { readBytes } from "./input";
import type { SoundPart } from "./sound-parts";
import type { BytesRequest, SoundAnswer, SoundOrder, SoundState } from "./sound-worker";

/**
 * Decodes the sound of a file in a worker. There, a long sound holds up neither the page nor the pictures that the page
 * makes meanwhile.
 */
export class SoundReader {
  /** Whether the file has a sound, and whether it can be decoded part by part. */
  state: SoundState = "none";
  readonly #waiting = new Map<number, { resolve(answer: SoundAnswer): void; reject(error: unknown): void }>();
  #lastId = 0;
  /** Why the worker doesn't answer any more; null while it does. */
  #closeReason: Error | null = null;

  private constructor(
    private readonly worker: Worker,
    private readonly file: Blob,
  ) {
    worker.onmessage = ({ data }: MessageEvent<SoundAnswer | BytesRequest>) => this.#receive(data);
    worker.onerror = (event) => {
      event.preventDefault();
      this.#finish(new Error(event.message));
    };
  }

  /** Opens a file. When the signal fires, the reader is closed, even if its worker is still busy. */
  static async open(file: Blob, signal: AbortSignal): Promise<SoundReader> {
    const { default: SoundWorker } = await import("./sound-worker?worker&inline");
    signal.throwIfAborted();
    const reader = new SoundReader(new SoundWorker(), file);
    signal.addEventListener("abort", () => reader.close(), { once: true });
    try {
      const answer = await reader.#ask({ open: true, size: file.size });
      if ("state" in answer) reader.state = answer.state;
      return reader;
    } catch (error) {
      reader.close();
      throw error;
    }
  }

  /**
   * Decodes the sound from the time `from` on, in seconds of the file. Parts have about a second. After a gap in the
   * file, the next part starts later.
   */
  async *parts(from: number): AsyncGenerator<SoundPart, void> {
    const reading = ++this.#lastId;
    let hasEnded = false;
    try {
      while (!hasEnded) {
        const answer = await this.#ask({ next: reading, from });
        if (!("parts" in answer)) return;
        hasEnded = answer.hasEnded;
        yield* answer.parts;
      }
    } finally {
      this.#send({ end: reading });
    }
  }

  /** Stops the worker. All pending and later requests for sound fail at once. */
  close(): void {
    this.#finish(new Error("Đã đóng"));
  }

  #finish(reason: Error): void {
    this.#closeReason ??= reason;
    this.worker.terminate();
    for (const { reject } of this.#waiting.values()) reject(this.#closeReason);
    this.#waiting.clear();
  }

  #send(order: SoundOrder, transfer: Transferable[] = []): void {
    if (!this.#closeReason) this.worker.postMessage(order, transfer);
  }

  #ask(order: { open: true; size: number } | { next: number; from: number }): Promise<SoundAnswer> {
    if (this.#closeReason) return Promise.reject(this.#closeReason);
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject });
      this.#send({ id, ...order });
    });
  }

  #receive(answer: SoundAnswer | BytesRequest): void {
    if ("request" in answer) {
      void this.#giveBytes(answer);
      return;
    }
    noteStep();
    const waiting = this.#waiting.get(answer.id);
    this.#waiting.delete(answer.id);
    if ("error" in answer) waiting?.reject(answer.error);
    else waiting?.resolve(answer);
  }

  async #giveBytes({ request, start, end }: BytesRequest): Promise<void> {
    const bytes = await readBytes(this.file, start, end).catch(() => null);
    this.#send({ request, bytes }, bytes ? [bytes.buffer] : []);
  }
}
