import type { StreamTargetChunk } from "mediabunny";

/** The bytes of a file as they come. The browser keeps blobs outside the page's memory. */
export class GrowingFile {
  readonly stream = new WritableStream<StreamTargetChunk>({ write: (chunk) => this.#write(chunk) });
  readonly #parts: Blob[] = [];
  /** What was written again later: lengths and the index, for which room was left. */
  readonly #changes: StreamTargetChunk[] = [];
  #size = 0;

  finish(type: string): Blob {
    let whole = new Blob(this.#parts);
    for (const { data, position } of this.#changes) {
      whole = new Blob([whole.slice(0, position), data, whole.slice(position + data.length)]);
    }
    return new Blob([whole], { type });
  }

  #write(chunk: StreamTargetChunk): void {
    if (chunk.position < this.#size) {
      this.#changes.push(chunk);
      return;
    }
    this.#parts.push(new Blob([chunk.data]));
    this.#size += chunk.data.length;
  }
}
