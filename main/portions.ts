import type { Readable } from "node:stream";

/**
 * Splits a stream into consecutive parts of known sizes, for example into the files that were sent in one request.
 */
export class Portions {
  private readonly source: AsyncIterator<Buffer>;
  private rest: Buffer = Buffer.alloc(0);

  constructor(bytes: Readable) {
    this.source = bytes[Symbol.asyncIterator]();
  }

  async *next(size: number): AsyncGenerator<Buffer> {
    for (let left = size; left > 0; ) {
      if (!this.rest.length) {
        const { done, value } = await this.source.next();
        if (done) throw new Error("Dữ liệu bị cắt giữa chừng");
        this.rest = value;
      }
      const chunk = this.rest.subarray(0, left);
      this.rest = this.rest.subarray(chunk.length);
      left -= chunk.length;
      yield chunk;
    }
  }
}
