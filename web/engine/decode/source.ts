import { type LimitError, limited } from "../time-limit";
import type { FrameSource, TrackSample, TrackTable } from "./api";

const WINDOW = 4 * 1024 * 1024;
const FRAME_LIMIT = 10_000;
const FLUSH_LIMIT = 8000;
const OUTPUT_LIMIT = 2000;
const MAX_PENDING = 8;
/** Decoders hold back some pictures to put them in order, but never as many as this. */
const MOST_SILENT = 100;
/** Files round their times: a request this near before a frame still means it. */
const NUDGE = 200;
const STEP_BACK = 500;

/** Reads samples through a window, so that the file never lies in memory whole. */
export class SampleReader {
  #start = 0;
  #bytes = new Uint8Array();

  constructor(private readonly file: Blob) {}

  async read({ off, size }: TrackSample): Promise<Uint8Array<ArrayBuffer>> {
    if (off < this.#start || off + size > this.#start + this.#bytes.length) {
      this.#bytes = new Uint8Array(await this.file.slice(off, off + Math.max(WINDOW, size)).arrayBuffer());
      this.#start = off;
    }
    return this.#bytes.subarray(off - this.#start, off - this.#start + size);
  }
}

/** A decoder that goes through one track and steps back to a key frame only when it must. */
export class Source implements FrameSource {
  readonly info: FrameSource["info"];
  _lastUs?: number;
  _resets = 0;
  readonly #samples: TrackSample[];
  readonly #keys: number[] = [];
  readonly #begin: number;
  readonly #end: number;
  readonly #reader: SampleReader;
  #decoder: VideoDecoder;
  /** Decoded frames by time; the first one is lent to the caller. */
  #frames: VideoFrame[] = [];
  #next = 0;
  /** Where decoding began last. */
  #from = 0;
  #flushed = false;
  #closed = false;
  #error: unknown = null;
  #wake: (() => void)[] = [];

  constructor(
    file: Blob,
    track: TrackTable,
    private readonly config: VideoDecoderConfig,
  ) {
    const hw = config.hardwareAcceleration === "prefer-hardware";
    this.info = { codec: track.codec, hw, samples: track.samples.length };
    this.#samples = track.samples;
    for (const [i, { key }] of track.samples.entries()) if (key) this.#keys.push(i);
    const [begin, end] = track.samples.reduce(
      ([first, last], { pts }) => [Math.min(first, pts), Math.max(last, pts)],
      [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY],
    );
    this.#begin = begin;
    this.#end = end;
    this.#reader = new SampleReader(file);
    this.#decoder = this.#newDecoder();
  }

  async frameAt(fileTime: number): Promise<VideoFrame | null> {
    try {
      return await limited(this.#frameAt(fileTime), FRAME_LIMIT, "lấy khung video quá giờ");
    } catch (error) {
      if ((error as LimitError).timeout) this.close();
      throw error;
    }
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#dropFrames();
    if (this.#decoder.state !== "closed") this.#decoder.close();
    this.#notify();
  }

  async #frameAt(fileTime: number): Promise<VideoFrame | null> {
    const asked = Math.round(fileTime * 1e6) + NUDGE;
    const position = this.#frames[0]?.timestamp ?? this._lastUs ?? Number.NEGATIVE_INFINITY;
    this._lastUs = asked > this.#end ? this.#end + 1 : asked;
    const wanted = Math.max(this._lastUs, this.#begin);
    const key = this.#keyBefore(wanted);
    const gone = this.#decoder.state === "closed";
    if (gone || position > wanted + STEP_BACK || key > this.#next) this.#restart(key);
    await this.#decodeAhead();
    while (!this.#settled(wanted)) await this.#pump();
    this.#check();
    this.#expectPictures(wanted);
    let shown = this.#frames.findLastIndex(({ timestamp }) => timestamp <= wanted);
    if (shown < 0) shown = 0;
    for (const frame of this.#frames.splice(0, shown)) frame.close();
    return this.#frames[0] ?? null;
  }

  /** The next frames come while the caller works with this one. */
  async #decodeAhead(): Promise<void> {
    while (this.#frames.length + this.#decoder.decodeQueueSize < MAX_PENDING && (await this.#send()));
  }

  #check(): void {
    if (this.#error) throw this.#error;
    if (this.#closed) throw new Error("bộ giải mã đã đóng");
  }

  /** No frame still to come can be the one at that time. */
  #settled(wanted: number): boolean {
    this.#check();
    const last = this.#frames.at(-1);
    return this.#flushed || (last !== undefined && last.timestamp > wanted);
  }

  /**
   * Some decoders take everything and give neither pictures nor an error: then another way has to show them. Single
   * pictures may be missing, as in damaged files.
   */
  #expectPictures(wanted: number): void {
    const last = this.#frames.at(-1)?.timestamp ?? Number.NEGATIVE_INFINITY;
    if (last > wanted) return;
    const missing = this.#samples.filter(({ pts }) => pts > last && pts <= wanted).length;
    if (missing > MAX_PENDING || !this.#frames.length) throw new Error("bộ giải mã không trả hình");
  }

  async #pump(): Promise<void> {
    if (this.#next === this.#samples.length) return this.#flush();
    if (!this.#frames.length && this.#next - this.#from > MOST_SILENT) this.#expectPictures(0);
    while (this.#decoder.decodeQueueSize < MAX_PENDING && (await this.#send()));
    if (this.#next === this.#samples.length) return;
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, OUTPUT_LIMIT);
      this.#wake.push(() => {
        clearTimeout(timer);
        resolve();
      });
    });
  }

  async #send(): Promise<boolean> {
    const sample = this.#samples[this.#next];
    if (!sample) return false;
    const data = await this.#reader.read(sample);
    this.#check();
    const type = sample.key ? "key" : "delta";
    this.#decoder.decode(new EncodedVideoChunk({ type, timestamp: sample.pts, duration: sample.us, data }));
    this.#next++;
    return true;
  }

  async #flush(): Promise<void> {
    try {
      await limited(this.#decoder.flush(), FLUSH_LIMIT, "flush bộ giải mã quá giờ");
      this.#flushed = true;
    } catch (error) {
      this.#error ??= error;
      if ((error as LimitError).timeout) this.close();
    }
  }

  /** The last key frame at or before a time. */
  #keyBefore(wanted: number): number {
    let low = 0;
    let high = this.#keys.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.#samples[this.#keys[middle]].pts <= wanted + 1) low = middle + 1;
      else high = middle;
    }
    return this.#keys[low - 1] ?? 0;
  }

  #restart(sample: number): void {
    this.#check();
    this._resets++;
    this.#dropFrames();
    if (this.#decoder.state === "closed") this.#decoder = this.#newDecoder();
    else {
      this.#decoder.reset();
      this.#decoder.configure(this.config);
    }
    this.#next = this.#from = sample;
    this.#flushed = false;
  }

  #newDecoder(): VideoDecoder {
    const decoder = new VideoDecoder({
      output: (frame) => this.#take(frame),
      error: (error) => this.#fail(error),
    });
    decoder.addEventListener("dequeue", () => this.#notify());
    decoder.configure(this.config);
    return decoder;
  }

  #take(frame: VideoFrame): void {
    if (this.#closed) {
      frame.close();
      return;
    }
    const at = this.#frames.findLastIndex(({ timestamp }) => timestamp <= frame.timestamp);
    this.#frames.splice(at + 1, 0, frame);
    this.#notify();
  }

  #fail(error: DOMException): void {
    // Browsers take idle decoders away from hidden pages. The next request makes another one.
    if (error.name !== "QuotaExceededError") this.#error ??= error;
    this.#notify();
  }

  #notify(): void {
    for (const wake of this.#wake.splice(0)) wake();
  }

  #dropFrames(): void {
    for (const frame of this.#frames.splice(0)) frame.close();
  }
}
