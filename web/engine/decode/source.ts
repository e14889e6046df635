import type { EncodedPacketSink, Input, InputVideoTrack, VideoSample, VideoSampleSink } from "mediabunny";
import { type LimitError, limited } from "../time-limit";
import type { FrameSource } from "./api";
import { PLACES, readableBehind, seconds } from "./readable";
import { turnOf } from "./turn";

const FRAME_LIMIT = 10_000;
/** Files round their times: a request this near before a frame still means it. In microseconds, as all times here. */
const NUDGE = 200;
const STEP_BACK = 500;
/** Nearer pictures are reached by decoding on, without a look for a key frame before them. */
const JUMP = 500_000;

/** A decoder that goes through one film and begins anew at a key frame only when it must. */
export class Source implements FrameSource {
  _lastUs?: number;
  _resets = 0;
  damaged = false;
  /** The pictures in order, beginning with the one shown at `#from`; null behind the last readable one. */
  #coming: AsyncGenerator<VideoSample | null, void> | null = null;
  #from: number;
  /** What follows when `#coming` ends before the film does. */
  #after: (() => Promise<void>) | null = null;
  /** Lent to the caller. */
  #shown: VideoFrame | null = null;
  #next: VideoFrame | null = null;
  #closed = false;

  private constructor(
    private readonly input: Input,
    private readonly pictures: VideoSampleSink,
    private readonly packets: EncodedPacketSink,
    /** When the first picture is shown. */
    private readonly begin: number,
    readonly info: FrameSource["info"],
  ) {
    this.#from = begin;
    this.#decodeFrom(begin);
  }

  static async open(input: Input, track: InputVideoTrack, codec: string, hw: boolean): Promise<Source> {
    const { EncodedPacketSink, VideoSampleSink } = await import("mediabunny");
    const hardwareAcceleration = hw ? "prefer-hardware" : "no-preference";
    const turn = await turnOf(track);
    return new Source(
      input,
      new VideoSampleSink(track, { hardwareAcceleration }),
      new EncodedPacketSink(track),
      Math.round((await track.getFirstTimestamp()) * 1e6),
      { codec, hw, turn },
    );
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
    this.#coming?.return();
    this.input.dispose();
  }

  /** How far decoding has come. */
  get #reached(): number {
    return Math.max(this.#from, (this.#next ?? this.#shown)?.timestamp ?? this.#from);
  }

  async #frameAt(fileTime: number): Promise<VideoFrame | null> {
    const wanted = Math.max(Math.round(fileTime * 1e6) + NUDGE, this.begin);
    this._lastUs = wanted;
    this.#check();
    if (await this.#mustJump(wanted)) {
      this._resets++;
      this.#dropFrames();
      this.#decodeFrom(wanted);
    }
    while (!this.#next || this.#next.timestamp <= wanted) {
      if (this.#next) {
        this.#shown?.close();
        this.#shown = this.#next;
      }
      this.#next = await this.#take();
      if (!this.#next) break;
    }
    // Past the end, so that clips which show the end one after another can share the source.
    if (!this.#next && this.#shown) this._lastUs = Math.min(wanted, this.#shown.timestamp + 1);
    return this.#shown ?? this.#next;
  }

  async #mustJump(wanted: number): Promise<boolean> {
    const position = this.#shown?.timestamp ?? this.#from;
    if (wanted < position - STEP_BACK) return true;
    if (wanted < this.#reached + JUMP || !this.#coming) return false;
    const key = await this.packets.getKeyPacket(seconds(wanted), PLACES);
    return key !== null && key.microsecondTimestamp > this.#reached;
  }

  #decodeFrom(time: number): void {
    this.#coming?.return();
    this.#after = null;
    this.#from = time;
    this.#coming = this.pictures.samples(seconds(time));
  }

  /** The next picture, or null behind the last one. */
  async #take(): Promise<VideoFrame | null> {
    while (this.#coming) {
      try {
        const { value } = await this.#coming.next();
        if (this.#closed) value?.close();
        this.#check();
        if (value) {
          const frame = value.toVideoFrame();
          value.close();
          return frame;
        }
        if (this.#after) {
          await this.#after();
          continue;
        }
        // Some decoders take everything and give neither pictures nor an error: another way has to show them.
        if (!this.#shown) throw new Error("bộ giải mã không trả hình");
        this.#coming = null;
      } catch (error) {
        this.#check();
        await this.#goOnAfter(error);
      }
    }
    return null;
  }

  async #goOnAfter(error: unknown): Promise<void> {
    // Browsers take idle decoders away from hidden pages.
    if ((error as Error).name === "QuotaExceededError") return this.#decodeFrom(this.#reached);
    const given = (this.#next ?? this.#shown)?.timestamp ?? Number.NEGATIVE_INFINITY;
    // The last readable picture before the damage stays on show. A jump behind it has not come upon it.
    const before = this.#shown ? null : await this.packets.getKeyPacket(seconds(this.#reached), PLACES);
    if (before && before.microsecondTimestamp < this.#from) {
      this.damaged = true;
      return this.#decodeFrom(before.microsecondTimestamp);
    }
    const readable = readableBehind(this.pictures, this.packets, Math.max(given, this.#from - 1));
    const { times, complete } = await readable;
    this.#check();
    // Nothing came at all: it is not the film that is at fault.
    if (!times.length && !this.#shown && !this.damaged && this.#from === this.begin) throw error;
    this.damaged = true;
    if (!times.length) return this.#skipDamage();
    this.#coming = this.pictures.samplesAtTimestamps(times);
    this.#after = complete ? () => this.#skipDamage() : async () => this.#decodeFrom(this.#reached);
  }

  async #skipDamage(): Promise<void> {
    const broken = await this.packets.getPacket(seconds(this.#reached), PLACES);
    const key = broken && (await this.packets.getNextKeyPacket(broken, PLACES));
    if (key) this.#decodeFrom(key.microsecondTimestamp);
    else this.#coming = null;
  }

  #check(): void {
    if (this.#closed) throw new Error("bộ giải mã đã đóng");
  }

  #dropFrames(): void {
    this.#shown?.close();
    this.#next?.close();
    this.#shown = this.#next = null;
  }
}
