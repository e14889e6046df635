import type { StreamTargetChunk } from "mediabunny";
import { noteStep } from "../../core/movement";
import { onDisk } from "../../core/on-disk";

/** Number of bytes that are collected in memory before they are moved to the disk. */
const PART_BYTES = 32 * 1_048_576;

/**
 * Collects the bytes of a file, which may be written in any order. Long files are kept on the disk, because they may
 * be larger than the memory.
 */
export class GrowingFile {
  readonly stream = new WritableStream<StreamTargetChunk>({ write: (chunk) => this.#write(chunk) });
  /** The finished parts of the file. They are on the disk if there is enough space. */
  readonly #storedParts: Blob[] = [];
  /** The newest pieces of the file, which follow after `#storedParts`. They are still in memory. */
  #newPieces: Blob[] = [];
  #pieceBytes = 0;
  /** Bytes that replace earlier ones, such as lengths and the index, which are known only at the end. */
  readonly #laterChanges: { position: number; piece: Blob }[] = [];
  #size = 0;

  /** Returns the file. Call this after the stream has been closed. */
  finish(type: string): Blob {
    let whole = new Blob([...this.#storedParts, ...this.#newPieces]);
    for (const { position, piece } of this.#laterChanges) {
      whole = new Blob([whole.slice(0, position), piece, whole.slice(position + piece.size)]);
    }
    return new Blob([whole], { type });
  }

  async #write({ data, position }: StreamTargetChunk): Promise<void> {
    if (position > this.#size) this.#append(new Uint8Array(position - this.#size));
    const known = this.#size - position;
    if (known > 0) this.#laterChanges.push({ position, piece: new Blob([data.subarray(0, known)]) });
    if (known < data.length) this.#append(data.subarray(known));
    if (this.#pieceBytes >= PART_BYTES) await this.#store();
  }

  #append(data: Uint8Array<ArrayBuffer>): void {
    this.#newPieces.push(new Blob([data]));
    this.#pieceBytes += data.length;
    this.#size += data.length;
  }

  async #store(): Promise<void> {
    const part = new Blob(this.#newPieces);
    this.#newPieces = [];
    this.#pieceBytes = 0;
    // The finished film will be copied to the place that the user has chosen. So as many bytes as the film has
    // (`#size`) must remain free on the disk.
    this.#storedParts.push(await onDisk(part, this.#size));
    noteStep();
  }
}
