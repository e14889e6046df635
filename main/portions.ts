import type { Readable } from "node:stream";

/**
 * Splits a stream into consecutive parts of known sizes, for example into the files that were sent in one request.
 */
export class Portions {
  private readonly source: AsyncIterator<Buffer>;
  private unread: Buffer = Buffer.alloc(0);

  constructor(bytes: Readable) {
    this.source = bytes[Symbol.asyncIterator]();
  }

  async *next(size: number): AsyncGenerator<Buffer> {
    for (let left = size; left > 0; ) {
      if (!this.unread.length) {
        const { done, value } = await this.source.next();
        if (done) throw new Error("Dữ liệu bị cắt giữa chừng");
        this.unread = value;
      }
      const chunk = this.unread.subarray(0, left);
      this.unread = this.unread.subarray(chunk.length);
      left -= chunk.length;
      yield chunk;
    }
  }
}
