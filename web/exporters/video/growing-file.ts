import type { StreamTargetChunk } from "mediabunny";

/**
 * Collects the bytes of a file, which may be written in any order. They are stored in blobs, which the browser keeps
 * outside the page's memory.
 */
export class GrowingFile {
  readonly stream = new WritableStream<StreamTargetChunk>({ write: (chunk) => this.#write(chunk) });
  readonly #parts: BlobPart[] = [];
  /** Parts of the file that were written again later, such as lengths and the index. */
  readonly #changes: { position: number; piece: Blob }[] = [];
  #size = 0;

  finish(type: string): Blob {
    let whole = new Blob(this.#parts);
    for (const { position, piece } of this.#changes) {
      whole = new Blob([whole.slice(0, position), piece, whole.slice(position + piece.size)]);
    }
    return new Blob([whole], { type });
  }

  #write({ data, position }: StreamTargetChunk): void {
    if (position > this.#size) this.#append(new Uint8Array(position - this.#size));
    const known = this.#size - position;
    if (known > 0) this.#changes.push({ position, piece: new Blob([data.subarray(0, known)]) });
    if (known < data.length) this.#append(data.subarray(known));
  }

  #append(data: Uint8Array<ArrayBuffer>): void {
    this.#parts.push(new Blob([data]));
    this.#size += data.length;
  }
}
